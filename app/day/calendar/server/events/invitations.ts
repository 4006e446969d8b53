/** Takes in the calendar files that others send: a meeting is put on the calendar, and follows when its organizer moves it or calls it off. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { indexedValue } from '#core/server/store/field-sql.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _domainBrand } from '#core/shared/domain.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { type Activity, isOver } from '#book/notes/shared/activity.ts';
import { type Email, timeOf } from '#mail/mailbox/shared/message.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import type { AskedChange, ProposedTime } from '../../shared/events.ts';
import type { Attendee, Meeting } from '../../shared/meeting.ts';
import { parseCalendar } from '../ics/calendar.ts';
import { type DateTime, dayOf } from '../ics/date-time.ts';
import { toEpoch } from '../ics/zones.ts';
import { holdSequences } from '../hold-sequences.ts';
import {
  _icsLogMeeting,
  calendarText,
  type InvitedMeeting,
  invitedMeetings,
  inviteKey,
  isAnswer,
  type Logged,
  type MailFile,
} from './from-ics.ts';

/** An invitation is to one meeting, with the dates of its series that were moved. What is beyond that is looked up for nobody: a stranger's file may name ten thousand. */
const mostEvents = 100;
function eventsOf(text: string): ReturnType<typeof parseCalendar> {
  const { events, ...calendar } = parseCalendar(text);
  return { ...calendar, events: events.slice(0, mostEvents) };
}

/** What a calendar file changes of what was announced before. */
interface Change {
  uid: string;
  sequence: number;
  /** The date of its series that it is about, in epoch milliseconds; absent for all that there is. */
  at: number | undefined;
  /** When the meeting is now; none for one that was called off, several for a series. */
  dates: InvitedMeeting[];
}

function changesIn(text: string, now: number): Change[] {
  if (isAnswer(text)) return [];
  const isOff = /^METHOD:CANCEL/im.test(text);
  const [{ events, zones }, meetings] = [eventsOf(text), invitedMeetings(text, now)];
  const momentOf = (time: DateTime | undefined): number => (time?.date ? dayOf(time) : toEpoch(time, zones));
  return events.flatMap(({ uid, sequence, rrule, recurrenceId, dtstart, status }) => {
    const start = momentOf(dtstart);
    const dates = meetings.filter((meeting) => meeting.uid === uid && (rrule || Date.parse(meeting.start) === start));
    if (!uid || !(isOff || status === 'CANCELLED' || dates.length)) return [];
    return { uid, sequence, at: recurrenceId && momentOf({ ...recurrenceId, tzid: recurrenceId.tzid || (dtstart?.tzid ?? '') }), dates };
  });
}

/** Whether one version of an invitation came after another; what was put on the calendar long ago has no more than its number. */
const isAfter = (version: number, known: number): boolean => (Number.isInteger(known) ? Math.floor(version) > known : version > known);

const halfWeek = 84 * 3_600_000;

/** Where a meeting went that began at this moment. Of a series that moved as a whole it is the date close by. */
function dateAfter(dates: readonly InvitedMeeting[], moment: number): InvitedMeeting | undefined {
  if (dates.length < 2) return dates[0];
  const away = ({ start }: InvitedMeeting): number => Math.abs(Date.parse(start) - moment);
  return dates.filter((date) => away(date) < halfWeek).toSorted((a, b) => away(a) - away(b))[0];
}

/** The dates of an invitation that are on the calendar. */
export function activitiesOf({ store }: App, uid: string): Activity[] {
  store.ensureTable('activity');
  const key = indexedValue('icsUid');
  // The key of a date is `ics:`, its invitation's UID, a colon and its start.
  const found = store.rawAll<{ id: string }>(`SELECT id FROM activity WHERE ${key} > ? AND ${key} < ?`, [`ics:${uid}:`, `ics:${uid};`]);
  return found.flatMap(({ id }) => store.get('activity', id) ?? []);
}

/** One meeting of the calendar, or one reminder of an invitation, that a calendar file changes. */
interface Due {
  activity?: Activity;
  reminder?: Meeting;
  sequence: number;
  /** When it is now; absent once it is called off. */
  to: InvitedMeeting | undefined;
}

