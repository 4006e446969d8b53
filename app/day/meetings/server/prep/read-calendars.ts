/** Reads the calendars that need no sign-in: published feeds, and the one in Outlook for Mac. */
import type { App } from '#core/server/app.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { systemPrograms, type SystemPrograms } from '#core/server/platform/system-programs.ts';
import { reasonOf } from '#core/server/trouble.ts';
import {
  agendaOf,
  BLOCK_RE,
  googleCal,
  isDeclined,
  isPrivate,
  keyOf,
  meetingsOf,
  parseFeed,
  textOfBytes,
  type Occurrence,
} from '#day/calendar/server/door.ts';
import { calledOffName } from '#day/calendar/shared/called-off.ts';
import type { CalendarRead, Meeting } from '#day/calendar/shared/meeting.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';

const hour = 3_600_000;
const feedPatienceMs = 15_000;
const outlookPatienceMs = 120_000;
const mostBytes = 50_000_000;
const mostGuests = 60;
const notRunning = 'OUTLOOK NOT RUNNING';

export interface ReadOptions {
  /** The window reaches from three hours before `now` for so many days; 14 when absent. */
  days?: number;
  now?: number;
  /** The addresses of published calendars. */
  feeds?: readonly string[];
  /** What the user calls them, by address. */
  names?: ReadonlyMap<string, string>;
  /** Whether the new Outlook is in use; found out when absent. */
  newOutlook?: boolean;
  timeoutMs?: number;
  /** The user's addresses. */
  own?: readonly string[];
}

export type FeedRows = { ok: true; others: number; rows: Meeting[] } | { ok: false; error: string; others: 0; rows: [] };

const isMeeting = ({ allDay, status, summary }: Occurrence): boolean =>
  !allDay && status.toUpperCase() !== 'CANCELLED' && !calledOffName.test(summary) && !BLOCK_RE.test(summary);

function rowOf(occurrence: Occurrence, via: 'feed' | 'outlook', calendar: string): Meeting {
  const { uid, summary, start, end, location, description, joinUrl, organizer, attendees, recurring, access, free } = occurrence;
  const startsAt = new Date(start).toISOString();
  const guests = attendees.filter(({ email }) => email);
  return {
    id: keyOf(uid, startsAt),
    source: 'outlook',
    via,
    calendar,
    uid,
    kind: 'Meeting',
    subject: summary.slice(0, 200) || 'Meeting',
    startsAt,
    endsAt: new Date(end || start).toISOString(),
    url: joinUrl,
    location: location.slice(0, 200),
    organizer: organizer?.email ? { email: organizer.email, name: organizer.name } : null,
    attendees: guests
      .slice(0, mostGuests)
      .map(({ email, name, response }) => ({ email, name, ...(response === 'declined' && { response }) })),
    attendeeCount: guests.length,
    agenda: agendaOf(description),
    recurring,
    isPrivate: isPrivate(access),
    isFree: free,
  };
}

const sameMeeting = ({ subject = '', startsAt = '' }: Meeting): string => `${subject.trim().toLowerCase()}|${startsAt}`;
const inOrder = (rows: Iterable<Meeting>): Meeting[] => [...rows].toSorted((a, b) => (a.startsAt ?? '').localeCompare(b.startsAt ?? ''));

/** The meetings of a calendar's text within a window, each date of a series by itself; none that the user declined. */
export async function rowsFromFeed(
  text: string,
  fromMs: number,
  toMs: number,
  label: string = 'feed',
  via: 'feed' | 'outlook' = 'feed',
  own: readonly string[] = [],
): Promise<FeedRows> {
  if (!/BEGIN:V(?:CALENDAR|EVENT)/.test(text)) return { ok: false, error: 'not a calendar feed', others: 0, rows: [] };
  const rows = new Map<string, Meeting>();
  await eachInSteps(meetingsOf(await parseFeed(text), fromMs, toMs), (dates) => {
    for (const occurrence of dates) {
      if (!isMeeting(occurrence) || isDeclined(occurrence, own)) continue;
      const row = rowOf(occurrence, via, label);
      if (!rows.has(sameMeeting(row))) rows.set(sameMeeting(row), row);
    }
  });
  return { ok: true, others: 0, rows: inOrder(rows.values()) };
}

/** Has Outlook print its events as calendar text: those that begin in the window, and every series. */
function script(days: number): string {
  return `
if application "Microsoft Outlook" is not running then return "${notRunning}"
set fromDate to (current date) - 3 * hours
set toDate to (current date) + ${Math.ceil(days)} * days
set printed to ""
tell application "Microsoft Outlook"
  set found to (every calendar event whose start time is greater than or equal to fromDate and start time is less than or equal to toDate)
  set found to found & (every calendar event whose is recurring is true and start time is less than fromDate)
  repeat with one in found
    try
      set printed to printed & (icalendar data of one) & linefeed
    end try
  end repeat
end tell
return printed`;
}

/** Runs a script that is given on standard input, and gives what it printed. */
export async function runOsa(programs: SystemPrograms, source: string, timeoutMs: number = outlookPatienceMs): Promise<string> {
  const ran = await programs.run('/usr/bin/osascript', [], { input: source, patienceMs: timeoutMs });
  if (ran.ok) return ran.stdout;
  if (ran.why === 'timeout') throw new Error('Outlook calendar read timed out');
  if (ran.stdout?.trim()) return ran.stdout;
  throw new Error(ran.error.trim().slice(0, 300));
}

export type OutlookRead = { ok: boolean; rows: Meeting[]; others: number; notRunning?: true; unsupported?: true };

