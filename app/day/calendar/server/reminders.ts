/** Tells the page of meetings that are about to begin. What was reminded, put off or dismissed is kept here, for every window. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { type Activity, isOver } from '#book/notes/shared/activity.ts';
import type { Lite, Write } from '#core/server/store.ts';
import { type Email, timeOf } from '#mail/mailbox/shared/message.ts';
import { ownOnes, ownTasks } from '#team/sync/server/door.ts';
import { typesFrom, wordsOf as typeWords } from '../shared/activity-types.ts';
import { type Meeting, namesOfActivity, namesOfMeeting } from '../shared/meeting.ts';
import { nameOfMeeting } from '../shared/meeting-name.ts';
import { ackMeeting, type MeetingAck, remindMinutes, type Upcoming, upcomingMeetings } from '../shared/reminders.ts';
import { complete } from './activities.ts';
import { laterDates } from './events/from-ics.ts';
import { heedCalendar } from './events/invitations.ts';
import { _meetingFromMail, formerStart, wordsOf } from './events/meeting-in-mail.ts';
import { startingBetween } from './starting.ts';

const minute = 60_000;
const day = 24 * 60 * minute;
const oldestMs = 30 * day;
const graceMs = 60 * minute;
const mostOfSweep = 40;
const snoozeMs = 5 * minute;
/** For how long a meeting that has begun is still told of. */
const begunMs = 10 * minute;

const mailFields = ['date', 'createdAt', 'inboxHidden', 'deletedAt', 'dir', 'direction'] as const;

/** Whoever invited to a meeting without a calendar file calls it off, or moves it, in the same way. */
async function endFormer({ store, now }: App, mail: Email, start: number): Promise<void> {
  if (!(start > now())) return;
  const at = new Date(now()).toISOString();
  const isTheirs = ({ emailId = '', from, uid, doneAt }: Meeting): boolean => {
    const invitation = store.get('email', emailId);
    return !uid && !doneAt && from === (mail.from || mail.addr) && invitation !== null && timeOf(invitation) < timeOf(mail);
  };
  for (const { id, url } of (await startingBetween(store, 'meeting', start, start)).filter(isTheirs)) {
    await store.patch('meeting', id, { doneAt: at }, { actor: 'system' });
    for (const activity of await startingBetween(store, 'activity', start, start))
      if (url && activity.meetingUrl === url && !activity.icsUid && !isOver(activity))
        await store.patch(
          'activity',
          activity.id,
          { status: 'cancelled', cancelledAt: at },
          { actor: 'system', reason: 'its organizer wrote' },
        );
  }
}

