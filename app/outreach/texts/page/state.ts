import type { ListedDocument } from '#book/documents/shared/document.ts';
import type { Home, Thread, ThreadRow } from '../shared/routes.ts';

/** A line of the card's own, until Messages has it. */
export interface LocalLine extends ThreadRow {
  pending?: boolean;
  file?: boolean;
}

export interface CardState {
  loading: boolean;
  /** The `key` of the number that shows. */
  which?: string;
  /** The last answer. */
  d: (Omit<Thread, 'ok'> & { ok: boolean }) | null;
  local: LocalLine[];
  keepFocus: boolean;
  /** What stands in the typing box, for when the record page draws the card anew. */
  typed: string;
}
const cards = new Map<string, CardState>();

export function _smsSt(contactId: string): CardState {
  if (!cards.has(contactId)) cards.set(contactId, { loading: false, d: null, local: [], keepFocus: false, typed: '' });
  return cards.get(contactId)!;
}

/** A list is null until it is read. */
export interface AttachState {
  tab: 'home' | 'mine';
  q: string;
  homes: Home[] | null;
  home: Home | null;
  docs: ListedDocument[] | null;
  /** The contact's own documents. */
  mine: ListedDocument[] | null;
}
export const _smsAttach: { [contactId: string]: AttachState } = {};

export function forgetOwnDocuments(contactId: string): void {
  if (_smsAttach[contactId]) _smsAttach[contactId].mine = null;
}

export const boxOf = (contactId: string): HTMLTextAreaElement | null =>
  document.getElementById(`smsBox_${contactId}`) as HTMLTextAreaElement | null;
