import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { replaceText } from '#core/page/replace-text.ts';
import type { TableName } from '#core/shared/records.ts';
import { closesDeal } from '#book/deals/shared/stages.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { typedLike } from '#book/records/shared/typed-like.ts';
import { isBehind } from '../draw/paint.ts';

/** The one cell of a card that is being edited, and what it was before. */
export interface InlineEdit {
  /** Holds one control. */
  cell: HTMLElement;
  raw: unknown;
  html: string;
  type: string;
  id: string;
  field: string;
}
declare module '#core/page/handlers.ts' {
  interface Handlers {
    _zvInlineActive: InlineEdit | null;
  }
}
Object.assign(window, { _zvInlineActive: null });

/** What was typed and could not be saved: whoever opens its field again goes on from there. */
const refused = new Map<string, string>();
const placeOf = ({ type, id, field }: InlineEdit): string => `${type}/${id}/${field}`;

export function refusedText(edit: InlineEdit): string | undefined {
  return refused.get(placeOf(edit));
}

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

export function controlIn(cell: Element): Control | null {
  return cell.querySelector<Control>('input') ?? cell.querySelector<Control>('select, textarea');
}

function isOpen({ type, id }: InlineEdit): boolean {
  return on._entityDetailState?.type === type && on._entityDetailState.id === id;
}

/** Saves the field that is being edited, and only that one; where it can't be saved its cell is as it was before. */
export async function _zvInlineCommit(silent = false): Promise<void> {
  const edit = on._zvInlineActive;
  if (!edit) return;
  on._zvInlineActive = null;
  const { cell, raw, type, id, field } = edit;
  const control = controlIn(cell);
  // A day that is half typed reads as none.
  const value = control && !control.validity.badInput ? control.value : String(raw ?? '');
  const restore = (): void => void (cell.innerHTML = edit.html);
  refused.delete(placeOf(edit));
  if (value === String(raw ?? '')) {
    restore();
    if (isBehind(cell.closest('.card'))) await on._entityDetailRefresh();
    return;
  }
  if (closesDeal(type, field, raw, value)) {
    restore();
    return void on._oppMove(id, value);
  }
  const sent = { entityType: type as TableName, entityId: id, key: field, value };
  const isLong = control instanceof HTMLTextAreaElement;
  const answer = await replaceText(isLong ? String(raw ?? '') : undefined, (before) => ask(saveFieldValue, { ...sent, before }));
  if (!answer.ok) {
    restore();
    refused.set(placeOf(edit), value);
    if (!silent) on.showToast({ kind: 'error', title: 'Save failed', msg: answer.error });
    return;
  }
  if (!isOpen(edit)) return;
  const { record } = on._entityDetailState!;
  record[field] = answer.value ?? typedLike(record[field], value);
  await on._entityDetailRefresh();
}
