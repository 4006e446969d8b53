/** Events and meetings in the calendar files that come with mails. */
import type { App } from '#core/server/app.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { localClock } from '../../shared/activity-days.ts';
import type { EventCandidate } from '../../shared/events.ts';
import { everyoneAt } from '../../shared/meeting.ts';
import { dayMs } from '../ics/date-time.ts';
import { textOfBytes } from '../ics/lines.ts';
import { meetingsFromIcs, type Occurrence } from '../ics/occurrences.ts';

/** A file of a mail, however it names its parts. */
export interface MailFile {
  name?: string;
  filename?: string;
  mime?: string;
  contentType?: string;
  /** Its content in base64, or as text. */
  b64?: string;
  data?: string;
  text?: string;
}

/** The calendar in a file; empty for any other file. */
export function calendarText({ name, filename, mime, contentType, b64, data, text }: MailFile): string {
  if (!/^(?:text\/calendar|application\/ics)/i.test(mime ?? contentType ?? '') && !/\.ics$/i.test(name ?? filename ?? '')) return '';
  const content = text ?? textOfBytes(Buffer.from(b64 ?? data ?? '', 'base64'));
  return content.includes('BEGIN:VEVENT') ? content : '';
}

/** The dates that a calendar announces, from a year ago to two years ahead, those ahead first; one that calls them off, or can't be read, has none. */
function _calIcsParse(text: string, now: number): Occurrence[] {
  if (isAnswer(text) || /^METHOD:CANCEL/im.test(text)) return [];
  try {
    const dates = meetingsFromIcs(text, now - 400 * dayMs, now + 800 * dayMs).filter(({ status }) => status !== 'CANCELLED');
    return [...dates.filter(({ end }) => end > now), ...dates.filter(({ end }) => end <= now).toReversed()];
  } catch {
    return [];
  }
}

const mostEvents = 6;
const oneLine = (text: string, most: number): string => text.replace(/\s+/g, ' ').trim().slice(0, most);

/** What the calendar files of a mail announce. */
export function _eventFromIcsAttachments(mail: { subject?: string; attachments?: readonly MailFile[] }, now: number): EventCandidate[] {
  const found = (mail.attachments ?? []).flatMap((file) => _calIcsParse(calendarText(file), now));
  return found.slice(0, mostEvents).map(({ start, end, allDay, summary, location, url, joinUrl, description }) => {
    const [from, to] = [new Date(start), new Date(end)];
    const date = localDay(from);
    // Of a stay in a hotel the last day's hour alone would say that it ends the next morning.
    const isWithinDay = end > start && end - start < dayMs;
    const [timeStart, timeEnd] = allDay ? ['', ''] : [localClock(from), isWithinDay ? localClock(to) : ''];
    return {
      name: (summary || mail.subject || 'Appointment').slice(0, 140),
      date,
      timeStart,
      timeEnd,
      startsAt: timeStart ? `${date}T${timeStart}` : date,
      endsAt: timeEnd && `${date}T${timeEnd}`,
      venue: oneLine(location, 160),
      url: (url || joinUrl).slice(0, 400),
      notes: oneLine(description, 400),
      description: '',
      source: 'ics',
    };
  });
}

/** One date of an invitation. */
export interface InvitedMeeting {
  uid: string;
  /** ISO texts; an all-day meeting has UTC midnight of its date. */
  start: string;
  end: string;
  allDay: boolean;
  /** The date of its series that it was moved from; by that its organizer names it. */
  seriesDate: string;
  subject: string;
  location: string;
  url: string;
  description: string;
  organizer: string;
  sequence: number;
  attendees: { email: string; name: string }[];
}

/** What a guest writes back, such as another time that they propose: until the organizer agrees, the meeting stands as it was. */
export const isAnswer = (text: string): boolean => /^METHOD:(?:REPLY|COUNTER|DECLINECOUNTER|REFRESH)/im.test(text);