/** What a calendar file changes of what is still ahead. Each is read once the one before is written. */
async function* changesDue(app: App, text: string): AsyncGenerator<Due> {
  const { store, now } = app;
  for (const { uid, sequence, at: date, dates } of changesIn(text, now())) {
    const isChanged = ({ start = '', seriesDate }: { start?: string | undefined; seriesDate?: string | undefined }, known = 0): boolean => {
      const moment = Date.parse(start);
      const isMeant = moment > now() && (date === undefined || date === Date.parse(seriesDate || start));
      const isNews = dates.length ? isAfter(sequence, known) : !isAfter(known, sequence);
      return isMeant && isNews && dates.every((one) => Date.parse(one.start) !== moment);
    };
    const standing = activitiesOf(app, uid);
    const taken = new Set(standing.map(({ icsUid }) => icsUid));
    for (const activity of standing) {
      const { meetingStart: start = '', seriesDate, icsSequence, cancelledAt } = activity;
      // Whoever takes up a meeting that was called off has their reasons.
      if (isOver(activity) || cancelledAt || !isChanged({ start, seriesDate }, icsSequence)) continue;
      const to = dateAfter(
        dates.filter((one) => !taken.has(inviteKey(one))),
        Date.parse(start),
      );
      if (to) taken.add(inviteKey(to));
      yield { activity, sequence, to };
    }
    for (const reminder of await store.find('meeting', { uid })) {
      const { emailId, doneAt, startsAt: start = '', seriesDate, sequence: known } = reminder;
      if (emailId && !doneAt && isChanged({ start, seriesDate }, known))
        yield { reminder, sequence, to: dateAfter(dates, Date.parse(start)) };
    }
  }
}

/** Brings what is still ahead in line with a calendar file that came; gives how many meetings of the calendar that changed. */
export async function followInvitation(app: App, text: string, source: string): Promise<number> {
  const { store, now } = app;
  const asSystem = { actor: 'system', reason: 'a calendar file came' };
  const at = new Date(now()).toISOString();
  let count = 0;
  for await (const { activity, reminder, sequence, to } of changesDue(app, text)) {
    if (reminder) await store.patch('meeting', reminder.id, { doneAt: at }, asSystem);
    if (!activity) continue;
    const { id, subject = '', companyId = '' } = activity;
    if (to) await _icsLogMeeting(app, to, companyId, source, activity);
    else await store.patch('activity', id, { status: 'cancelled', cancelledAt: at, icsSequence: sequence }, asSystem);
    app.log(`[import] meeting ${to ? 'moved' : 'called off'} by a calendar file: ${subject}`);
    count++;
  }
  return count;
}

interface Told {
  emailId: string;
  sequence: number;
}
/** The mail that last told of each meeting, by its UID. Only those by video are kept in the database. */
export const lastTold: Service<Map<string, Told>> = service('the last mail on each meeting');

type Sender = Pick<Email, 'from' | 'addr' | 'isForged'>;
const addressOf = ({ addr, from }: Sender): string => firstAddress(addr || from || '');

/** Where a person works; with a free mailbox, the person alone. */
function houseOf(address: string): string {
  const domain = _domainFromEmail(address);
  return isFreeMail(domain) ? address : _domainBrand(domain).dom;
}

/** Whether a mail may change the meetings of its calendar file: it comes from the organizer, from a colleague of theirs, or from where the invitation came. The meeting's UID is no proof, for every guest knows it. */
async function isFromOrganizer(app: App, text: string, mail: Sender): Promise<boolean> {
  const { store, use } = app;
  const sender = houseOf(addressOf(mail));
  for (const uid of new Set(eventsOf(text).events.map((event) => event.uid))) {
    if (!uid) continue;
    const before = store.get('email', use(lastTold).get(uid)?.emailId ?? '');
    const organizers = activitiesOf(app, uid).map(({ icsOrganizer = '' }) => icsOrganizer.toLowerCase());
    const invited = [...(await store.find('meeting', { uid })), ...(before ? [before] : [])].map(addressOf);
    const known = [...organizers, ...invited].filter(Boolean);
    if (known.length && (mail.isForged || !known.some((address) => houseOf(address) === sender))) return false;
  }
  return true;
}

