import { isKeptToTeam, type Note } from './note.ts';

/** Whether an AI wrote the note, and not a person. */
export function _isAiNote({ kind = '', promptName }: Pick<Note, 'kind' | 'promptName'>): boolean {
  return Boolean(promptName) || kind.startsWith('ai_');
}

/** An AI reads all that people wrote about a record, so what it wrote after a note that is kept to the team may tell of that. */
export function mayTellOfKept({ createdAt = '' }: Pick<Note, 'createdAt'>, notes: readonly Note[]): boolean {
  return notes.some((note) => isKeptToTeam(note) && !_isAiNote(note) && (note.createdAt ?? '') <= createdAt);
}
