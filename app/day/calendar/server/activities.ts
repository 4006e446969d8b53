import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { listReply } from '#core/server/list-reply.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import type { Write } from '#core/server/store.ts';
import { refuseUnread } from '#core/server/unread-text.ts';
import { isTableName, newId } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { activitiesWith, notElsewhere } from '#book/notes/server/door.ts';
import { type Activity, isOver, isToDo } from '#book/notes/shared/activity.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import { wall } from '#mail/filing/server/door.ts';
import { isSide, showsIn } from '#mail/filing/shared/sides.ts';
import { doneByOther, ownTasks, recordSync } from '#team/sync/server/door.ts';
import { activityList, createActivity, type ActivityQuery, type ShownActivity, type Stored } from '../shared/activity-routes.ts';
import { isWithin, moveWithDate } from '../shared/activity-days.ts';
import { dueDay } from '../shared/due.ts';
import { googleCal, meetingFold } from './door.ts';

/** The records whose activities are asked for. */
interface Owners {
  companies: string[];
  people: string[];
  deals: string[];
}

async function ownersOf({ store }: App, { companyId, rollup, contactId, oppId, entityId }: ActivityQuery): Promise<Owners> {
  const given = (id: string | undefined): string[] => (id ? [id] : []);
  const within = async (type: 'contact' | 'opportunity'): Promise<string[]> =>
    companyId && rollup ? (await store.findAny(type, { companyId: [companyId], partnerId: [companyId] })).map(({ id }) => id) : [];
  const [people, deals] = await Promise.all([within('contact'), within('opportunity')]);
  return { companies: given(companyId), people: [...people, ...given(contactId)], deals: [...deals, ...given(oppId || entityId)] };
}

async function activitiesOf(app: App, query: ActivityQuery): Promise<Activity[]> {
  const { companies, people, deals } = await ownersOf(app, query);
  // A lead, or any other record that is no account, stands there as a person does.
  const found = await activitiesWith(app.store, [...people, ...(query.entityId ? [query.entityId] : [])], {
    companyId: companies,
    entityId: [...companies, ...deals, ...(query.contactId ? [query.contactId] : [])],
    opportunityId: deals,
    oppId: deals,
  });
  return query.companyId ? notElsewhere(app, query.companyId, deals, found) : found;
}

/** Each with the names of whom or what it is for, as lists that span records show them. */
async function named(app: App, activities: readonly Activity[]): Promise<ShownActivity[]> {
  const { store } = app;
  const doer = doneByOther(app);
  const read = new Map<string, object | null>();
  function recordOf(type: string, id: string): object | undefined | null {
    if (isAccount(type)) return accountWith(store, id)?.record;
    return id && isTableName(type) ? store.get(type, id) : null;
  }
  function about(type: string, id: string): { name: string; companyId: string } {
    const key = `${type}:${id}`;
    const record = read.has(key) ? read.get(key) : recordOf(type, id);
    read.set(key, record ?? null);
    return record
      ? { name: displayName(type, record), companyId: firstText(record, 'companyId', 'partnerId') }
      : { name: '', companyId: '' };
  }
  const shown: ShownActivity[] = [];
  await eachInSteps(activities, (activity) => {
    const { contactId, companyId, entityType = '', entityId = '' } = activity;
    const person = about('contact', contactId || (entityType === 'contact' ? entityId : ''));
    const _companyId = companyId || (isAccount(entityType) ? entityId : person.companyId);
    const company = about('company', _companyId);
    const _doneBy = doer(activity);
    const entityName = person.name || company.name ? '' : about(entityType, entityId).name;
    shown.push({
      ...activity,
      ...(person.name && { _contactName: person.name }),
      ...(company.name && { _companyName: company.name, _companyId }),
      ...(entityName && { entityName }),
      ...(_doneBy && { _doneBy }),
    });
  });
  return shown;
}

/** What the user has to do, as the start page has it: neither meetings nor what colleagues do. */
async function openTasks(app: App): Promise<Activity[]> {
  const [{ store }, isOwn] = [app, ownTasks(app)];
  const rows = await store.findLiteSoon('activity', ['status', 'dueDate', 'syncedFromInstall', 'assignee']);
  const open = rows.filter((row) => isToDo(row) && isOwn(row));
  return (await store.findAny('activity', { id: open.map(({ id }) => id) })).filter((activity) => !isMeeting(activity));
}

