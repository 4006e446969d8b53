import { idOf, type Cells, type Store } from '#core/server/store.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { notesAbout } from '#book/notes/shared/notes-about.ts';

const named = ['entityId', 'contactId', 'opportunityId', 'companyId', 'mentions'] as const;

/** The ids that each note names. */
export function readNamed(store: Store): Promise<readonly Cells[]> {
  return store.cellTexts(
    'note',
    named.map((field) => [field]),
  );
}

/** The notes about a record. Looks at the ids that notes name before it reads any note whole. */
export async function notesOf(store: Store, about: string): Promise<(AnyRecord & Note)[]> {
  const texts = await readNamed(store);
  // Some imports wrote references as numbers.
  const reference = /^\d+$/.test(about) ? about : JSON.stringify(about);
  const near = texts.filter((text) => text.includes(reference));
  return notesAbout(store.findLeanIds('note', near.map(idOf)), about) as (AnyRecord & Note)[];
}
