import { route, type Route } from '#core/shared/route.ts';

/** How long before its start a meeting is reminded of. */
export const remindMinutes = 15;

export interface Upcoming {
  id: string;
  subject: string;
  /** What it is held by, such as "Teams meeting". */
  kind: string;
  /** The "When" line of a mail. */
  when: string;
  /** Where it is joined. */
  url: string;
  /** 0 or less once it has begun. */
  minutesToStart: number;
  needRemind: boolean;
}
export const upcomingMeetings: Route<{ withinMin?: number }, { ok: true; meetings: Upcoming[] }> = route('GET', '/api/meetings/upcoming');

export interface MeetingAck {
  id: string;
  action: 'reminded' | 'snoozed' | 'dismissed' | 'done';
}
export const ackMeeting: Route<MeetingAck, { ok: true }> = route('POST', '/api/meetings/ack');
