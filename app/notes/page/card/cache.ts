import type { Note } from '../../shared/note.ts';
import type { HistoryRow } from '../../shared/row.ts';

/** Every note as it was last loaded or saved in this window. */
export const _ceNotesCache: { [id: string]: Note } = {};

/** The rows of the histories that were drawn, for what shows of them once they are opened. */
export const drawnRows: Map<string, HistoryRow> = new Map();

/** Brings a note that is on screen in step with what was saved; a field set to undefined goes. */
export function updateCached(id: string, fields: Partial<Note>): void {
  const note = _ceNotesCache[id];
  if (!note) return;
  for (const [field, value] of Object.entries(fields)) {
    if (value === undefined) delete note[field as keyof Note];
    else Object.assign(note, { [field]: value });
  }
}
