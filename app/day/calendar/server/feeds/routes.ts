import { setTimeout } from 'node:timers/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import {
  type CalendarFeed,
  calendarFeeds,
  type Calendars,
  changeFeeds,
  type FeedEvent,
  googleFeedId,
  type ShownEvent,
  type ShownFeed,
} from '../../shared/feeds.ts';
import type { Meeting } from '../../shared/meeting.ts';
import { feedReader } from '../door.ts';
import { googleAccount, readingToken } from '../google/api.ts';
import { calendarEvents, listDetailed } from '../google/events.ts';
import { dayMs } from '../ics/date-time.ts';
import { startingBetween } from '../starting.ts';
import { meetingsInText, ownFeeds } from './busy.ts';

const colors = ['#0ea5e9', '#ec4899', '#14b8a6', '#f97316', '#84cc16', '#64748b'] as const;
const googleColor = '#4285f4';

interface Source extends Omit<ShownFeed, 'error'> {
  read(): Promise<FeedEvent[]>;
  /** What it held on these days when it was last read for any; nothing when it wasn't since the app started. */
  lastKnown?(): Promise<FeedEvent[] | undefined>;
}
interface Window {
  from: string;
  to: string;
}

const shifted = (moment: number, days: number): string => new Date(moment + days * dayMs).toISOString();

async function googleEvents(app: App, { from, to }: Window): Promise<FeedEvent[]> {
  const listed = await listDetailed(app, await readingToken(app), from, to);
  if (!listed.ok) throw new Error(listed.error);
  return calendarEvents(listed.items).map(({ summary, start, end, allDay, gid, uid, meetUrl, guests, htmlLink, location, description }) => {
    const iso = (time: string): string => time && new Date(allDay ? time.slice(0, 10) : time).toISOString();
    const when = { start: iso(start), end: iso(end), allDay };
    return { ...when, title: summary, uid, gid, meetUrl, guests, url: htmlLink, location, description };
  });
}

/** Each date of a series stands by itself. */
async function eventsWithin(calendar: string, { from, to }: Window): Promise<FeedEvent[]> {
  const { meetings } = await meetingsInText(calendar, Date.parse(from), Date.parse(to));
  return meetings.map(({ summary: title, start, end, allDay, location, uid, description, url, joinUrl: meetUrl }) => {
    const iso = (moment: number): string => (allDay ? `${localDay(new Date(moment))}T00:00:00.000Z` : new Date(moment).toISOString());
    return { title, start: iso(start), end: iso(end), allDay, location, uid, description, url, meetUrl };
  });
}

/** Without a window each event is given once. */
async function subscribedEvents(app: App, feed: CalendarFeed, force: boolean, window: Window | undefined): Promise<FeedEvent[]> {
  const { _calFetchFeed, textOf } = app.use(feedReader);
  const once = force || !window ? await _calFetchFeed(feed, force) : [];
  return window ? eventsWithin(await textOf(feed), window) : once;
}

function sourcesOf(app: App, force: boolean, window: Window | undefined): Source[] {
  const config = app.loadConfig();
  const { calendarFeeds: added = [] } = config;
  const feeds = [...added, ...ownFeeds(config).filter(({ url }) => !added.some((feed) => feed.url === url))];
  const sources = feeds.map((feed, at): Source => ({
    id: feed.id,
    name: feed.name,
    color: colors[at % colors.length] ?? colors[0],
    read: async () => (feed.enabled === false ? [] : subscribedEvents(app, feed, force, window)),
    async lastKnown() {
      const calendar = app.use(feedReader).lastTextOf(feed);
      return calendar && window ? eventsWithin(calendar, window) : undefined;
    },
  }));
  const asked = window ?? { from: shifted(app.now(), -14), to: shifted(app.now(), 60) };
  for (const { name, color, read } of app.gather('recordCalendar'))
    sources.push({ id: `own-${name}`, name, color, isOwn: true, read: () => read(asked.from.slice(0, 10), asked.to.slice(0, 10), app) });
  if (!googleAccount(config).reads) return sources;
  return [...sources, { id: googleFeedId, name: 'Google Calendar', color: googleColor, read: () => googleEvents(app, asked) }];
}