/** The meetings that a calendar invites to. An answer or a cancellation invites to nothing. */
export function invitedMeetings(text: string, now: number): InvitedMeeting[] {
  return _calIcsParse(text, now).map(({ start, end, seriesStart, allDay, summary, organizer, url, joinUrl, ...facts }) => {
    // A day is a date and no moment: it is the same wherever the user is.
    const iso = (time: number): string => (allDay ? `${localDay(new Date(time))}T00:00:00.000Z` : new Date(time).toISOString());
    const { uid, location, description, sequence, attendees } = facts;
    const everyone = everyoneAt({ organizer: organizer ?? null, attendees }).map(({ email, name }) => ({ email, name }));
    const who = { organizer: organizer?.email ?? '', attendees: everyone };
    return {
      uid,
      start: iso(start),
      end: iso(end),
      allDay,
      seriesDate: seriesStart === undefined ? '' : iso(seriesStart),
      subject: summary,
      location,
      url: url || joinUrl,
      description,
      sequence,
      ...who,
    };
  });
}

/** Half a year of a weekly meeting: its hours are taken, and it is reminded of each time. */
const mostOfSeries = 25;

/** The dates of an invitation's series after this one. */
export function laterDates(calendar: string, { uid, start }: InvitedMeeting, now: number): InvitedMeeting[] {
  return uid
    ? invitedMeetings(calendar, now)
        .filter((date) => date.uid === uid && date.start > start)
        .slice(0, mostOfSeries)
    : [];
}

export const inviteKey = ({ uid, start }: InvitedMeeting): string => (uid ? `ics:${uid}:${start}` : '');

export interface Logged {
  id: string;
  /** It was on the calendar already. */
  updated: boolean;
  upcoming: boolean;
  subject: string;
  start: string;
}

function notesOf({ location, url, attendees, description }: InvitedMeeting, source: string): string {
  const guests = attendees.map(({ name, email }) => name || email).join(', ');
  const lines = [
    location && `Where: ${location}`,
    url && `Link: ${url}`,
    guests && `With: ${guests}`,
    description,
    `From the invite ${source}.`,
  ];
  return lines.filter(Boolean).join('\n').slice(0, 1200);
}

/** Puts one invited meeting on the calendar. Known by its invitation, it keeps what the user decided and wrote; `moved` is the meeting as it stood before its organizer moved it. */
export async function _icsLogMeeting(
  app: App,
  meeting: InvitedMeeting,
  companyId: string,
  source: string,
  moved?: Activity,
): Promise<Logged> {
  const { store } = app;
  const { start, end, allDay, seriesDate, subject, organizer, sequence, attendees, url } = meeting;
  const icsUid = inviteKey(meeting);
  const known = (icsUid ? (await store.find('activity', { icsUid }))[0] : undefined) ?? moved;
  const upcoming = Date.parse(start) > app.now();
  const lastDay = allDay ? new Date(Date.parse(end) - dayMs).toISOString().slice(0, 10) : '';
  const facts: Partial<Activity> = {
    activityType: 'meeting',
    date: start,
    dueDate: allDay ? start.slice(0, 10) : localDay(new Date(start)),
    ...((lastDay > start.slice(0, 10) || known?.endDate) && { endDate: lastDay }),
    meetingStart: start,
    meetingEnd: end,
    meetingTime: allDay ? '' : localClock(new Date(start)),
    allDay,
    attendees,
    icsUid,
    icsOrganizer: organizer || (known?.icsOrganizer ?? ''),
    icsSequence: sequence,
    ...((seriesDate || known?.seriesDate) && { seriesDate }),
    source: 'ics-file',
  };
  const own: Partial<Activity> = {
    subject: subject || 'Meeting',
    companyId,
    notes: notesOf(meeting, source),
    status: upcoming ? 'open' : 'done',
    ...(url && { meetingUrl: url }),
    ...(!upcoming && { completedAt: end || start }),
  };
  const answer = { updated: Boolean(known), upcoming, subject: subject || 'Meeting', start };
  if (known) {
    const { status, completedAt, ...words } = own;
    const unset = known.status ? words : { ...words, status, completedAt };
    const missing = Object.fromEntries(Object.entries(unset).filter(([field]) => !known[field as keyof Activity]));
    // At another time it wants another answer.
    const anew = known === moved && { rsvp: {}, meetingWhen: '' };
    await store.patch('activity', known.id, { ...missing, ...facts, ...anew });
    return { ...answer, id: known.id };
  }
  const id = `act_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
  await store.put('activity', { id, cardId: `Card-${id}`, ...own, ...facts });
  return { ...answer, id };
}
