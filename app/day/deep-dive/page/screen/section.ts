import type { Html } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _ddState } from '../state.ts';

/** The record that the Deep Dive shows. */
export interface Subject {
  type: string;
  id: string;
  record: Partial<AnyRecord>;
}

/** A part of an account's story: what the third column shows once it is chosen. */
export interface DeepDiveSection {
  key: string;
  label: string;
  /** Other kinds of records have none of it. */
  companiesOnly?: boolean;
  /** The cards of a record's page that show the same: they are not offered beside it. */
  cards?: string[];
  /** It is the first of `cards`, as a record's page draws it. */
  isCard?: boolean;
  /** Buttons above the content. */
  tools?(): Html[];
  /**
   * Reads what it shows and gives what draws it, which fills the state too: that is called only while the section is still
   * open. Throws a sentence when something can't be read.
   */
  load?(subject: Subject): Promise<() => Html | void>;
  /** Runs once its card stands there, with what the card loaded. */
  drawn?(context: CardContext): void;
  /** Shows an item that was picked in the fourth column. */
  pick?(item: AnyRecord, index: number): unknown;
}

/** What an answer holds; throws its sentence when it is a refusal. */
export function must<Answer extends object>(answer: Answer): Exclude<Answer, { ok: false }> {
  if ('ok' in answer && answer.ok === false) throw new Error(String((answer as { error?: string }).error ?? 'That could not be read.'));
  return answer as Exclude<Answer, { ok: false }>;
}

/** What a row needs to be an item that can be picked; the one that is picked is marked. */
export function itemRow(at: number): { class: string; 'data-item': number } {
  return { class: at === _ddState.item ? 'li can-press on' : 'li can-press', 'data-item': at };
}

/** Moves the mark to the item that was picked now. */
export function markPicked(): void {
  for (const row of document.querySelectorAll<HTMLElement>('#ddCol3 [data-item]'))
    row.classList.toggle('on', Number(row.dataset['item']) === _ddState.item);
}

const idsIn = ({ id, entityId, docId, emailId, idx }: AnyRecord): string => JSON.stringify([id, entityId, docId, emailId, idx]);

/** Makes these the open section's items. The one that was picked stays picked, wherever it stands now, and is given back. */
export function takeItems(items: AnyRecord[]): AnyRecord | undefined {
  const picked = _ddState.item === undefined ? undefined : _ddState.items[_ddState.item];
  const at = picked ? items.findIndex((one) => idsIn(one) === idsIn(picked)) : -1;
  Object.assign(_ddState, { items, item: at < 0 ? undefined : at });
  return items[at];
}
