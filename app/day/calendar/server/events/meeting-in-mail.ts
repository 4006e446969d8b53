/** Reads a mail as the invitation to a meeting by video. */
import type { App } from '#core/server/app.ts';
import { shortenUrls } from '#mail/filing/shared/links.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import { ownWords } from '#outreach/tracking/shared/intent.ts';
import { calledOffSubject, declinedSubject, formerTime } from '../../shared/called-off.ts';
import { joinUrlOf, mayHoldJoinLink } from '../../shared/join-link.ts';
import { daysIn, momentOf, readWhen, type WrittenTime, zoneIn } from '../../shared/written-time.ts';
import { calendarText, type InvitedMeeting, invitedMeetings, type MailFile } from './from-ics.ts';

export interface InvitingMail {
  subject?: string | undefined;
  date?: string | undefined;
  attachments?: readonly MailFile[] | undefined;
}
export interface MeetingFound {
  kind: string;
  url: string;
  /** The mail's own words for its time. */
  when: string;
  /** ISO texts; the end may be empty. */
  startsAt: string;
  endsAt: string;
  /** The time as it was written; absent where a calendar file gives it. */
  written?: WrittenTime;
  invited?: InvitedMeeting;
}

const kinds: [host: RegExp, kind: string][] = [
  [/(?:^|\.)teams\./, 'Teams meeting'],
  [/^meet\.google\.com$/, 'Google Meet'],
  [/(?:^|\.)zoom\.us$/, 'Zoom meeting'],
  [/(?:^|\.)webex\.com$/, 'Webex meeting'],
];
const kindOf = (url: string): string => kinds.find(([host]) => host.test(URL.parse(url)?.hostname ?? ''))?.[1] ?? 'Video meeting';

/** What a mail says; behind most buttons the link stands in the HTML alone. */
export function wordsOf({ use }: Pick<App, 'use'>, { body, html }: { body: string; html: string }): string {
  if (body && (joinUrlOf(body) || !mayHoldJoinLink(html))) return body;
  return shortenUrls(use(mailReading).plainOf(html));
}

const isReply = /^\s*(?:re|aw|sv|vs|antw|res|odp)(?:\[\d+\])?\s*:/i;
/** What a mail says itself. The meeting that a reply quotes stands in the mail that invited to it. */
export const saidIn = ({ subject = '' }: InvitingMail, text: string): string => (isReply.test(subject) ? ownWords(text) : text);

const timeLabel =
  /^(?:when|date|time|(?:new |updated )?(?:event )?date(?:\/| and | & | )time|wann|termin|datum|uhrzeit|når|när|tid|hvornår|quand|cu[aá]ndo|quando|wanneer)\s*(?::\s*|$|\s(?=\p{L}+,? \p{L}+\.? \d|\p{L}*,? ?\d))/iu;
const until = /^(?:by|before|until|till|bis|vor|avant|antes|entro)\s/i;
/** Somebody says that a meeting stands. */
const meeting =
  /(?<!\p{L})(?:call|meeting|demo|webinar|session|appointment|chat|interview|consultation|event|termin|gespräch|besprechung|appel|réunion|rendez-vous|reunión|llamada|cita)(?!\p{L})/iu;
const stands = /\b(?:scheduled|confirmed|booked|bestätigt|gebucht)\b|\b(?:confirmée?|réservée?|confirmad[oa])(?!\p{L})/iu;
const mostLines = 400;
const mostOfLine = 200;

interface TimeFound {
  when: string;
  written: WrittenTime;
  /** It stands behind a word such as "When". */
  isNamed: boolean;
}