/** What Outlook printed: a calendar for each event. */
async function rowsFromText(printed: string, fromMs: number, toMs: number, own?: readonly string[]): Promise<OutlookRead> {
  if (printed.trim() === notRunning) return { ok: false, rows: [], others: 0, notRunning: true };
  const rows = new Map<string, Meeting>();
  let others = 0;
  for (const text of printed.split(/(?=BEGIN:VCALENDAR)/)) {
    const read = await rowsFromFeed(text, fromMs, toMs, 'Outlook', 'outlook', own);
    if (read.ok && !read.rows.length) others += 1;
    for (const row of read.rows) rows.set(sameMeeting(row), row);
  }
  return { ok: true, rows: inOrder(rows.values()), others };
}

export async function readOutlook(
  programs: SystemPrograms,
  { days = 14, now = Date.now(), timeoutMs, own }: ReadOptions,
): Promise<OutlookRead> {
  if (programs.platform !== 'darwin') return { ok: false, rows: [], others: 0, unsupported: true };
  // The system asks where a program is that a script names and that isn't there.
  const found = await programs.run('/usr/bin/pgrep', ['-x', 'Microsoft Outlook'], { patienceMs: 5000 });
  if (!found.ok) return { ok: false, rows: [], others: 0, notRunning: true };
  return rowsFromText(await runOsa(programs, script(days), timeoutMs), now - 3 * hour, now + days * 24 * hour, own);
}

/** Whether what `defaults` printed says that the new Outlook is in use. */
const isNewOutlook = (printed: string): boolean => /^\s*(?:1|yes|true)\s*$/i.test(printed);

/** The new Outlook for Mac answers no script. */
export async function newOutlookRunning(programs: SystemPrograms): Promise<boolean> {
  if (programs.platform !== 'darwin') return false;
  const ran = await programs.run('/usr/bin/defaults', ['read', 'com.microsoft.Outlook', 'IsRunningNewOutlook'], { patienceMs: 5000 });
  return ran.ok && isNewOutlook(ran.stdout);
}

async function textOfFeed(app: Pick<App, 'fetch'>, url: string): Promise<string> {
  const answer = await app.fetch('Reading your calendar to prepare you for meetings', url, {
    headers: { 'User-Agent': 'zovira-calendar' },
    signal: AbortSignal.timeout(feedPatienceMs),
  });
  if (!answer.ok) throw new Error(`feed answered ${answer.status}`);
  return textOfBytes(await bodyUpTo(answer, mostBytes));
}

export type AllRead = CalendarRead & { unsupported?: boolean };

/** Reads every source, one after another. A source that fails is told in `errors`; the read fails when all do. */
export async function readCalendarAll(app: Pick<App, 'fetch' | 'use'>, options: ReadOptions = {}): Promise<AllRead> {
  const { days = 14, now = Date.now(), feeds: given = [], names } = options;
  const [fromMs, toMs] = [now - 3 * hour, now + days * 24 * hour];
  const feeds = given.filter((address) => /^https:\/\//i.test(address));
  const programs = app.use(systemPrograms);
  const newOutlook = options.newOutlook ?? (await newOutlookRunning(programs));
  const result: AllRead = { ok: false, rows: [], errors: [], others: 0, newOutlook, feeds: feeds.length };
  const failed = (error: unknown, unread: Pick<Meeting, 'via' | 'calendar'>): void => {
    result.errors.push(reasonOf(error));
    (result.unread ??= []).push(unread);
  };
  for (const address of feeds) {
    const calendar = names?.get(address) ?? 'Calendar';
    try {
      const read = await rowsFromFeed(await textOfFeed(app, address), fromMs, toMs, calendar, 'feed', options.own);
      if (!read.ok) throw new Error(read.error);
      result.rows.push(...read.rows);
      result.ok = true;
    } catch (error) {
      failed(error, { via: 'feed', calendar });
    }
  }
  if (!newOutlook) {
    try {
      const read = await readOutlook(programs, options);
      const known = new Set(result.rows.map(sameMeeting));
      result.rows.push(...read.rows.filter((row) => !known.has(sameMeeting(row))));
      result.others += read.others;
      result.ok ||= read.ok;
      if (read.notRunning) result.notRunning = true;
      if (read.unsupported) result.unsupported = true;
    } catch (error) {
      failed(error, { via: 'outlook', calendar: 'Outlook' });
    }
  }
  return result.ok ? { ...result, rows: inOrder(result.rows) } : { ...result, rows: [], noFeed: !feeds.length };
}

/** All of the user's calendars, as Settings and the Activities calendar name them, with Google's when that is connected. */
export async function readCalendar(app: App, options: Pick<ReadOptions, 'days' | 'now'> = {}): Promise<AllRead> {
  const config = app.loadConfig();
  const { calIcsOutlook = '', calIcsGoogle = '', calendarFeeds = [] } = config;
  const google = app.use(googleCal);
  const hasGoogle = google.account().reads;
  const added = calendarFeeds.filter(({ enabled }) => enabled !== false).map(({ url, name }) => [url, name] as const);
  const feeds = [[calIcsOutlook, 'Outlook'] as const, [hasGoogle ? '' : calIcsGoogle, 'Google'] as const, ...added];
  const names = new Map(feeds.map(([address, name]) => [address.trim().replace(/^webcal:/i, 'https:'), name]));
  names.delete('');
  const own = _ownMailIdentity(config).emails;
  const read = await readCalendarAll(app, { now: app.now(), ...options, own, feeds: [...names.keys()], names });
  return hasGoogle ? { ...read, ...(await google.merge(read, { now: app.now(), ...options })) } : read;
}