/** Finds invitations to meetings by video in the mail of the last month; each mail is read once a run of the app. */
export function makeMeetingSweep(app: App): () => Promise<void> {
  const { store, now } = app;
  const looked = new Set<string>();

  async function meetingIn(id: string): Promise<boolean> {
    const mail = store.get('email', id);
    if (!mail) return false;
    const { subject = '', from, addr, body = '', html = '' } = mail;
    const { calendar, isDoubtful } = await heedCalendar(app, mail);
    const words = wordsOf(app, { body, html });
    if (!calendar) await endFormer(app, mail, Date.parse(formerStart(mail, words, now())));
    const found = _meetingFromMail(mail, words, now());
    if (!found?.startsAt || found.isAsked || Date.parse(found.startsAt) < now() - graceMs) return false;
    const { kind, url, when, startsAt, endsAt, invited } = found;
    const facts = { subject: subject.slice(0, 200), kind, url, when, from: (from || addr || '').slice(0, 200) };
    // Whoever isn't the organizer invites to a meeting of their own.
    const uid = isDoubtful ? '' : (invited?.uid ?? '');
    const dates = [invited, ...(invited && calendar ? laterDates(calendar, invited, now()) : [])];
    const known = uid ? (await store.find('meeting', { uid })).filter((row) => row.emailId && !row.doneAt) : [];
    for (const [place, date] of dates.entries()) {
      const times = date ? { startsAt: date.start, endsAt: date.end } : { startsAt, endsAt };
      const invitation = uid && date && { uid, sequence: date.sequence, ...(date.seriesDate && { seriesDate: date.seriesDate }) };
      const row = { ...facts, ...times, ...invitation };
      // An invitation that is sent again is the same meeting.
      const earlier = known.find((one) => one.startsAt === times.startsAt);
      if (earlier) await store.patch('meeting', earlier.id, row, { actor: 'system' });
      else {
        const created = { id: `meet_${id}${place ? `_${place}` : ''}`, emailId: id, createdAt: new Date(now()).toISOString() };
        await store.put('meeting', { ...created, ...row }, { actor: 'system' });
      }
    }
    return true;
  }

  return async function _meetingSweep() {
    const isWanted = ({ id, date, createdAt, inboxHidden, deletedAt, dir, direction }: Lite<(typeof mailFields)[number]>): boolean => {
      const at = Date.parse(String(date || createdAt || ''));
      return at > now() - oldestMs && !inboxHidden && !deletedAt && !String(dir ?? direction ?? '').startsWith('out') && !looked.has(id);
    };
    const wanted: Lite<(typeof mailFields)[number]>[] = [];
    await eachInSteps(await store.findLiteSoon('email', mailFields), (mail) => void (isWanted(mail) && wanted.push(mail)));
    // The last word on a meeting comes last.
    const sentAt = ({ date, createdAt }: (typeof wanted)[number]): number => Date.parse(String(date || createdAt));
    let found = 0;
    for (const { id } of await sortInSteps(wanted, (a, b) => sentAt(a) - sentAt(b))) {
      if (found === mostOfSweep) break;
      if (!store.get('meeting', `meet_${id}`) && (await meetingIn(id).catch(() => false))) found++;
      looked.add(id);
      await pause();
    }
    if (found) app.log(`[meetings] found ${found} upcoming meeting invite(s) in mail`);
  };
}

/** Once the user moved a meeting or took it off the calendar, the mail that invited to it calls nobody to the old time. */
export async function settleInvitation({ store, now }: App, write: Write): Promise<void> {
  const { action, record, previous, actor, reason, into } = write;
  const isDeleted = action === 'delete';
  if (actor !== 'user' || (isDeleted && (reason || into))) return;
  const [before, start] = [(isDeleted ? record : previous) as Activity | undefined, (record as Activity).meetingStart];
  const at = Date.parse(before?.meetingStart ?? '');
  if (!before || !at || (!isDeleted && Date.parse(start ?? '') === at)) return;
  const names = namesOfActivity(before);
  for (const meeting of await startingBetween(store, 'meeting', at, at)) {
    const isFromMail = meeting.emailId && meeting.source !== 'outlook' && !meeting.doneAt;
    if (isFromMail && namesOfMeeting(meeting).some((name) => names.includes(name)))
      await store.patch('meeting', meeting.id, { doneAt: new Date(now()).toISOString() }, { actor: 'system' });
  }
}

interface Marks {
  remindedAt?: string | undefined;
  snoozedUntil?: string | undefined;
  dismissedAt?: string | undefined;
}

/** Reminded once, and again when a snooze is over. */
function needsReminder({ remindedAt, snoozedUntil, dismissedAt }: Marks, minutesToStart: number, now: number): boolean {
  if (dismissedAt || minutesToStart > remindMinutes) return false;
  return snoozedUntil ? Date.parse(snoozedUntil) <= now : !remindedAt;
}

/** Nobody is reminded before this: an older mark was made for another time, from which the meeting was moved. */
function marksFor({ remindedAt, snoozedUntil, dismissedAt }: Marks, startsAt: string): Marks {
  const first = Date.parse(startsAt) - (remindMinutes + 1) * minute;
  const kept = (mark = ''): string | undefined => (Date.parse(mark) >= first ? mark : undefined);
  return { remindedAt: kept(remindedAt), snoozedUntil: kept(snoozedUntil), dismissedAt: kept(dismissedAt) };
}

interface Row extends Marks, Omit<Upcoming, 'minutesToStart' | 'needRemind'> {
  startsAt: string;
  isOff: boolean;
  /** By which copies of one meeting are known. */
  names: string[];
}
/** Something was decided of it already. */
const isSettled = ({ remindedAt, dismissedAt, isOff }: Row): boolean => Boolean(remindedAt || dismissedAt) || isOff;