/** The times that a mail gives for its meeting, but none that it was moved away from. */
function* timesOf(text: string, sentAt: Date): Generator<TimeFound> {
  const lines = text
    .split('\n', 10 * mostLines)
    .map((line) => line.replace(/^[\s>*•]+|[\s*]+$/g, ''))
    .filter(Boolean)
    .slice(0, mostLines);
  const valueAt = (at: number): string => (lines[at] ?? '').replace(timeLabel, '').slice(0, mostOfLine);
  for (const [at, line] of lines.entries()) {
    const above = lines[at - 1] ?? '';
    if (formerTime.test(line) || (above.endsWith(':') && formerTime.test(above))) continue;
    const isNamed = timeLabel.test(line);
    const [day] = isNamed ? [] : daysIn(line, sentAt);
    const isHeading = day !== undefined && !until.test(line) && /^(?:\p{L}+\.?,? )?$/u.test(line.slice(0, day.at));
    const isMeant = isNamed || isHeading || (day && ((stands.test(line) && meeting.test(line)) || joinUrlOf(line, lines[at + 1] ?? '')));
    if (!isMeant) continue;
    // The day, the time and the zone may each have a line.
    const most = isNamed ? 3 : isHeading ? 2 : 1;
    const parts = Array.from({ length: most }, (_, more) => valueAt(at + more));
    const whole = parts
      .map((_, last) =>
        parts
          .slice(0, last + 1)
          .join(' ')
          .trim(),
      )
      .find((words) => readWhen(words, sentAt));
    const written = whole && readWhen(whole, sentAt);
    if (!written) continue;
    const below = lines.find((_, place) => place > at && !whole.includes(valueAt(place))) ?? '';
    const zone = !written.timezone && below.length < 60 && /\btime\b|\b(?:utc|gmt)\b/i.test(below) ? zoneIn(below) : '';
    yield { when: zone ? `${whole} ${below}` : whole, written: { ...written, ...(zone && { timezone: zone }) }, isNamed };
  }
}

const hour = 3_600_000;

/** The time of a mail's meeting. Who tells of a recording, or says thanks, names one that is over. */
function timeIn(text: string, sentAt: Date): TimeFound | undefined {
  const ahead = [...timesOf(text, sentAt)].filter(
    ({ written: { startsAt, timezone } }) => Date.parse(momentOf(startsAt, timezone)) > sentAt.getTime() - hour,
  );
  const [first] = ahead;
  const isOne = new Set(ahead.map(({ written }) => written.startsAt)).size === 1;
  return ahead.find(({ isNamed }) => isNamed) ?? (isOne ? first : undefined);
}

/** The same of an invitation to a place, which a calendar program sent: only that can be answered. */
export function meetingInPerson({ attachments = [] }: InvitingMail, now: number): MeetingFound | null {
  const calendar = attachments.map(calendarText).find((text) => /^METHOD:REQUEST/im.test(text));
  const [invited] = calendar ? invitedMeetings(calendar, now) : [];
  if (!invited?.organizer || invited.allDay) return null;
  const kind = invited.location ? `Meeting at ${invited.location.replace(/\s+/g, ' ').slice(0, 60)}` : 'Meeting';
  return { kind, url: '', when: '', startsAt: invited.start, endsAt: invited.end, invited };
}

export function _meetingFromMail(mail: InvitingMail, text: string, now: number): MeetingFound | null {
  const calendar = (mail.attachments ?? []).map(calendarText).find(Boolean) ?? '';
  const [invited] = calendar ? invitedMeetings(calendar, now) : [];
  // An answer or a cancellation quotes the link of the meeting, and invites to nothing.
  if (calendar ? !invited : calledOffSubject.test(mail.subject ?? '')) return null;
  const words = invited || !joinUrlOf(text) ? text : saidIn(mail, text);
  const url = (invited && joinUrlOf(invited.url, invited.location)) || joinUrlOf(words);
  if (!url || invited?.allDay) return null;
  const found = timeIn(words, new Date(Date.parse(mail.date ?? '') || now));
  const { when = '', written } = found ?? {};
  if (invited) return { kind: kindOf(url), url, when, startsAt: invited.start, endsAt: invited.end, invited };
  if (!written) return null;
  const moment = (time: string): string => (time ? momentOf(time, written.timezone) : '');
  return { kind: kindOf(url), url, when, startsAt: moment(written.startsAt), endsAt: moment(written.endsAt), written };
}

/** When the meeting was to begin that a mail calls off, or moves to another time; empty for any other mail. */
export function formerStart(mail: InvitingMail, text: string, now: number): string {
  const { subject = '' } = mail;
  const sentAt = new Date(Date.parse(mail.date ?? '') || now);
  const lines = text.split('\n').filter((line) => line.trim());
  const at = lines.findIndex((line) => formerTime.test(line));
  const moved = at < 0 ? null : readWhen(lines.slice(at, at + 2).join(' '), sentAt);
  const isOff = calledOffSubject.test(subject) && !declinedSubject.test(subject);
  const written = moved ?? (isOff ? timeIn(saidIn(mail, text), sentAt)?.written : undefined);
  return written ? momentOf(written.startsAt, written.timezone) : '';
}
