/** The rows of Needs doing, from what the app keeps anyway. Everything is found by an index, and nothing is written. */
import type { App } from '#core/server/app.ts';
import { capital } from '#core/shared/capital.ts';
import { phrase } from '#core/shared/phrase.ts';
import { proposals } from '#ai/agents/server/door.ts';
import { DAY, dayFrom, daysBetween } from '#ai/agents/shared/days.ts';
import { isMeeting } from '#ai/agents/shared/mail-book.ts';
import { kindOf } from '#ai/agents/shared/kinds.ts';
import { isProposal, type Proposal } from '#ai/agents/shared/proposal.ts';
import { ai } from '#ai/models/server/door.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { deals as dealBook } from '#book/deals/server/door.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { nameOf, offerable } from '#book/documents/shared/document.ts';
import { activitiesWith, notElsewhere } from '#book/notes/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { shortMoney } from '#book/records/shared/short-money.ts';
import { replies } from '#day/briefs/server/door.ts';
import { daysOf, dueOn } from '#day/calendar/shared/activity-days.ts';
import { comingMeetings } from '#day/meetings/server/door.ts';
import { askReader } from '#outreach/tracking/server/door.ts';
import { doneByOther } from '#team/sync/server/door.ts';
import { isQuoteOpen } from '#zones/hub/shared/engagement.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import type { Need } from '../../shared/needs.ts';
import { zoneSignals } from '../door.ts';
import type { Scope } from './scope.ts';

export const STALE_DAYS = 14;
export const SOON_DAYS = 21;
export const DOC_DAYS = 30;
export const DOC_MIN_CHARS = 400;
const meetingsAhead = 2 * DAY;

export type Row = Omit<Need, 'key' | 'snooze'> & { key?: string };

const line = (...parts: (string | false | undefined)[]): string => parts.filter(Boolean).join(' · ');
const idsOf = (records: readonly { id: string }[]): string[] => records.map(({ id }) => id);
const accountOf = ({ type, id }: Scope): string[] => (type === 'company' ? [id] : []);
const everyId = ({ id, people, deals }: Scope): string[] => [id, ...idsOf(people), ...idsOf(deals)];

/** What kind of proposal it is, and its first reason, which may say so itself. */
function reasonOf({ kind, why: [reason = ''] }: Proposal): string {
  const { label } = kindOf(kind);
  return reason.toLowerCase().startsWith(label.toLowerCase()) ? capital(reason) : line(label, reason);
}

async function draftRows(app: App, waiting: readonly Proposal[]): Promise<Row[]> {
  const rows: Row[] = [];
  for (const proposal of waiting) {
    const { id, title } = proposal;
    if (!(await app.use(proposals).isOvertaken(proposal)))
      rows.push({ kind: 'draft', title, detail: reasonOf(proposal), pid: id, action: { arg: id } });
  }
  return rows;
}

async function replyRows(app: App, scope: Scope, waiting: readonly Proposal[]): Promise<Row[]> {
  const addresses = new Set(scope.people.flatMap(addressesHeld));
  const [companyId = ''] = accountOf(scope);
  const drafted = new Set(waiting.map(({ payload }) => payload?.['mailId']));
  const all = addresses.size || companyId ? await app.use(replies).waiting({ addresses, companyId }) : [];
  const open = all.filter(({ id, category }) => ['interested', 'question', 'reply'].includes(category) && !drafted.has(id));
  // Nobody waits for the AI: it keeps what it reads on the mail, and the card follows that.
  const unread = idsOf(open.filter(({ asks }) => !asks));
  if (unread.length && app.use(ai)._aiReady()) void app.use(askReader)._triageAsksFor(unread);
  return open.map(({ id, name, subject, snippet, date, asks }) => ({
    kind: 'reply',
    title: `${name} is waiting for a reply${phrase(': ', subject)}`,
    detail: line(nearDay(date), asks?.join('; ') || snippet),
    action: { arg: id },
  }));
}

const shortAmount = (amount: number): string =>
  amount >= 1_000_000 ? shortMoney(amount) : amount >= 1000 ? `$${Math.round(amount / 1000)}k` : `$${Math.round(amount)}`;

async function dealRows(app: App, scope: Scope): Promise<Row[]> {
  const [now, rows] = [app.now(), [] as Row[]];
  const open = scope.deals.filter(({ stage = '' }) => isOpen({ stage }));
  // The daily scoring changes a deal too, and is no work on it.
  const worked = await app.use(dealBook).lastWorkOn(open);
  for (const { id, name = 'A deal', stage = '', closeDate = '', amount } of open) {
    const quiet = Math.floor((now - (worked.get(id) ?? 0)) / DAY);
    const left = daysBetween(dayFrom(now), _cfDayOf(closeDate));
    const [isNear, isQuiet, value] = [left <= SOON_DAYS, quiet >= STALE_DAYS, readAmount(amount)];
    if (!isNear && !isQuiet) continue;
    rows.push({
      kind: 'deal',
      title: isNear ? `${name} ${left < 0 ? 'was to close' : 'closes'} ${nearDay(closeDate)}` : `${name} has gone quiet`,
      detail: line(value ? shortAmount(value) : '', stage, isQuiet && `no change for ${quiet} days`),
      tone: left < 0 ? 'late' : undefined,
      action: { arg: id },
    });
  }
  return rows;
}

