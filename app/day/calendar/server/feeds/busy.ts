import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { busyTimes, type BusyTimes } from '../../shared/activity-routes.ts';
import type { CalendarFeed } from '../../shared/feeds.ts';
import { feedReader } from '../door.ts';
import { parseCalendar } from '../ics/calendar.ts';
import { meetingsOf } from '../ics/occurrences.ts';
import { isFollowed } from '../ics/rule.ts';

/** The two of Settings and those added on the calendar; one that stands in both counts once. */
function ownFeeds(app: App): CalendarFeed[] {
  const { calIcsGoogle = '', calIcsOutlook = '', calendarFeeds = [] } = app.loadConfig();
  const all: CalendarFeed[] = [
    { id: 'calIcsGoogle', name: 'Google', url: calIcsGoogle },
    { id: 'calIcsOutlook', name: 'Outlook', url: calIcsOutlook },
    ...calendarFeeds,
  ];
  return [...new Map(all.filter(({ url, enabled }) => url && enabled !== false).map((feed) => [feed.url, feed])).values()];
}

async function busyBetween(app: App, fromMs: number, toMs: number): Promise<BusyTimes> {
  const feeds = ownFeeds(app);
  const busy: BusyTimes = { ok: true, configured: feeds.length > 0, events: [], errors: [], skippedRecurrences: 0 };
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
  await Promise.all(feeds.map((feed) => add(feed).catch((error: unknown) => busy.errors.push(`${feed.name}: ${reasonOf(error)}`))));
  busy.events.sort((a, b) => a.start.localeCompare(b.start));
  return busy;
}

export const answerBusy: Answered = answer(busyTimes, { from: z.iso.date(), to: z.iso.date() }, ({ from, to }, app) =>
  busyBetween(app, Date.parse(`${from}T00:00`), Date.parse(`${to}T24:00`)),
);
