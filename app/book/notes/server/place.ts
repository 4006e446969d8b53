/** Whichever way a note or an activity comes, its readers find it on each record that it is about. */
import { takeOlderNames, type OlderNames } from '#core/server/older-names.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Incoming, Store } from '#core/server/store.ts';
import type { Activity } from '../shared/activity.ts';
import type { Note } from '../shared/note.ts';

/** How others write that something is done or called off. */
const written: { readonly [status: string]: string } = {
  complete: 'done',
  completed: 'done',
  closed: 'done',
  held: 'done',
  canceled: 'cancelled',
};
function statusOf(status: string): string {
  const word = status.trim().toLowerCase();
  return Object.hasOwn(written, word) ? written[word]! : word;
}

export const idFields: { readonly [entityType: string]: 'companyId' | 'contactId' | 'opportunityId' } = {
  company: 'companyId',
  contact: 'contactId',
  opportunity: 'opportunityId',
};

/** The account that a record belongs to. */
export function accountOf({ get }: Pick<Store, 'get'>, entityType: string, entityId: string): string | undefined {
  if (entityType === 'company') return entityId;
  if (entityType === 'contact' || entityType === 'opportunity' || entityType === 'lead') return get(entityType, entityId)?.companyId;
  return undefined;
}

function placeNote(note: Note, store: Store): void {
  const { entityType = '', entityId = '' } = note;
  if (entityType === 'contact' && entityId) note.contactId ||= entityId;
  const account = note.companyId || accountOf(store, entityType, entityId);
  if (account) note.companyId = account;
}

const olderNames: OlderNames = { subject: ['title'], notes: ['description', 'details'] };

function placeActivity(activity: Activity, store: Store): void {
  const { entityType = '', entityId = '', oppId } = activity;
  const own = idFields[entityType];
  if (own && entityId) activity[own] ||= entityId;
  if (oppId) activity.opportunityId ||= oppId;
  const { contactId = '', opportunityId = '' } = activity;
  const account =
    activity.companyId ||
    accountOf(store, entityType, entityId) ||
    accountOf(store, 'opportunity', opportunityId) ||
    accountOf(store, 'contact', contactId);
  if (account) activity.companyId = account;
}

/** Who is tagged first is whom it is with, unless that was said. */
function keepMainPerson(activity: Activity, previous: Partial<Activity> = {}): void {
  const [tagged, before] = [activity.contactIds, previous.contactIds].map((ids) => (Array.isArray(ids) ? ids : [])) as [string[], string[]];
  if (String(tagged) === String(before)) return;
  const { contactId = '' } = activity;
  const wasUntagged = before.includes(contactId) && !tagged.includes(contactId);
  if (!contactId || wasUntagged) activity.contactId = tagged[0] ?? '';
}

export function place({ table, record, previous }: Incoming, store: Store): void {
  const isFiled = !previous || previous['entityId'] !== record['entityId'];
  if (table === 'note' && isFiled) placeNote(record, store);
  if (table !== 'activity') return;
  const activity = record as Activity;
  if (typeof activity.status === 'string' && activity.status) activity.status = statusOf(activity.status);
  takeOlderNames(record, previous, olderNames);
  if (activity.type && activity.type !== 'activity') activity.activityType ||= activity.type;
  keepMainPerson(activity, previous);
  if (isFiled) placeActivity(activity, store);
}

/** Activities from before, in the words that are written today; gives their number. */
export async function healStatuses(store: Store): Promise<number> {
  const older: string[] = [];
  await eachInSteps(await store.findLiteSoon('activity', ['status']), ({ id, status }) => {
    if (typeof status === 'string' && status && statusOf(status) !== status) older.push(id);
  });
  // The write itself puts it right.
  for (const id of older) await store.patch('activity', id, {}, { actor: 'system', reason: 'one word for what is done' });
  return older.length;
}