/** The user's own, and what a colleague gave them to do: whom colleagues met stands in their calendars. */
async function activitiesBetween(app: App, from: string, to: string): Promise<Activity[]> {
  const { store } = app;
  const [ids, isOwn] = [[] as string[], ownTasks(app)];
  await eachInSteps(
    await store.findLiteSoon('activity', ['dueDate', 'endDate', 'meetingStart', 'allDay', 'syncedFromInstall', 'assignee']),
    (activity) => {
      if (isOwn(activity) && isWithin(activity, from, to)) ids.push(activity.id);
    },
  );
  return store.findAny('activity', { id: ids });
}

/** Tasks keep to the side of the account that they are for, else to the one on which they were made. Meetings stand on both: their hours are taken. */
async function onSide(app: App, activities: readonly Activity[], mode: string | undefined): Promise<readonly Activity[]> {
  if (!isSide(mode)) return activities;
  const sideOf = await app.use(wall)._wallSideMap();
  return activities.filter((activity) => {
    if (isMeeting(activity)) return true;
    const { entityType = '', entityId = '', contactId, opportunityId, oppId, companyId, space } = activity;
    const deal = app.store.get('opportunity', opportunityId || oppId || '')?.companyId;
    const account =
      companyId || (isAccount(entityType) && entityId) || (contactId && app.store.get('contact', contactId)?.companyId) || deal;
    return account ? showsIn(sideOf(String(account)), mode) : !space || space === mode;
  });
}

interface Change {
  action: 'create' | 'update' | 'complete' | 'reopen' | 'delete';
  activity?: Partial<Activity>;
  activityId?: string;
  updates?: Partial<Activity>;
  before?: { [field: string]: string } | undefined;
}
const change: Route<Change, Stored | { ok: true }> = { method: createActivity.method, path: createActivity.path };
const fields = z.record(z.string(), z.unknown()) as z.ZodType<Partial<Activity>>;

/** What an action does to the fields of an activity. */
function edits({ action, updates = {} }: Change, activity: Activity): Partial<Activity> {
  const wasHeld = activity.outcome === 'held' && { outcome: undefined, heldVia: undefined, heldAt: undefined };
  if (action === 'reopen') return { status: 'open', completedAt: undefined, ...wasHeld } as object;
  // A whole day that is given an hour begins at that hour.
  const isTimed = Boolean(activity.allDay && updates.meetingTime && updates.meetingStart);
  return { ...(isTimed && { allDay: false }), ...updates, ...moveWithDate(activity, updates) };
}

/** A meeting that is done was held: its record's page and what follows a meeting go by that. */
export async function complete(app: App, activity: Activity): Promise<Activity | null> {
  const done = { status: 'done', completedAt: new Date(app.now()).toISOString() };
  return (await app.use(meetingFold).held(activity)) ?? app.store.patch('activity', activity.id, done);
}

/** The person whom a new activity names by their address alone. */
async function personAt(app: App, { contactId, contactEmail = '' }: Partial<Activity>): Promise<Partial<Activity>> {
  if (contactId || !contactEmail) return {};
  const known = (await app.use(addressIndex)()).withAddress(comparable(contactEmail));
  const person = known.find(({ type }) => type === 'contact');
  return person ? { contactId: person.id } : {};
}

/** The meeting that an invitation or a mail was put on the calendar as before: a second press adds no other. */
async function alreadyOn({ store }: App, { icsUid, meetingUrl, meetingStart }: Partial<Activity>): Promise<Activity | undefined> {
  if (!meetingStart || !(icsUid || meetingUrl)) return undefined;
  const sameTime = await store.find('activity', { meetingStart });
  return sameTime.find((one) => !isOver(one) && (icsUid ? one.icsUid === icsUid : one.meetingUrl === meetingUrl));
}

/** Notes, a transcript and an agent may each find the same thing to do in what was said: it stands once. */
async function alreadyToDo({ store }: App, { activityType, source, subject, companyId, contactId, entityId }: Partial<Activity>) {
  const place = [{ companyId }, { contactId }, { entityId }].find((on) => Object.values(on).some(Boolean));
  if (activityType !== 'task' || !subject || !place || !/^(?:after_meeting|qvl:)/.test(source ?? '')) return undefined;
  return (await store.find('activity', { ...place, subject })).find((one) => !isOver(one));
}

