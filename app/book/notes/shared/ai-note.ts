import type { Note } from './note.ts';

/** Whether an AI wrote the note, and not a person. */
export function _isAiNote({ kind = '', promptName }: Pick<Note, 'kind' | 'promptName'>): boolean {
  return Boolean(promptName) || kind.startsWith('ai_');
}
