import { service, type Service } from '#core/server/feature.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { NextMeeting } from '../shared/prep.ts';

/** How it is known that a meeting was held. */
export type HeldVia = 'auto' | 'recording' | 'user';

/** Settles for each meeting on the books whether it happened. */
export interface MeetingLog {
  /** `at` is when it ended, ISO. Gives the meeting as written. */
  markHeld(meeting: Activity, how: { via: HeldVia; at?: string; transcriptId?: string }): Promise<Activity>;
  /** Ties a recording to the meeting that it was of, and logs that as held; nothing when there is none. */
  linkRecording(transcriptId: string): Promise<Activity | null>;
}
export const meetingLog: Service<MeetingLog> = service('the meeting log');

/** What is known of the meetings ahead. */
export interface ComingMeetings {
  /** The next one with a record within a week, and how far its prep is. */
  nextFor(type: string, id: string): Promise<NextMeeting>;
  /** Which accounts are met in so many days, by the calendars and the books. */
  accountsMet(days: number): Promise<{ companyId: string; startsAt: string }[]>;
}
export const comingMeetings: Service<ComingMeetings> = service('the meetings ahead of a record');
