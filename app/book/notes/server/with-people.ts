import type { Cells, Store } from '#core/server/store.ts';
import type { Activity } from '../shared/activity.ts';
import type { Note } from '../shared/note.ts';

export const idFields: { readonly [entityType: string]: 'companyId' | 'contactId' | 'opportunityId' } = {
  company: 'companyId',
  contact: 'contactId',
  opportunity: 'opportunityId',
};

/** Whom each activity tags; no index finds a value within a list. */
export function readTags(store: Store): Promise<readonly Cells[]> {
  return store.cellTexts('activity', [['contactIds']]);
}

async function tagging(store: Store, people: readonly string[]): Promise<Activity[]> {
  const wanted = new Set(people);
  const isTagged = ({ text }: Cells): boolean => {
    if (text.endsWith(',null]')) return false;
    const [, tagged] = JSON.parse(text) as [string, unknown];
    return Array.isArray(tagged) && tagged.some((id) => wanted.has(String(id)));
  };
  const found = wanted.size ? (await readTags(store)).filter(isTagged) : [];
  return store.findLeanIds(
    'activity',
    found.map(({ id }) => id),
  );
}

type Places = { readonly [Field in 'companyId' | 'entityId' | 'opportunityId' | 'oppId']?: string[] };

/** The activities in which one of these people takes part, tagged among others too, and those that stand in one of the places. */
export async function activitiesWith(store: Store, people: readonly string[], places: Places = {}): Promise<Activity[]> {
  const found = await Promise.all([store.findAny('activity', { ...places, contactId: [...people] }), tagging(store, people)]);
  return [...new Map(found.flat().map((activity) => [activity.id, activity])).values()];
}

/** The notes that are filed on a record, and those that stand elsewhere and are about it. */
export function notesOn(store: Store, type: string, id: string): Promise<Note[]> {
  const own = idFields[type];
  return store.findAny('note', { entityId: [id], ...(own && { [own]: [id] }) });
}
