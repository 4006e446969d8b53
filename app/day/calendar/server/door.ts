import { service, type Service } from '#core/server/feature.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { CalendarFeed, FeedEvent } from '../shared/feeds.ts';

export { _calIcsDate, _tzNormalize } from './feeds/dates.ts';
export { agendaOf } from './ics/agenda.ts';
export { meetingsFromIcs, type Occurrence } from './ics/occurrences.ts';

type Address = Pick<CalendarFeed, 'id' | 'url'>;

/** Reads subscribed calendars, each once in five minutes unless forced. Throws a sentence when one can't be read. */
export interface FeedReader {
  /** Each event once, at its first start. */
  _calFetchFeed(feed: Address, force?: boolean): Promise<FeedEvent[]>;
  /** The calendar as it came, for those who follow its series. */
  textOf(feed: Address): Promise<string>;
}
export const feedReader: Service<FeedReader> = service('calendar feeds');

/** The meeting log has the first look at every new activity. */
export interface MeetingFold {
  /** Today's meeting, when the activity became a note on that and is not to be stored. */
  fold(activity: Partial<Activity>): Promise<Activity | null>;
}
export const meetingFold: Service<MeetingFold> = service('folding into a meeting');

/** Keeps Google's event of a meeting in step with it. Neither call fails: the meeting is written by then. */
export interface GoogleMeetings {
  changed(before: Activity, after: Activity): Promise<void>;
  removed(meeting: Activity): Promise<void>;
}
export const googleMeetings: Service<GoogleMeetings> = service('meetings on Google');
