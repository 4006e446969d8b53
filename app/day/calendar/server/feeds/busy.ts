import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { googleCalendar } from '#mail/mailbox/server/door.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { busyTimes, type BusyTimes } from '../../shared/activity-routes.ts';
import type { CalendarFeed } from '../../shared/feeds.ts';
import { feedReader } from '../door.ts';
import { googleAccount, readingToken } from '../google/api.ts';
import { parseFeed } from '../ics/calendar.ts';
import { isDeclined, meetingsOf, type Occurrence } from '../ics/occurrences.ts';
import { isFollowed } from '../ics/rule.ts';

/** The two of Settings and those added on the calendar; one that stands in both counts once. A connected Google is asked itself. */
export function ownFeeds(config: Config): CalendarFeed[] {
  const { calIcsGoogle = '', calIcsOutlook = '', calendarFeeds = [] } = config;
  const all: CalendarFeed[] = [
    { id: 'calIcsGoogle', name: 'Google', url: googleAccount(config).reads ? '' : calIcsGoogle },
    { id: 'calIcsOutlook', name: 'Outlook', url: calIcsOutlook },
    ...calendarFeeds,
  ];
  return [...new Map(all.filter(({ url, enabled }) => url && enabled !== false).map((feed) => [feed.url, feed])).values()];
}

interface FeedMeetings {
  /** Each date of a series by itself. */
  meetings: Occurrence[];
  /** How many series repeat in a way that is not followed. */
  skipped: number;
}

/** What the text of a calendar holds in a window. */
export async function meetingsInText(text: string, fromMs: number, toMs: number): Promise<FeedMeetings> {
  const calendar = await parseFeed(text);
  const meetings: Occurrence[] = [];
  await eachInSteps(meetingsOf(calendar, fromMs, toMs), (dates) => {
    meetings.push(...dates.filter(({ status }) => status !== 'CANCELLED'));
  });
  return { meetings, skipped: calendar.events.filter(({ rrule }) => rrule && !isFollowed(rrule)).length };
}

export async function feedMeetings(app: Pick<App, 'use'>, feed: CalendarFeed, fromMs: number, toMs: number): Promise<FeedMeetings> {
  return meetingsInText(await app.use(feedReader).textOf(feed), fromMs, toMs);
}

/** Tells which meetings the user gives their time to. */
export function takesTime(config: Config): (meeting: Occurrence) => boolean {
  const { emails } = _ownMailIdentity(config);
  return (meeting) => !meeting.free && !isDeclined(meeting, emails);
}

async function busyBetween(app: App, fromMs: number, toMs: number): Promise<BusyTimes> {
  const config = app.loadConfig();
  const [feeds, hasGoogle, takes] = [ownFeeds(config), googleAccount(config).reads, takesTime(config)];
  const busy: BusyTimes = { ok: true, configured: feeds.length > 0 || hasGoogle, events: [], errors: [], skippedRecurrences: 0 };
  async function add(feed: CalendarFeed): Promise<void> {
    const { meetings, skipped } = await feedMeetings(app, feed, fromMs, toMs);
    busy.skippedRecurrences += skipped;
    for (const meeting of meetings) {
      const { start, end, summary, allDay } = meeting;
      const when = { start: new Date(start).toISOString(), end: new Date(end).toISOString() };
      busy.events.push({ ...when, summary: summary || '(busy)', free: !takes(meeting), allDay });
    }
  }
  async function addGoogle(): Promise<void> {
    const window = [new Date(fromMs).toISOString(), new Date(toMs).toISOString()] as const;
    for (const event of await app.use(googleCalendar).listEvents(await readingToken(app), ...window))
      busy.events.push({ ...event, start: new Date(event.start).toISOString(), end: event.end && new Date(event.end).toISOString() });
  }
  const readOr = (name: string, reading: Promise<void>): Promise<unknown> =>
    reading.catch((error: unknown) => busy.errors.push(`${name}: ${reasonOf(error)}`));
  await Promise.all([...feeds.map((feed) => readOr(feed.name, add(feed))), hasGoogle && readOr('Google Calendar', addGoogle())]);
  busy.events.sort((a, b) => a.start.localeCompare(b.start));
  return busy;
}

export const answerBusy: Answered = answer(busyTimes, { from: z.iso.date(), to: z.iso.date() }, ({ from, to }, app) =>
  busyBetween(app, Date.parse(`${from}T00:00`), Date.parse(`${to}T24:00`)),
);
