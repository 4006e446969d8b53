/** Where a record stands, what can be done with it, what was done and what comes next; all found by indexed fields. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { mapInSteps } from '#core/server/pause.ts';
import { recordType } from '#core/server/record-type.ts';
import { refuse } from '#core/server/reply.ts';
import { capital } from '#core/shared/capital.ts';
import { type AnyRecord, isTableName, type Table } from '#core/shared/records.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { briefIdOf } from '#day/briefs/shared/account-brief.ts';
import { isClosing, listedCloseDay } from '#book/deals/shared/stages.ts';
import { _recLite } from '#book/lists/shared/list-rules.ts';
import { activitiesWith, notesOn } from '#book/notes/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { _isAiNote } from '#book/notes/shared/ai-note.ts';
import { type Note, textOf } from '#book/notes/shared/note.ts';
import { noteWhen } from '#book/notes/shared/note-when.ts';
import { loggedActivityId } from '#book/notes/shared/promise.ts';
import { _zvNoteFirstLine } from '#book/notes/shared/row.ts';
import { anyRecords, customTypes, recordAddresses } from '#book/records/server/door.ts';
import { localDay, localDayOf, shownForm } from '#book/records/shared/calendar-day.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { pluralLabel, singularInSentence, singularLabel } from '#book/records/shared/type-label.ts';
import { isMeeting, windowOf } from '#day/meetings/shared/log.ts';
import { type LinkedGroup, type RecordAction, type RecordStep, type RecordSummary, recordSummary } from '../../shared/records.ts';
import { dueDay, refOf } from '../agenda.ts';
import { homesForSale } from '../door.ts';
import { hasListings } from '../pack.ts';
import { stateFieldOf } from './list.ts';
import { listingOf } from './listings.ts';

/** Answered where a seller can be given a page. */
const sellerPages = { method: 'GET', path: '/api/seller-zone/status' } as const;
const mostOfGroup = 12;
const mostSteps = 6;

const groupNames: { readonly [type: string]: string } = { buyer_zone: 'Rudi Zadu', showing_day: 'Showing days', contact: 'People' };

/** The records that this one is linked with, and the people and deals of an account. */
async function linkedRecords({ store, use }: App, type: Table, id: string): Promise<{ type: string; record: AnyRecord }[]> {
  const own = isAccount(type)
    ? await Promise.all((['contact', 'opportunity'] as const).map((one) => store.find(one, { [`${type}Id`]: id })))
    : [];
  const [people = [], deals = []] = own as AnyRecord[][];
  const linked = [...use(anyRecords).find(store.getLinked(id)).values()];
  return [...people.map((record) => ({ type: 'contact', record })), ...deals.map((record) => ({ type: 'opportunity', record })), ...linked];
}

function groupsOf({ use }: App, id: string, linked: readonly { type: string; record: AnyRecord }[]): LinkedGroup[] {
  const others = [...new Map(linked.map((one) => [one.record.id, one])).values()].filter(({ record }) => record.id !== id);
  return [...Map.groupBy(others, ({ type }) => type)].map(([type, records]) => {
    const label = groupNames[type] ?? pluralLabel(type, use(customTypes).all().get(type));
    const items = records.slice(0, mostOfGroup).map(({ record }) => {
      const { name, sub } = _recLite(record, type);
      return { id: record.id, name: displayName(type, record) ? name : label, sub };
    });
    return { type, label, items };
  });
}

const noRole = new Set(['contact', 'contacts', 'linked', 'related', '']);

/** What a person is to a record, by the fields that name them: "Listing agent · Buyer". */
export function rolesIn(record: AnyRecord, contactId: string): string {
  const names = (value: unknown): boolean => [value].flat().some((one) => one === contactId || one === `contact:${contactId}`);
  const roles = Object.entries(record).flatMap(([key, value]) => {
    const role = key
      .replace(/(?:ContactId|Refs?|Ids?)$/, '')
      .replace(/([a-z])([A-Z])/g, '$1 $2')
      .replaceAll('_', ' ')
      .trim()
      .toLowerCase();
    return !noRole.has(role) && key !== 'id' && names(value) ? [capital(role)] : [];
  });
  return [...new Set(roles)].join(' · ');
}