async function apply(app: App, sent: Change): Promise<Stored | { ok: true } | Reply> {
  const { store } = app;
  if (sent.action === 'create') {
    const known = (await alreadyOn(app, sent.activity ?? {})) ?? (await alreadyToDo(app, sent.activity ?? {}));
    if (known) return { ok: true, activity: known };
    const meeting = await app.use(meetingFold).fold(sent.activity ?? {});
    if (meeting) return { ok: true, activity: meeting, foldedInto: meeting.id };
    const id = sent.activity?.id || newId('Act-');
    const activity = await store.put('activity', {
      date: new Date(app.now()).toISOString(),
      ...sent.activity,
      ...(await personAt(app, sent.activity ?? {})),
      id,
      cardId: sent.activity?.cardId || `Card-${id}`,
    });
    return { ok: true, activity };
  }
  const known = sent.activityId ? store.get('activity', sent.activityId) : null;
  if (!known) return refuse(404, 'This activity is not there any more.');
  if (sent.action === 'delete') {
    await store.remove('activity', known.id);
    return { ok: true };
  }
  const unread = refuseUnread(known, sent.updates ?? {}, sent.before);
  if (unread) return unread;
  const activity = sent.action === 'complete' ? await complete(app, known) : await store.patch('activity', known.id, edits(sent, known));
  if (!activity) return refuse(404, 'This activity is not there any more.');
  const missedBy = sent.updates?.assignee ? app.use(recordSync).missedBy(activity) : '';
  return { ok: true, activity, ...(missedBy && { missedBy }) };
}

/** A task that stood on records of a deleted type alone goes with them. Meetings, and what is about others too, only leave them. */
export async function leaveType(type: string, { store }: App): Promise<void> {
  const reason = { reason: 'type-deleted' };
  for (const activity of await store.find('activity', { entityType: type })) {
    const { id, companyId, contactId, contactIds = [], opportunityId, oppId, syncedFromInstall } = activity;
    const isAboutOthers = [companyId, contactId, ...contactIds, opportunityId, oppId].some(Boolean);
    if (!isAboutOthers && !isMeeting(activity)) await store.remove('activity', id, reason);
    // A colleague may have the type still.
    else if (!syncedFromInstall) await store.patch('activity', id, { entityType: undefined, entityId: undefined }, reason);
  }
}

/** In place: a meeting that is given another day anywhere, such as in a list, moves with it. */
export function keepDaysTogether(activity: Activity, before: Activity): void {
  if (activity.dueDate === before.dueDate || activity.meetingStart !== before.meetingStart) return;
  const [dueDate, { endDate = '' }] = [dueDay(activity.dueDate), activity];
  const given = { dueDate, ...(endDate !== (before.endDate ?? '') && { endDate }) };
  if (dueDate) Object.assign(activity, moveWithDate({ ...activity, dueDate: before.dueDate ?? '' }, given));
}

const heldByGoogle = ['subject', 'meetingStart', 'meetingEnd', 'status'] as const;

/** Guests who were invited through Google hear from there what the user changed, on whichever screen. */
export function tellGoogle(app: App, { action, record, previous, reason, into }: Write): void {
  const [meeting, before] = [record as Activity, previous as Activity | undefined];
  if (!meeting.gcalEventId) return;
  // A row that went into another is no meeting that was called off.
  if (action === 'delete' && !reason && !into) void app.use(googleCal).activityRemoved(meeting);
  if (action === 'update' && before && heldByGoogle.some((field) => meeting[field] !== before[field]))
    void app.use(googleCal).activityChanged(before, meeting);
}

const key = z.string().optional();
export const answerActivities: Answered[] = [
  answer(
    activityList,
    { companyId: key, rollup: key, name: key, contactId: key, oppId: key, entityId: key, from: key, to: key, mode: key, open: key },
    async (query, app, asked) => {
      const { store } = app;
      if (query.from && query.to) {
        const between = await activitiesBetween(app, query.from, query.to);
        return { ok: true, activities: await named(app, await onSide(app, between, query.mode)) };
      }
      if (query.open) {
        const isErrand = query.mode === 'work' ? await app.use(wall).errands() : () => false;
        return {
          ok: true,
          activities: await named(
            app,
            (await openTasks(app)).filter((one) => !isErrand(one)),
          ),
        };
      }
      if (query.companyId || query.contactId || query.oppId || query.entityId)
        return { ok: true, activities: await activitiesOf(app, query) };
      return listReply(asked, 'activities', `activity.${store.tableVersion('activity')}`, () => store.texts('activity'));
    },
  ),
  answer(
    change,
    {
      action: z.enum(['create', 'update', 'complete', 'reopen', 'delete']),
      activity: fields.optional(),
      activityId: key,
      updates: fields.optional(),
      before: z.record(z.string(), z.string()).optional(),
    },
    (sent, app) => apply(app, sent),
  ),
];
