/** Reads a mail as the invitation to a meeting by video. */
import type { App } from '#core/server/app.ts';
import { shortenUrls } from '#mail/filing/shared/links.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import { _ebBoundaryAt } from '#mail/mailbox/shared/reading/boundary.ts';
import { replyPrefix } from '#mail/mailbox/shared/reading/languages.ts';
import { ownWords } from '#outreach/tracking/shared/intent.ts';
import { calledOffSubject, declinedSubject, formerTime } from '../../shared/called-off.ts';
import { joinUrlOf, mayHoldJoinLink } from '../../shared/join-link.ts';
import { momentOf, readWhen, type WrittenTime } from '../../shared/written-time.ts';
import { calendarText, type InvitedMeeting, invitedMeetings, type MailFile } from './from-ics.ts';
import { timeIn } from './time-in-mail.ts';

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
  /** Somebody only asks whether that time suits. */
  isAsked?: boolean;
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

/** A mail that was sent on, without the headers of the one below: they name the day on which that was written. */
function withoutHeaders(text: string): string {
  const [lines, said] = [text.split('\n'), [] as string[]];
  let mails = 0;
  for (let at = 0; at < lines.length; at++) {
    const below = _ebBoundaryAt(lines, at);
    // What that mail quotes in turn was said before.
    if (below && ++mails > 1) break;
    if (below) at = Math.max(at, below.contentStart - 1);
    else said.push(lines[at]!);
  }
  return said.join('\n');
}

/** What a mail says itself. The meeting that a reply quotes stands in the mail that invited to it. */
export const saidIn = ({ subject = '' }: InvitingMail, text: string): string =>
  replyPrefix.test(subject) ? ownWords(text) : withoutHeaders(text);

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
  const { when = '', written, isAsked = false } = found ?? {};
  if (invited) return { kind: kindOf(url), url, when, startsAt: invited.start, endsAt: invited.end, invited };
  if (!written) return null;
  const moment = (time: string): string => (time ? momentOf(time, written.timezone) : '');
  return { kind: kindOf(url), url, when, startsAt: moment(written.startsAt), endsAt: moment(written.endsAt), written, isAsked };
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
