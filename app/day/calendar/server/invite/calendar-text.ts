import { contentLines, escapeText } from '#book/records/server/door.ts';

export interface Person {
  name?: string | undefined;
  email: string;
}
export interface MeetingText {
  uid: string;
  /** Epoch milliseconds. */
  start: number;
  end: number;
  subject: string;
  description?: string | undefined;
  location?: string | undefined;
  organizerName: string;
  organizerEmail: string;
  attendees?: readonly Person[];
  /** In place of a list of one. */
  attendeeName?: string;
  attendeeEmail?: string;
  allDay?: boolean | undefined;
  /** `PUBLISH` for an event that nobody is asked to, `CANCEL` to take it off their calendars. */
  method?: 'REQUEST' | 'PUBLISH' | 'CANCEL';
  /** Rises with each invitation to the same meeting, so that the latest one holds. */
  sequence?: number;
  /** What the text comes from. */
  product?: string;
}

/** A time in UTC as calendars write it. */
export const utc = (time: number): string => new Date(time).toISOString().replace(/[-:]|\.\d+/g, '');

/** A name within a line: these marks would end it there. A comma would part it in two, but for quotation marks around it. */
function nameIn(name: string): string {
  const plain = name.replace(/[":;]/g, '').replace(/\s+/g, ' ').trim();
  return plain.includes(',') ? `"${plain}"` : plain;
}

/** An invitation, as calendar programs take it. */
export function _bookingIcs(meeting: MeetingText, now: number = Date.now()): string {
  const {
    uid,
    start,
    end,
    subject,
    description,
    location,
    organizerName,
    organizerEmail,
    product = 'booking',
    method = 'REQUEST',
    allDay,
  } = meeting;
  const at = (name: string, time: number): string => (allDay ? `${name};VALUE=DATE:${utc(time).slice(0, 8)}` : `${name}:${utc(time)}`);
  const { attendeeName, attendeeEmail = '', attendees = [] } = meeting;
  const invited = attendees.length ? attendees : [{ name: attendeeName, email: attendeeEmail }];
  const lines = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    `PRODID:-//zovira//${product}//EN`,
    `METHOD:${method}`,
    'CALSCALE:GREGORIAN',
    'BEGIN:VEVENT',
    `UID:${uid}`,
    `DTSTAMP:${utc(now)}`,
    at('DTSTART', start),
    at('DTEND', end),
    `SUMMARY:${escapeText(subject)}`,
    ...(description ? [`DESCRIPTION:${escapeText(description)}`] : []),
    ...(location ? [`LOCATION:${escapeText(location)}`] : []),
    // Without a mailbox nobody may be known yet; calendar programs refuse an empty address.
    ...(organizerEmail ? [`ORGANIZER;CN=${nameIn(organizerName)}:mailto:${organizerEmail}`] : []),
    ...invited
      .filter(({ email }) => email)
      .map(
        ({ name, email }) => `ATTENDEE;CN=${nameIn(name || email)};ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:${email}`,
      ),
    `STATUS:${method === 'CANCEL' ? 'CANCELLED' : 'CONFIRMED'}`,
    `SEQUENCE:${meeting.sequence ?? 0}`,
    'END:VEVENT',
    'END:VCALENDAR',
  ];
  return lines.map((line) => `${line}\r\n`).join('');
}

export interface ReplyText {
  partstat: string;
  uid: string;
  organizer: string;
  /** The user's address on the invitation. */
  attendee: string;
  name?: string | undefined;
  start?: string | undefined;
  end?: string | undefined;
  /** The one date of a series that is answered, as its organizer knows it; all are when absent. */
  seriesDate?: string | undefined;
  allDay?: boolean | undefined;
  sequence?: number | undefined;
  subject?: string | undefined;
}

/** The answer to an invitation; empty when it would tell nobody. */
export function replyText(reply: ReplyText, now: number = Date.now()): string {
  const { partstat, uid, organizer, attendee, name, allDay, sequence = 0, subject } = reply;
  if (!partstat || !uid || !organizer || !attendee) return '';
  const [start, end, date] = [reply.start, reply.end, reply.seriesDate].map((time = '') => Date.parse(time)) as [number, number, number];
  const at = (name: string, time: number): string => (allDay ? `${name};VALUE=DATE:${utc(time).slice(0, 8)}` : `${name}:${utc(time)}`);
  return contentLines([
    'BEGIN:VCALENDAR',
    'PRODID:-//zovira//invite answer//EN',
    'VERSION:2.0',
    'METHOD:REPLY',
    'BEGIN:VEVENT',
    `UID:${uid.slice(0, 500)}`,
    `DTSTAMP:${utc(now)}`,
    ...(date ? [at('RECURRENCE-ID', date)] : []),
    ...(start ? [at('DTSTART', start)] : []),
    ...(end && !allDay ? [at('DTEND', end)] : []),
    `SEQUENCE:${Math.max(0, Math.round(sequence) || 0)}`,
    `ORGANIZER:mailto:${organizer.toLowerCase()}`,
    `ATTENDEE;PARTSTAT=${partstat}${name ? `;CN=${nameIn(name)}` : ''}:mailto:${attendee.toLowerCase()}`,
    ...(subject ? [`SUMMARY:${escapeText(subject)}`] : []),
    'END:VEVENT',
    'END:VCALENDAR',
  ]);
}