/** The coming meetings that the database keeps of a calendar: days that were not looked at before, or not since the app was started. */
async function keptMeetings({ store }: App, { id, name }: Pick<Source, 'id' | 'name'>, { from, to }: Window): Promise<FeedEvent[]> {
  const isIts = ({ via, calendar }: Meeting): boolean => (id === googleFeedId ? via === 'google' : via === 'feed' && calendar === name);
  const kept = (await startingBetween(store, 'meeting', Date.parse(from), Date.parse(to))).filter(isIts);
  return kept.map(({ subject: title = '', startsAt: start = '', endsAt: end = '', location = '', uid = '', agenda, url: meetUrl }) => {
    const words = { title, location, description: agenda ?? '' };
    return { ...words, start, end, allDay: false, uid, url: '', meetUrl };
  });
}

const soonMs = 700;

interface Wanted {
  force: boolean;
  soon: boolean;
  window: Window | undefined;
}
/** A calendar that fails says why, and shows what it last held: without a network no day looks free that isn't. */
async function readCalendars(app: App, { force, soon, window }: Wanted): Promise<Calendars> {
  const isShown = ({ start, end }: FeedEvent): boolean => !window || (start < window.to && (end || start) >= window.from);
  const { lastHeld } = app.use(feedReader);
  async function readOne({ read, lastKnown, ...feed }: Source): Promise<{ feed: ShownFeed; events: ShownEvent[] }> {
    const key = [feed.id, window?.from, window?.to].join(' ');
    const reading = read().then((events) => {
      lastHeld.set(key, events);
      return '';
    }, reasonOf);
    const error = await (soon ? Promise.race([reading, setTimeout(soonMs)]) : reading);
    const held = lastHeld.get(key) ?? (await lastKnown?.()) ?? (window ? await keptMeetings(app, feed, window) : []);
    const events = held.filter(isShown);
    return {
      feed: { ...feed, error: error ?? '', ...(error === undefined && { isReading: true }) },
      events: events.map((event) => ({ ...event, feedId: feed.id, calName: feed.name, color: feed.color })),
    };
  }
  const read = await Promise.all(sourcesOf(app, force, window).map(readOne));
  const all = read.filter(({ feed, events }) => !feed.isOwn || feed.error || events.length);
  return { ok: true, feeds: all.map(({ feed }) => feed), events: all.flatMap(({ events }) => events) };
}

/** Only an address that answers with a calendar is kept. */
async function addFeed(app: App, name: string, typed: string): Promise<{ ok: true } | Reply> {
  const url = typed.trim().replace(/^webcal:/i, 'https:');
  if (app.loadConfig().calendarFeeds?.some((feed) => feed.url === url)) return refuse(400, 'That calendar is synced already.');
  const feed = { id: newId('feed_'), name: name.trim() || URL.parse(url)?.hostname || 'Calendar', url, enabled: true };
  try {
    await app.use(feedReader)._calFetchFeed(feed);
  } catch (error) {
    return refuse(400, reasonOf(error));
  }
  await app.saveConfig(({ calendarFeeds: feeds = [] }) => ({ calendarFeeds: [...feeds, feed] }));
  return { ok: true };
}

const change: Route<{ action: 'add' | 'remove'; feed?: { name: string; url: string }; id?: string }, { ok: true }> = {
  method: changeFeeds.method,
  path: changeFeeds.path,
};
const day = z.iso.date().optional();
const flag = z.string().optional();

export const feedRoutes: Answered[] = [
  answer(calendarFeeds, { refresh: flag, soon: flag, from: day, to: day }, ({ refresh, soon, from, to }, app) => {
    // A day more at each end covers every zone that the days may be meant in.
    const window = from && to ? { from: shifted(Date.parse(from), -1), to: shifted(Date.parse(to), 2) } : undefined;
    return readCalendars(app, { force: refresh === '1', soon: soon === '1', window });
  }),
  answer(
    change,
    {
      action: z.enum(['add', 'remove']),
      feed: z.object({ name: z.string().default(''), url: z.string() }).optional(),
      id: z.string().optional(),
    },
    async ({ action, feed, id }, app) => {
      if (action === 'add') return addFeed(app, feed?.name ?? '', feed?.url ?? '');
      if (id === 'calIcsGoogle' || id === 'calIcsOutlook') await app.saveConfig({ [id]: '' });
      else await app.saveConfig(({ calendarFeeds: feeds = [] }) => ({ calendarFeeds: feeds.filter((one) => one.id !== id) }));
      return { ok: true };
    },
  ),
];
