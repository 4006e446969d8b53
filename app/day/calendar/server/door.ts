import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { CalendarFeed, FeedEvent, ShownEvent } from '../shared/feeds.ts';
import type { EventAdded, EventToAdd } from '../shared/google.ts';
import type { CalendarRead, Meeting } from '../shared/meeting.ts';

export { BLOCK_RE, isPrivate, keyOf } from './google/events.ts';
export { _tzNormalize } from '../shared/time-zones.ts';
export { calendarMeetingsOn, peopleOf } from './on-day.ts';
export { startingBetween } from './starting.ts';
export { answerIn, isOfOthers } from './events/invitations.ts';
export { agendaOf } from '../shared/agenda.ts';
export { parseFeed } from './ics/calendar.ts';
export { textOfBytes } from './ics/lines.ts';
export { isDeclined, meetingsFromIcs, meetingsOf, type Occurrence } from './ics/occurrences.ts';

export interface RecordEvent extends FeedEvent, Pick<ShownEvent, 'of'> {
  /** Nobody can book the user meanwhile. */
  takesTime?: boolean;
}
/** Records that take place at a time of their own, such as events: the user's calendar shows them as one more. */
export interface RecordCalendar {
  name: string;
  color: string;
  /** The morning brief lists them in a place of their own, and not among the day's meetings. */
  isToldApart?: boolean;
  /** From one day to another, `YYYY-MM-DD`, both included. */
  read(from: string, to: string, app: App): Promise<RecordEvent[]>;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    recordCalendar?: RecordCalendar;
  }
}

type Address = Pick<CalendarFeed, 'id' | 'url'>;

/** Reads subscribed calendars, each once in five minutes unless forced. Throws a sentence when one can't be read. */
export interface FeedReader {
  /** Each event once, at its first start. */
  _calFetchFeed(feed: Address, force?: boolean): Promise<FeedEvent[]>;
  /** The calendar as it came, for those who follow its series. */
  textOf(feed: Address): Promise<string>;
  /** The same as it was last read, however long ago; empty when it never was since the app started. */
  lastTextOf(feed: Address): string;
  /** What each calendar held in a window when it could last be read. */
  readonly lastHeld: Map<string, FeedEvent[]>;
}
export const feedReader: Service<FeedReader> = service('calendar feeds');

/** The meeting log has the first look at every new activity, and at each that is done. */
export interface MeetingFold {
  /** Today's meeting, when the activity became a note on that and is not to be stored. */
  fold(activity: Partial<Activity>): Promise<Activity | null>;
  /** Logs a meeting that has begun as held; nothing for any other activity. */
  held(activity: Activity): Promise<Activity | null>;
}
export const meetingFold: Service<MeetingFold> = service('folding into a meeting');

/** What is read: from three hours before `now`, for so many days. */
export interface Window {
  now?: number;
  /** 14 when absent. */
  days?: number;
}
export type GoogleRead =
  | { ok: true; rows: Meeting[]; left: number; folded: number }
  /** `off` without a connection that carries the calendar. */
  | { ok: false; error: string; off?: boolean };

export interface Invitation {
  subject: string;
  /** ISO times. */
  start: string;
  end: string;
  attendees: { email: string; name?: string }[];
  description?: string;
  location?: string;
  /** False for a meeting without a Google Meet link. */
  meet?: boolean | undefined;
  /** The meeting here; without it the one that was just stored is looked for. */
  activityId?: string;
}
export type InvitationSent =
  | { ok: true; meetUrl: string; eventId: string; htmlLink: string; activityId: string }
  | { ok: false; error: string };

/** What came of telling Google of a change made here. */
export type GoogleStep =
  | { ok: true; skipped: string }
  | { ok: boolean; did?: 'cancel' | 'change'; changed?: string[]; status?: number; error?: string };

/** The user's Google calendar. No call fails: what goes wrong is a sentence in its answer. */
export interface GoogleCal {
  /** `reads` may be true of a connection that can't write. */
  account(): { on: boolean; reads: boolean; email: string; invites: boolean };
  readRows(window?: Window): Promise<GoogleRead>;
  /** Adds Google's meetings to what the other calendars gave; as it was while Google is not connected. */
  merge(base: CalendarRead | null, window?: Window): Promise<CalendarRead>;

  /** Whether an invitation to so many guests goes out through Google. */
  takesInvite(config: Config | undefined, guests: number): boolean;
  /** Google mails the guests. */
  invite(invitation: Invitation): Promise<InvitationSent>;
  addEvent(event: EventToAdd): Promise<EventAdded>;
  /** Tell Google of a meeting that was changed or deleted here, after it was. */
  activityChanged(before: Activity, after: Activity): Promise<GoogleStep>;
  activityRemoved(meeting: Activity): Promise<GoogleStep>;
  /** Tells Google how a meeting stands now, or that it is gone; throws while Google can't be asked. */
  catchUp(meeting: Activity): Promise<void>;
}
export const googleCal: Service<GoogleCal> = service('meetings on Google');