async function activitiesOf({ store }: App, type: Table, id: string): Promise<Activity[]> {
  const places = { entityId: [id], ...(isAccount(type) && { companyId: [id] }), ...(type === 'opportunity' && { opportunityId: [id] }) };
  const found = await activitiesWith(store, type === 'contact' ? [id] : [], places);
  return found.filter(({ status }) => status !== 'cancelled');
}

function stepOf(one: Activity, when: string): RecordStep {
  const ref = refOf(one as Parameters<typeof refOf>[0]);
  const kind = capital((one.activityType || (one.meetingStart ? 'meeting' : 'task')).replaceAll('_', ' '));
  return { when, kind, title: one.subject || one.title || kind, ...(ref && { ref }) };
}

/** Whether a meeting is behind the user, also where nobody has said yet what became of it. */
function hasPassed(one: Activity, now: number): boolean {
  if (!isMeeting(one)) return false;
  const { dateKey, endKey } = daysOf(one);
  if (one.allDay || endKey) return (endKey || dateKey) < localDay(new Date(now));
  return (windowOf(one)?.end ?? now) < now;
}

/** What people wrote down. A note that tells of a call or a meeting stands there as that. */
function writtenDown(notes: readonly Note[], activities: readonly Activity[], now: number): RecordStep[] {
  const known = new Set(activities.map(({ id }) => id));
  return notes
    .filter((note) => !note.system && !note.isTranscript && !_isAiNote(note))
    .filter((note) => !known.has(loggedActivityId(note)) && !known.has(note.activityId ?? ''))
    .map((note) => ({ when: noteWhen(note, now), kind: 'Note', title: _zvNoteFirstLine(textOf(note)) }))
    .filter(({ title }) => title);
}

interface Happened {
  activities: readonly Activity[];
  notes: readonly Note[];
  others: readonly RecordStep[];
}

function stepsOf({ activities, notes, others }: Happened, id: string, now: number): Pick<RecordSummary, 'done' | 'next'> {
  const beginsAt = (one: Activity): string => (one.allDay ? daysOf(one).dateKey : (one.meetingStart ?? ''));
  const isDone = ({ status }: Activity): boolean => /^(?:done|completed|closed)$/.test(status ?? '');
  const other = ({ ref, ...step }: RecordStep): RecordStep => ({ ...step, ...(ref && ref.id !== id && { ref }) });
  const isBehind = ({ when }: RecordStep): boolean => (when.length > 10 ? Date.parse(when) < now : when < localDay(new Date(now)));
  const done = activities
    .filter(isDone)
    .map((one) => other(stepOf(one, one.completedAt || beginsAt(one) || one.date || one.createdAt || '')));
  const next = activities
    .filter((one) => !isDone(one) && (one.meetingStart || one.dueDate) && !hasPassed(one, now))
    .map((one) => other(stepOf(one, beginsAt(one) || dueDay({ dueDate: one.dueDate ?? null }))));
  return {
    done: [...done, ...writtenDown(notes, activities, now), ...others.filter(isBehind)]
      .toSorted((a, b) => b.when.localeCompare(a.when))
      .slice(0, mostSteps),
    next: [...next, ...others.filter((one) => !isBehind(one))].toSorted((a, b) => a.when.localeCompare(b.when)).slice(0, mostSteps),
  };
}