const clock = localFormat('en-US', { weekday: 'long', hour: 'numeric', minute: '2-digit' });
const weekday = localFormat('en-US', { weekday: 'long' });
const isStillOpen = ({ status }: Activity): boolean => (status || 'open') === 'open';

/** The meetings of the next days: those on the books, and the next one that stands on the user's calendar alone. */
async function meetingRows(app: App, { type, id: recordId }: Scope, activities: readonly Activity[]): Promise<Row[]> {
  const next = (await app.use(comingMeetings).nextFor(type, recordId)).meeting;
  const known = activities.filter(isMeeting).map((one) => {
    const { id, subject = 'Meeting', meetingStart = '', allDay } = one;
    return { id, subject, meetingStart, ...(allDay && { day: daysOf(one).dateKey }) };
  });
  const isKnown = known.some(({ meetingStart }) => Date.parse(meetingStart) === Date.parse(next?.startsAt ?? ''));
  const isAlone = next !== null && !next.id.startsWith('act:') && !isKnown;
  const onCalendar = isAlone ? [{ id: next.id, subject: next.subject, meetingStart: next.startsAt, day: '' }] : [];
  const now = app.now();
  const coming = [...known, ...onCalendar].filter(
    ({ meetingStart }) => Date.parse(meetingStart) >= now && Date.parse(meetingStart) <= now + meetingsAhead,
  );
  return coming.map(({ id, subject, meetingStart, day }) => ({
    kind: 'meeting',
    key: `meeting|${id}`,
    title: subject,
    detail: day ? weekday.format(new Date(`${day}T00:00`)) : clock.format(new Date(meetingStart)),
    tone: 'soon',
    action: { arg: [id, subject, meetingStart].join('|') },
  }));
}

function taskRows(app: App, activities: readonly Activity[]): Row[] {
  const doer = doneByOther(app);
  const today = dayFrom(app.now());
  const tasks = activities.filter((one) => !isMeeting(one)).map((task) => ({ ...task, due: dueOn(task, today) }));
  return tasks
    .toSorted((a, b) => (a.due || '9').localeCompare(b.due || '9'))
    .map(({ id, subject = 'Task', due, assignee }) => ({
      kind: 'task',
      title: subject,
      detail: line(
        due ? `${due < today ? 'Was due' : 'Due'} ${due === today ? 'today' : nearDay(due)}` : 'No due date',
        doer({ assignee }),
      ),
      tone: due === today ? 'soon' : due && due < today ? 'late' : undefined,
      action: { arg: id },
    }));
}

async function documentRows({ store, now }: App, { type, id }: Scope): Promise<Row[]> {
  // What a document says is kept on an account, and a private buyer has none.
  if (type !== 'company' && !firstText(store.get(type, id) ?? {}, 'companyId', 'partnerId')) return [];
  return (await store.find('document', { entityId: id })).flatMap((document): Row | [] => {
    const filedAt = firstText(document, 'uploadedAt', 'createdAt');
    const isNew = !document.enrichedAt && !document.enrichSkipped && now() - Date.parse(filedAt) <= DOC_DAYS * DAY && offerable(document);
    if (!isNew || (document.textLength ?? document.extractedText?.trim().length ?? 0) < DOC_MIN_CHARS) return [];
    return {
      kind: 'doc',
      title: `Read ${nameOf(document)} into the record`,
      detail: `Filed ${nearDay(filedAt)}`,
      action: { arg: document.id },
    };
  });
}

async function zoneRows(app: App, scope: Scope): Promise<Row[]> {
  const entityId = [scope.id, ...idsOf(scope.deals)];
  const zones = (await app.store.findAny('prospect_room', { entityId })).filter(isLive);
  const requests = zones.flatMap((zone) =>
    (zone.activity ?? [])
      .filter((act) => isQuoteOpen(act, zone, app.now()))
      .toReversed()
      .map(({ at, name }): Row => ({
        kind: 'quote',
        title: `${name || 'A reader'} asked for pricing`,
        detail: line(zone.title, nearDay(at)),
        // Two readers of one zone may both wait for a price.
        action: { arg: `${zone.id}|${at}` },
      })),
  );
  const signals = (await app.use(zoneSignals).signals()).filter((signal) => entityId.includes(signal.entityId));
  const ofSignals = signals.map(({ id, name, section, zone, at, roomId }): Row => ({
    kind: 'signal',
    key: `signal|${roomId}|${id}`,
    title: `${name || 'A reader'} showed interest${phrase(' in ', section)}`,
    detail: line(zone, nearDay(at)),
    action: { arg: roomId },
  }));
  return [...requests, ...ofSignals];
}

export async function _entityNeeds(app: App, scope: Scope): Promise<Row[]> {
  const { store } = app;
  const [entityId, deals] = [everyId(scope), idsOf(scope.deals)];
  const waiting = (await store.findAny('automation_pending', { entityId })).filter(isProposal).filter(({ status }) => status === 'pending');
  const places = { entityId, companyId: accountOf(scope), opportunityId: deals, oppId: deals };
  const found = (await activitiesWith(store, idsOf(scope.people), places)).filter(isStillOpen);
  const activities = scope.type === 'company' ? notElsewhere(app, scope.id, deals, found) : found;
  return [
    ...(await draftRows(app, waiting.toReversed())),
    ...(await replyRows(app, scope, waiting)),
    ...(await zoneRows(app, scope)),
    ...(await meetingRows(app, scope, activities)),
    ...(await dealRows(app, scope)),
    ...taskRows(app, activities),
    ...(await documentRows(app, scope)),
  ];
}
