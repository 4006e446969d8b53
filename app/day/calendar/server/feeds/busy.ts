import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { googleCalendar, tokens } from '#mail/mailbox/server/door.ts';
import { busyTimes, type BusyTimes } from '../../shared/activity-routes.ts';
import type { CalendarFeed } from '../../shared/feeds.ts';
import { feedReader } from '../door.ts';
import { googleAccount } from '../google/api.ts';
import { parseCalendar } from '../ics/calendar.ts';
import { meetingsOf } from '../ics/occurrences.ts';
import { isFollowed } from '../ics/rule.ts';

/** The two of Settings and those added on the calendar; one that stands in both counts once. A connected Google is asked itself. */
function ownFeeds(config: Config): CalendarFeed[] {
  const { calIcsGoogle = '', calIcsOutlook = '', calendarFeeds = [] } = config;
  const all: CalendarFeed[] = [
    { id: 'calIcsGoogle', name: 'Google', url: googleAccount(config).on ? '' : calIcsGoogle },
    { id: 'calIcsOutlook', name: 'Outlook', url: calIcsOutlook },
    ...calendarFeeds,
  ];
  return [...new Map(all.filter(({ url, enabled }) => url && enabled !== false).map((feed) => [feed.url, feed])).values()];
}

async function busyBetween(app: App, fromMs: number, toMs: number): Promise<BusyTimes> {
  const config = app.loadConfig();
  const [feeds, hasGoogle] = [ownFeeds(config), googleAccount(config).on];
  const busy: BusyTimes = { ok: true, configured: feeds.length > 0 || hasGoogle, events: [], errors: [], skippedRecurrences: 0 };
  async function add(feed: CalendarFeed): Promise<void> {
    const calendar = parseCalendar(await app.use(feedReader).textOf(feed));
    busy.skippedRecurrences += calendar.events.filter(({ rrule }) => rrule && !isFollowed(rrule)).length;
    await eachInSteps(meetingsOf(calendar, fromMs, toMs), (dates) => {
      for (const { start, end, summary, free, allDay } of dates.filter(({ status }) => status !== 'CANCELLED'))
        busy.events.push({
          start: new Date(start).toISOString(),
          end: new Date(end).toISOString(),
          summary: summary || '(busy)',
          free,
          allDay,
        });
    });
  }
  async function addGoogle(): Promise<void> {
    const window = [new Date(fromMs).toISOString(), new Date(toMs).toISOString()] as const;
    for (const event of await app.use(googleCalendar).listEvents(await app.use(tokens)._googleToken(), ...window))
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
