/** Reads a mail as the invitation to a meeting by video. */
import type { App } from '#core/server/app.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import { joinUrlOf } from '../../shared/join-link.ts';
import { momentOf, readWhen, type WrittenTime } from '../../shared/written-time.ts';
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

/** What a mail says; some programs put their links into the HTML alone. */
export function wordsOf({ use }: Pick<App, 'use'>, { body, html }: { body: string; html: string }): string {
  return body.includes('https://') || !html ? body : `${body}\n${use(mailReading)._emlStripHtml(html)}`;
}

/** "When: …", or the word on a line of its own and the time on the next. */
const whenLine =
  /^[\s>*]*(?:when|date|time|(?:event )?date(?:\/| and | & )time|wann|termin|når|när|tid|hvornår|quand|cu[aá]ndo|quando|wanneer)\s*(?::\s*|\n\s*)(\S.{5,200})$/gim;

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
  if (calendar && !invited) return null;
  const url = (invited && joinUrlOf(invited.url, invited.location)) || joinUrlOf(text);
  if (!url) return null;
  const sentAt = new Date(Date.parse(mail.date ?? '') || now);
  const lines = [...text.matchAll(whenLine)].map(([, line = '']) => line.trim());
  const when = lines.find((line) => readWhen(line, sentAt)) ?? '';
  if (invited) return invited.allDay ? null : { kind: kindOf(url), url, when, startsAt: invited.start, endsAt: invited.end, invited };
  const written = readWhen(when, sentAt);
  if (!written) return null;
  const moment = (time: string): string => (time ? momentOf(time, written.timezone) : '');
  return { kind: kindOf(url), url, when, startsAt: moment(written.startsAt), endsAt: moment(written.endsAt), written };
}
