import type { Note } from './note.ts';

/** The notes about a record: filed on it, on its account, person or deal, or naming it. All of them without an id. */
export function notesAbout(notes: readonly Note[], about: string): readonly Note[] {
  if (!about) return notes;
  return notes.filter(({ id, entityId, contactId, opportunityId, companyId, mentions }) => {
    const named = Array.isArray(mentions) ? mentions.map((mention) => (typeof mention === 'object' ? mention?.id : '')) : [];
    return [id, entityId, contactId, opportunityId, companyId, ...named].some((one) => String(one ?? '') === about);
  });
}
