import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Cells, Store } from '#core/server/store.ts';
import { companies } from '#book/companies/server/door.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import type { Activity } from '../shared/activity.ts';
import type { Note } from '../shared/note.ts';

export const idFields: { readonly [entityType: string]: 'companyId' | 'contactId' | 'opportunityId' } = {
  company: 'companyId',
  // What is filed under an account carries its id here, whichever kind of account it is.
  partner: 'companyId',
  contact: 'contactId',
  opportunity: 'opportunityId',
};

/** Whom each activity tags; no index finds a value within a list. */
export function readTags(store: Store): Promise<readonly Cells[]> {
  return store.cellTexts('activity', [['contactIds']]);
}

type Tagged = ReadonlyMap<string, readonly string[]>;
/** The activities that tag each person. The store gives the same list until one is written. */
const tagged = new WeakMap<readonly Cells[], Promise<Tagged>>();

async function tagsOf(rows: readonly Cells[]): Promise<Tagged> {
  const ofPerson = new Map<string, string[]>();
  await eachInSteps(rows, (text) => {
    if (text.endsWith(',null]')) return;
    const [id, people] = JSON.parse(text) as [string, unknown];
    for (const person of Array.isArray(people) ? new Set(people.map(String)) : []) {
      const ids = ofPerson.get(person);
      if (ids) ids.push(id);
      else ofPerson.set(person, [id]);
    }
  });
  return ofPerson;
}

async function tagging(store: Store, people: readonly string[]): Promise<Activity[]> {
  if (!people.length) return [];
  const rows = await readTags(store);
  const reading = tagged.get(rows) ?? tagsOf(rows);
  tagged.set(rows, reading);
  const ofPerson = await reading;
  return store.findLeanIds('activity', [...new Set(people.flatMap((id) => ofPerson.get(id) ?? []))]);
}

type Places = { readonly [Field in 'companyId' | 'entityId' | 'opportunityId' | 'oppId']?: string[] };

/** The activities in which one of these people takes part, tagged among others too, and those that stand in one of the places. */
export async function activitiesWith(store: Store, people: readonly string[], places: Places = {}): Promise<Activity[]> {
  const found = await Promise.all([store.findAny('activity', { ...places, contactId: [...people] }), tagging(store, people)]);
  return [...new Map(found.flat().map((activity) => [activity.id, activity])).values()];
}

/**
 * Without what the people of a company had to do for another: that stays there when they move on, as deals do. A meeting is of
 * everybody who comes, and what a deal asks for is of whoever has the deal.
 */
export function notElsewhere({ store, use }: App, companyId: string, deals: readonly string[], activities: Activity[]): Activity[] {
  if (!store.get('company', companyId)) return activities;
  const isElsewhere = ({ companyId: at = '', opportunityId = '', oppId = '' }: Activity): boolean =>
    at !== companyId &&
    ![opportunityId, oppId].some((id) => deals.includes(id)) &&
    store.get('company', at) !== null &&
    !use(companies).isDescendant(at, companyId);
  return activities.filter((activity) => isMeeting(activity) || !isElsewhere(activity));
}

/** The notes that are filed on a record, and those that stand elsewhere and are about it. */
export function notesOn(store: Store, type: string, id: string): Promise<Note[]> {
  const own = idFields[type];
  return store.findAny('note', { entityId: [id], ...(own && { [own]: [id] }) });
}
