import { route, type Route } from '#core/shared/route.ts';
import type { Attendee } from './meeting.ts';

/** A calendar that the user subscribes to. */
export interface CalendarFeed {
  id: string;
  name: string;
  url: string;
  enabled?: boolean;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    calendarFeeds?: CalendarFeed[];
  }
}

export interface FeedEvent {
  title: string;
  /** ISO times; an all-day event has UTC midnight of its date, and ends on the day after its last. `end` may be empty. */
  start: string;
  end: string;
  allDay: boolean;
  location: string;
  uid: string;
  description: string;
  url: string;
}
export interface ShownEvent extends FeedEvent {
  feedId: string;
  calName: string;
  color: string;
  /** Google's own id, link to join and guests. */
  gid?: string | undefined;
  meetUrl?: string | undefined;
  guests?: Attendee[] | undefined;
  /** The user's own record whose time it is. */
  of?: { type: string; id: string } | undefined;
}
export interface ShownFeed {
  id: string;
  name: string;
  color: string;
  /** Why its last read failed, or empty. */
  error: string;
  /** It has not answered yet, and shows what it last held. */
  isReading?: boolean;
  /** Its entries are the user's own records; there is nothing to subscribe to. */
  isOwn?: boolean;
}

/** The connected Google account, among the feeds. */
export const googleFeedId = 'google-api';

export interface Calendars {
  ok: true;
  feeds: ShownFeed[];
  events: ShownEvent[];
}
/** The user's calendars and their events, of the days given or all; `refresh` reads each anew, and `soon` waits for no slow one. */
export const calendarFeeds: Route<{ refresh?: string; soon?: string; from?: string; to?: string }, Calendars> = route(
  'GET',
  '/api/calendar/feeds',
);

export type FeedChange = { action: 'add'; feed: { name: string; url: string } } | { action: 'remove'; id: string };
export const changeFeeds: Route<FeedChange, { ok: true }> = route('POST', '/api/calendar/feeds');