/** What a calendar file would change of a meeting, if it came from its organizer. */
export async function changeAsked(app: App, text: string): Promise<AskedChange | undefined> {
  const { value } = (await changesDue(app, text).next()) as { value?: Due };
  return value && { ...(value.to && { startsAt: value.to.start, endsAt: value.to.end }) };
}

/** Of the mails by which an organizer invites to a meeting and moves it, the last alone waits for an answer. */
async function settleOvertaken({ store, use }: App, text: string, mailId: string): Promise<void> {
  const last = use(lastTold);
  for (const { uid, sequence, recurrenceId } of isAnswer(text) ? [] : eventsOf(text).events) {
    // A date that is moved by itself leaves its series to be answered.
    if (!uid || recurrenceId) continue;
    const before = last.get(uid);
    if (!before || !isAfter(before.sequence, sequence)) last.set(uid, { emailId: mailId, sequence });
    for (const { emailId, sequence: known = 0 } of [...(before ? [before] : []), ...(await store.find('meeting', { uid }))]) {
      if (!emailId || emailId === mailId) continue;
      const overtaken = isAfter(known, sequence) ? mailId : emailId;
      if (store.get('email', overtaken)?.noreply === undefined)
        await store.patch('email', overtaken, { noreply: true }, { actor: 'system' });
    }
  }
}

/** Whether the calendar file that came with a mail is of other meetings than this one. */
export function isOfOthers(files: readonly MailFile[], { id, icsUid = '', gcalEventId = '', meetingStart = '' }: Activity): boolean {
  const text = files.map(calendarText).find(Boolean);
  if (!text) return false;
  const { events, zones } = eventsOf(text);
  return !events.some(({ uid, dtstart, recurrenceId }) => {
    const isOwn = [icsUid, `${id}@zovira`, `${gcalEventId}@google.com`].includes(uid) || icsUid.startsWith(`ics:${uid}:`);
    return toEpoch(dtstart, zones) === Date.parse(meetingStart) || (isOwn && !recurrenceId);
  });
}

/** What the calendar file that came with a mail says of a meeting, in whatever language the mail itself is. */
export function answerIn(files: readonly MailFile[], { meetingStart = '' }: Activity): 'coming' | 'declined' | 'off or elsewhen' | '' {
  const text = files.map(calendarText).find(Boolean) ?? '';
  if (/^METHOD:COUNTER/im.test(text)) {
    const { events, zones } = eventsOf(text);
    // The meeting was moved to the time that they proposed.
    return events.some(({ dtstart }) => toEpoch(dtstart, zones) === Date.parse(meetingStart)) ? 'coming' : 'off or elsewhen';
  }
  if (/^METHOD:CANCEL/im.test(text)) return 'off or elsewhen';
  if (!/^METHOD:REPLY/im.test(text)) return '';
  const [, said = ''] = /^ATTENDEE;.*PARTSTAT=(ACCEPTED|DECLINED)/im.exec(text.replace(/\r?\n[ \t]/g, '')) ?? [];
  return said && (said.toUpperCase() === 'ACCEPTED' ? 'coming' : 'declined');
}

/** The other time that a guest proposes for a meeting that the user invited them to. */
export function proposedTime({ store, now }: App, text: string): ProposedTime | undefined {
  const { events, zones } = /^METHOD:COUNTER/im.test(text) ? eventsOf(text) : { events: [], zones: new Map() };
  for (const { uid, dtstart } of events) {
    const activity = uid.endsWith('@zovira') ? store.get('activity', uid.slice(0, -'@zovira'.length)) : null;
    const { meetingStart = '', meetingEnd = '' } = activity ?? {};
    const [start, known] = [toEpoch(dtstart, zones), Date.parse(meetingStart)];
    if (!activity || isOver(activity) || !(start > now()) || start === known) continue;
    const length = Date.parse(meetingEnd) - known || 30 * 60_000;
    return { activityId: activity.id, startsAt: new Date(start).toISOString(), endsAt: new Date(start + length).toISOString() };
  }
  return undefined;
}