/** What the brief says of it, else its own stage or status. */
function standing(app: App, type: Table, record: AnyRecord): RecordSummary['stands'] {
  const brief = app.store.get('account_brief', briefIdOf(record.id));
  if (brief?.summary) {
    const day = localDayOf(text(brief.lastRunAt));
    return { text: brief.summary, source: `From its brief${day ? `, ${shownForm(day)}` : ''}` };
  }
  const home = listingOf(app, type, record);
  const stage = firstText(record, 'stage', 'status', stateFieldOf(app, type) ?? '') || (home?.status ?? '');
  const hasClosed = isClosing(stage) || (home !== undefined && app.use(homesForSale).isClosed(stage));
  const [close, step] = [listedCloseDay(record), firstText(record, 'nextStep')];
  const said = [stage && capital(stage), close && `${hasClosed ? 'closed' : 'closes'} ${shownForm(close)}`, step && `next: ${step}`]
    .filter(Boolean)
    .join(', ');
  const label = singularInSentence(type, app.use(customTypes).all().get(type));
  return said ? { text: `${said}.`, source: `From the ${label} itself` } : undefined;
}

const action = (key: RecordAction['key'], label: string, why: string): RecordAction => ({ key, label, why });

function actionsOf(app: App, type: Table, record: AnyRecord, zone: { id: string } | undefined): RecordAction[] {
  const isHome = listingOf(app, type, record) !== undefined;
  const sells = hasListings(app) && type === 'contact';
  return [
    firstText(record, 'email') && action('email', 'Write an email', 'A new email to them'),
    action('note', 'Add a note', 'What was said or agreed'),
    action('update', 'Update', 'Change a field by typing'),
    zone && action('zone', 'Open their Rudi Zadu', 'What they see of their search'),
    sells && action('matches', 'Matches', 'The homes that fit them'),
    sells && action('showing_day', 'Plan a showing day', 'Several homes in one tour'),
    isHome && action('buyers', 'Buyers', 'Whose search it fits'),
    isHome && app.answers(sellerPages) && action('seller_page', 'Seller page', 'What the seller sees of the sale'),
    isHome && action('open_house', 'Open house', 'The page, the sign-in and the invitations'),
  ].filter((one) => typeof one === 'object');
}

async function summarize(app: App, type: Table, record: AnyRecord): Promise<RecordSummary> {
  const { id } = record;
  const [linked, activities, notes] = await Promise.all([
    linkedRecords(app, type, id),
    activitiesOf(app, type, id),
    notesOn(app.store, type, id),
  ]);
  const zone = type === 'contact' ? linked.find((one) => one.type === 'buyer_zone')?.record : undefined;
  // What is planned at a home stands on its listing.
  const offered = await app.use(homesForSale).offered(record, type);
  const [feedback, steps] = await Promise.all([
    Promise.allSettled(app.gather('homeFeedback').map((read) => read(type, record, app))),
    Promise.allSettled(
      [{ type, record }, ...(offered ? [offered] : [])].flatMap((one) =>
        app.gather('recordSteps').map((read) => read(one.type, one.record, app)),
      ),
    ),
  ]);
  const read = <Row>(found: PromiseSettledResult<Row[]>[]): Row[] => found.flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
  const stands = standing(app, type, record);
  const contacts = linked.filter((one) => one.type === 'contact');
  const people = await mapInSteps(contacts, (one) => [one.record.id, rolesIn(record, one.record.id)] as const);
  return {
    type,
    id,
    name: listingOf(app, type, record)?.addr || displayName(type, record) || 'No name',
    label: singularLabel(type, app.use(customTypes).all().get(type)),
    email: firstText(record, 'email'),
    companyId: isAccount(type) ? id : firstText(record, 'companyId', 'partnerId'),
    address: app.use(recordAddresses)._zvRecordAddress(type, record),
    ...(zone && { buyer: { zone: { id: zone.id } } }),
    ...(stands && { stands }),
    actions: actionsOf(app, type, record, zone),
    ...stepsOf({ activities, notes, others: read(steps) }, id, app.now()),
    linked: groupsOf(app, id, linked),
    roles: Object.fromEntries(people.filter(([, role]) => role)),
    feedback: read(feedback),
  };
}

export const answerSummary: Answered = answer(recordSummary, { type: recordType, id: z.string() }, async ({ type, id }, app) => {
  const record = isTableName(type) ? (app.store.get(type, id) as AnyRecord | null) : null;
  return record ? { ok: true, ...(await summarize(app, type, record)) } : refuse(404, 'not found');
});
