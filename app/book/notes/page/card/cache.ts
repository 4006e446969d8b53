import type { CardContext } from '#core/page/sections.ts';
import type { Note } from '../../shared/note.ts';
import type { HistoryRow } from '../../shared/row.ts';

/** Every note as it was last loaded or saved in this window, for the records that were drawn last. */
export const _ceNotesCache: { [id: string]: Note } = {};

interface History {
  context: CardContext;
  rows: ReadonlyMap<string, HistoryRow>;
}
/** By type and id of their record; the one drawn last stands last. */
const histories = new Map<string, History>();
const mostKept = 4;

export function keepHistory(record: string, context: CardContext, rows: readonly HistoryRow[]): void {
  histories.delete(record);
  histories.set(record, { context, rows: new Map(rows.map((row) => [row.id, row])) });
  for (const note of context.notes ?? []) _ceNotesCache[note.id] = note;
  const [oldest] = histories.keys();
  if (histories.size <= mostKept || !oldest) return;
  histories.delete(oldest);
  for (const id of Object.keys(_ceNotesCache)) if (!rowBy(id)) delete _ceNotesCache[id];
}

/** What a history was drawn from. */
export function contextOf(record: string): CardContext | undefined {
  return histories.get(record)?.context;
}

function historyWith(id: string): History | undefined {
  return [...histories.values()].findLast(({ rows }) => rows.has(id));
}
export function rowBy(id: string): HistoryRow | undefined {
  return historyWith(id)?.rows.get(id);
}
/** Pictures of the people of the history that a row stands in, by their address. */
export function photosBeside(id: string): { [address: string]: string } {
  return historyWith(id)?.context.historyPhotos ?? {};
}

/** Brings a note that is on screen in step with what was saved; a field set to undefined goes. */
export function updateCached(id: string, fields: Partial<Note>): void {
  const note = _ceNotesCache[id];
  if (!note) return;
  for (const [field, value] of Object.entries(fields)) {
    if (value === undefined) delete note[field as keyof Note];
    else Object.assign(note, { [field]: value });
  }
}