interface Guest extends Partial<Attendee> {
  /** When they said so. */
  answeredAt?: string;
}

/** A guest who answers by mail has answered on the meeting too; a mail speaks for its sender alone. */
async function noteGuestAnswer(app: App, text: string, sender: string, at: string): Promise<void> {
  if (!/^METHOD:REPLY/im.test(text)) return;
  const { store, now } = app;
  for (const { uid, sequence, recurrenceId, attendees } of eventsOf(text).events) {
    const activity = uid.endsWith('@zovira') ? store.get('activity', uid.slice(0, -'@zovira'.length)) : null;
    const response = attendees.find(({ email }) => email === sender)?.response ?? '';
    const isOfNow = !recurrenceId && sequence >= (activity?.inviteSequence ?? 0) && /^(?:accepted|declined|tentative)$/.test(response);
    if (!activity || !isOfNow || !Array.isArray(activity.attendees)) continue;
    const guests = activity.attendees as (Guest | string)[];
    const isTheirs = (guest: Guest | string): guest is Guest =>
      typeof guest !== 'string' && guest.email?.toLowerCase() === sender && (guest.answeredAt ?? '') < at;
    if (!guests.some(isTheirs)) continue;
    await store.patch('activity', activity.id, {
      attendees: guests.map((guest) => (isTheirs(guest) ? { ...guest, response, answeredAt: at } : guest)),
    });
    if (response === 'accepted' && Date.parse(activity.meetingStart ?? '') > now()) await holdSequences(app, sender);
  }
}

/** Follows what a mail says of meetings that others hold; gives how many meetings of the calendar that changed. */
export async function followMail(app: App, { id, subject }: Email, calendar: string): Promise<number> {
  const changed = await followInvitation(app, calendar, subject || 'invite');
  await settleOvertaken(app, calendar, id);
  return changed;
}

interface Heeded {
  /** The calendar file of the mail. */
  calendar: string;
  /** Somebody else than the organizer wrote, so the user has to say whether it holds. */
  isDoubtful: boolean;
}

export const calendarOf = ({ attachments = [] }: Email): string => attachments.map(calendarText).find(Boolean) ?? '';

/** Takes in what the calendar file of a mail says of meetings: that they are moved, called off or answered. */
export async function heedCalendar(app: App, mail: Email): Promise<Heeded> {
  const calendar = calendarOf(mail);
  if (!calendar) return { calendar, isDoubtful: false };
  const isDoubtful = !isAnswer(calendar) && !(await isFromOrganizer(app, calendar, mail));
  if (!isDoubtful) await followMail(app, mail, calendar);
  await noteGuestAnswer(app, calendar, addressOf(mail), timeOf(mail));
  return { calendar, isDoubtful };
}

const mostFiles = 3;
const mostOfFile = 3;

/** Logs the meetings of the invitations among a mail's files. Never fails the import that it is part of. */
export async function _importInviteMeetings(
  app: App,
  mail: Sender & { companyId?: string; subject?: string },
  files: readonly MailFile[],
  person?: { companyId?: string; partnerId?: string } | null,
): Promise<Logged[]> {
  const logged: Logged[] = [];
  try {
    const companyId = mail.companyId || person?.companyId || person?.partnerId || '';
    const calendars = files.filter((file) => (file.data || file.b64) && calendarText(file)).slice(0, mostFiles);
    for (const file of calendars) {
      const [text, source] = [calendarText(file), mail.subject || file.name || 'invite'];
      if (!(await isFromOrganizer(app, text, mail))) continue;
      await followInvitation(app, text, source);
      for (const meeting of invitedMeetings(text, app.now()).slice(0, mostOfFile)) {
        const one = await _icsLogMeeting(app, meeting, companyId, source);
        logged.push(one);
        const what = `${one.updated ? 'updated' : 'logged'} from the invite: ${one.subject} (${one.start.slice(0, 16)})`;
        app.log(`[import] meeting ${what}${companyId && ` on ${companyId}`}`);
        await pause();
      }
    }
  } catch (error) {
    app.log(`[import] invite: ${reasonOf(error)}`);
  }
  return logged;
}
