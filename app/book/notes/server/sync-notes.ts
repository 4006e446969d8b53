import type { App } from '#core/server/app.ts';
import type { Note } from '../shared/note.ts';
import { followNote } from './follow-note.ts';
import { newId } from './writers.ts';

/**
 * The notes pane sends a record's whole list on every save. Notes that it left out go, but for those of the record
 * page, which it never shows. What is kept is written in place, so a save that stops half-way loses no note.
 */
export async function _syncEntityNotes(app: App, entityType: string, entityId: string, incomingNotes: readonly unknown[]): Promise<void> {
  if (!entityId) return;
  const { store } = app;
  const known = new Map((await store.find('note', { entityType, entityId })).map((note) => [note.id, note]));
  const kept = new Set<string>();
  for (const incoming of incomingNotes.filter(isNote)) {
    const id = incoming.id || newId('Note');
    kept.add(id);
    const note = await store.put('note', { ...incoming, id, cardId: incoming.cardId || `Card-${id}`, entityType, entityId });
    if (!known.has(id)) await followNote(app, note);
  }
  for (const { id, origin } of known.values()) {
    if (!kept.has(id) && origin !== 'entity-note') await store.remove('note', id);
  }
}

function isNote(sent: unknown): sent is Partial<Note> {
  return typeof sent === 'object' && sent !== null && !Array.isArray(sent);
}