async function startingSoon(app: App, withinMin: number): Promise<Row[]> {
  const { store, now } = app;
  const types = typesFrom(app.loadConfig().activityTypes);
  const [from, to, isOwn] = [now() - begunMs, now() + withinMin * minute, ownOnes(app)];
  const activities = (await startingBetween(store, 'activity', from, to)).filter(ownTasks(app)).map((one) => {
    const { id, subject = '', meetingWhen = '', meetingUrl, joinUrl = '', meetingStart = '', activityType: type = 'meeting' } = one;
    const kind = types.find(({ key }) => key === type)?.label || typeWords(type);
    const row = { id, subject, kind, when: meetingWhen, url: meetingUrl || joinUrl, startsAt: meetingStart };
    return { ...row, ...marksFor(one, meetingStart), isOff: isOver(one) || one.allDay === true, names: namesOfActivity(one) };
  });
  const meetings = (await startingBetween(store, 'meeting', from, to)).filter(isOwn).map((one) => {
    const { id, kind = '', when = '', url = '', startsAt = '', remindedAt, snoozedUntil, dismissedAt } = one;
    const row = { id, subject: nameOfMeeting(one), kind, when, url, startsAt, remindedAt, snoozedUntil, dismissedAt };
    return { ...row, isOff: Boolean(one.doneAt), names: namesOfMeeting(one) };
  });
  // One meeting may stand on the books, in a calendar and in a mail: what was decided of one copy holds for the others.
  const known = new Map(activities.flatMap((row) => row.names.map((name) => [name, row] as const)));
  function isFirst(row: Row): boolean {
    const first = row.names.map((name) => known.get(name)).find(Boolean);
    // Often the calendar alone knows where a meeting on the books is joined.
    if (first) first.url ||= row.url;
    for (const name of row.names) known.set(name, first ?? row);
    return !first;
  }
  const once = meetings.toSorted((a, b) => Number(isSettled(b)) - Number(isSettled(a))).filter(isFirst);
  return [...activities, ...once].filter(({ isOff }) => !isOff);
}

async function upcoming(app: App, withinMin: number): Promise<Upcoming[]> {
  const now = app.now();
  const rows = (await startingSoon(app, withinMin)).filter(({ dismissedAt }) => !dismissedAt);
  return rows
    .toSorted((a, b) => Date.parse(a.startsAt) - Date.parse(b.startsAt))
    .map(({ id, subject, kind, when, url, startsAt, ...marks }) => {
      const minutesToStart = Math.round((Date.parse(startsAt) - now) / minute);
      return { id, subject, kind, when, url, minutesToStart, needRemind: needsReminder(marks, minutesToStart, now) };
    });
}

/** Gives false for a meeting that is not there any more. */
async function acknowledge(app: App, { id, action }: MeetingAck): Promise<boolean> {
  const { store, now } = app;
  const at = new Date(now()).toISOString();
  const marks = {
    // A field that is empty counts as none, and one that is gone can't be patched away twice.
    reminded: { remindedAt: at, snoozedUntil: '' },
    snoozed: { snoozedUntil: new Date(now() + snoozeMs).toISOString() },
    dismissed: { dismissedAt: at },
  };
  const asSystem = { actor: 'system' };
  const activity = store.get('activity', id);
  if (activity) return Boolean(await (action === 'done' ? complete(app, activity) : store.patch('activity', id, marks[action], asSystem)));
  return Boolean(await store.patch('meeting', id, action === 'done' ? { doneAt: at } : marks[action], asSystem));
}

export const reminderRoutes: Answered[] = [
  answer(upcomingMeetings, { withinMin: z.coerce.number().min(0).max(1440).optional() }, async ({ withinMin = remindMinutes }, app) => ({
    ok: true,
    meetings: await upcoming(app, withinMin),
  })),
  answer(ackMeeting, { id: z.string(), action: z.enum(['reminded', 'snoozed', 'dismissed', 'done']) }, async (sent, app) =>
    (await acknowledge(app, sent)) ? { ok: true } : refuse(404, 'This meeting is not there any more.'),
  ),
];
