/** Whichever way a note or an activity comes, its readers find it on each record that it is about. */
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { takeOlderNames, type OlderNames } from '#core/server/older-names.ts';
import type { Incoming, Store } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Activity } from '../shared/activity.ts';
import type { Note } from '../shared/note.ts';
import { notes } from './door.ts';
import { idFields } from './with-people.ts';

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

/** The account that a record belongs to, or is. */
export function accountOf({ get }: Pick<Store, 'get'>, entityType: string, entityId: string): string | undefined {
  if (isAccount(entityType)) return entityId;
  const record = entityId && isTableName(entityType) ? get(entityType, entityId) : null;
  return (record && firstText(record, 'companyId', 'partnerId')) || undefined;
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

/** Nobody meets everybody who is on a larger call. */
const mostGuests = 25;

/** The people on file among the guests whom a calendar or an invitation names by their addresses. */
function guestsOnFile({ store, use, loadConfig }: App, attendees: unknown): string[] {
  if (!Array.isArray(attendees) || attendees.length > mostGuests) return [];
  const own = _ownMailIdentity(loadConfig());
  const found = (attendees as unknown[]).flatMap((guest) => {
    const { id, email } = (typeof guest === 'string' ? { email: guest } : Object(guest)) as { id?: unknown; email?: unknown };
    if (typeof id === 'string' && store.get('contact', id)) return id;
    const address = firstAddress(typeof email === 'string' ? email : '');
    const isOwn = own.emails.includes(address) || own.domains.includes(_domainFromEmail(address));
    return (!isOwn && use(notes).getContactIdByEmail(address)) || [];
  });
  return [...new Set(found)];
}

/** Whoever is among the guests is tagged, as if the user had done so, until they are taken off them. */
function tagGuests(activity: Activity, previous: Partial<Activity> | undefined, app: App): void {
  const { attendees, contactIds } = activity;
  if (!attendees || (previous && contactIds && isDeepStrictEqual(attendees, previous.attendees))) return;
  const [before, now] = [guestsOnFile(app, previous?.attendees), guestsOnFile(app, attendees)];
  const others = (contactIds ?? []).filter((id) => !before.includes(id));
  if (contactIds || now.length) activity.contactIds = [...new Set([...others, ...now])];
}

/** Who is tagged first is whom it is with, unless that was said. */
function keepMainPerson(activity: Activity, previous: Partial<Activity> = {}): void {
  const [tagged, before] = [activity.contactIds, previous.contactIds].map((ids) => (Array.isArray(ids) ? ids : [])) as [string[], string[]];
  if (String(tagged) === String(before)) return;
  const { contactId = '' } = activity;
  const wasUntagged = before.includes(contactId) && !tagged.includes(contactId);
  if (!contactId || wasUntagged) activity.contactId = tagged[0] ?? '';
}

const isDone = ({ status }: Partial<Activity>): boolean => typeof status === 'string' && statusOf(status) === 'done';

/** When it was done is known from then on, and forgotten once it is open again, on whichever screen that was said. */
function stampDone(activity: Activity, previous: Partial<Activity> | undefined, now: number): void {
  if (!previous || isDone(activity) === isDone(previous) || activity.completedAt !== previous.completedAt) return;
  if (isDone(activity)) activity.completedAt = new Date(now).toISOString();
  else delete activity.completedAt;
}

export function place({ table, record, previous, actor }: Incoming, app: App): void {
  const { store } = app;
  const isFiled = !previous || previous['entityId'] !== record['entityId'];
  if (table === 'note' && isFiled) placeNote(record, store);
  if (table !== 'activity') return;
  const activity = record as Activity;
  if (typeof activity.status === 'string' && activity.status) activity.status = statusOf(activity.status);
  // What a colleague's install or another system says of it holds as it comes.
  if (actor !== 'sync' && actor !== 'import') stampDone(activity, previous, app.now());
  takeOlderNames(record, previous, olderNames);
  if (activity.type && activity.type !== 'activity') activity.activityType ||= activity.type;
  // A colleague's install says who was there.
  if (!activity.syncedFromInstall) tagGuests(activity, previous, app);
  keepMainPerson(activity, previous);
  // A meeting whose guests are named after it was made is with somebody from then on.
  const isMet = Boolean(activity.contactId) && !previous?.['contactId'];
  if (isFiled || isMet) placeActivity(activity, store);
}

/** Activities from before, in the words that are written today; gives their number. */
export async function healStatuses(store: Store): Promise<number> {
  const older: string[] = [];
  await store.eachLite('activity', ['status'], ({ id, status }) => {
    if (typeof status === 'string' && status && statusOf(status) !== status) older.push(id);
  });
  // The write itself puts it right.
  for (const id of older) await store.patch('activity', id, {}, { actor: 'system', reason: 'one word for what is done' });
  return older.length;
}

/** Meetings from before, with those of their guests who are on file; gives their number. */
export async function healGuests(app: App): Promise<number> {
  const { store } = app;
  const lacking: string[] = [];
  // The guests are long texts: they are read of the few that have nobody tagged.
  await store.eachLite('activity', ['meetingStart', 'contactIds', 'syncedFromInstall'], (row) => {
    const { id, meetingStart, contactIds, syncedFromInstall } = row;
    const isOpen = meetingStart && !contactIds && !syncedFromInstall;
    if (isOpen && guestsOnFile(app, store.get('activity', id)?.attendees).length) lacking.push(id);
  });
  // The write itself tags them.
  for (const id of lacking) await store.patch('activity', id, {}, { actor: 'system', reason: 'guests who are on file' });
  return lacking.length;
}
