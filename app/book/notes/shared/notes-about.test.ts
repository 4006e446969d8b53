import { expect, test } from 'vitest';
import type { Note } from './note.ts';
import { notesAbout } from './notes-about.ts';

test('notes about a record are those filed on it, on its account, or naming it', () => {
  const notes: Note[] = [
    { id: 'Note-1', entityId: 'Comp-1' },
    { id: 'Note-2', companyId: 'Comp-1', entityId: 'Con-1' },
    { id: 'Note-3', mentions: [{ id: 'Comp-1' }] },
    { id: 'Note-4', entityId: 'Comp-12' },
  ];
  const about = (id: string): string[] => notesAbout(notes, id).map((note) => note.id);
  expect([about('Comp-1'), about('Con-1'), about('')]).toEqual([['Note-1', 'Note-2', 'Note-3'], ['Note-2'], notes.map(({ id }) => id)]);
});
