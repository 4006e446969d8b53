import { route, type Route } from '#core/shared/route.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { Mention, Note } from '#book/notes/shared/note.ts';
import { instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { _isMeetingType } from '#day/calendar/shared/activity-types.ts';

/** What became of a meeting. */
export const outcomes = ['held', 'not_held', 'rescheduled'] as const;
export type Outcome = (typeof outcomes)[number];

const tasks = new Set(['task', 'todo', 'email', 'followup', 'reminder', 'deadline']);

/** Whether an activity is a meeting and not a task that was given a time. */
export function isMeeting({ meetingStart, activityType, type }: Pick<Activity, 'meetingStart' | 'activityType' | 'type'>): boolean {
  return Boolean(meetingStart) && !tasks.has((activityType || type || '').toLowerCase().replace(/[\s_-]/g, ''));
}

/** Whether a meeting was logged by hand: it has a day then, and no hour. */
export const isWithoutHour = ({ meetingStart, activityType = '' }: Activity): boolean => !meetingStart && _isMeetingType(activityType);

/** A whole day is that day wherever the user is, though its start is written as a moment. */
export const dayOfMeeting = (meeting: Activity): string =>
  (meeting.allDay && daysOf(meeting).dateKey) ||
  localDay(new Date(instantOf(meeting.meetingStart || meeting.dueDate || meeting.date || '')));

/** In milliseconds. */
export interface Span {
  start: number;
  end: number;
}
const halfHour = 30;
const wholeDay = 24 * 60;

/** When a meeting is; nothing for one whose start doesn't read. */
export function windowOf({
  meetingStart = '',
  meetingEnd = '',
  meetingDurationMin,
  allDay,
}: Pick<Activity, 'meetingStart' | 'meetingEnd' | 'meetingDurationMin' | 'allDay'>): Span | null {
  const [start, end] = [Date.parse(meetingStart), Date.parse(meetingEnd)];
  if (Number.isNaN(start)) return null;
  return { start, end: end > start ? end : start + (allDay ? wholeDay : Number(meetingDurationMin) || halfHour) * 60_000 };
}

interface Done {
  ok: true;
}
interface Settled extends Done {
  activity: Activity;
}
export const decideMeeting: Route<{ activityId: string; outcome: string }, Settled> = route('POST', '/api/meetings/held');

export interface Swept extends Done {
  /** Recordings tied to their meetings. */
  linked: number;
  held: number;
  /** Meetings whose people wrote to move them. */
  waiting: number;
  /** Meetings that stood on the user's calendar alone. */
  fromCalendar: number;
}
/** `busy` while another sweep runs. */
export const sweepMeetings: Route<object, Swept | { ok: false; busy: true }> = route('POST', '/api/meetings/log-sweep');

/** The one meeting with an account that began on a day, `YYYY-MM-DD`; none where there were several. */
export const meetingOnDay: Route<
  { companyId: string; day: string },
  Done & { meeting?: Pick<Activity, 'id' | 'subject' | 'transcriptId'> }
> = route('GET', '/api/meetings/on-day');

export const noteOnMeeting: Route<{ activityId: string; text: string; mentions?: Mention[] }, Settled & { note: Note }> = route(
  'POST',
  '/api/meetings/note',
);
/** `moved` is the number of notes that went over. */
export const mergeMeetings: Route<{ from: string; into: string }, Settled & { moved: number }> = route('POST', '/api/meetings/merge');

/** Moves a meeting with its transcript and notes. `changed` reads on after "is now". */
export const correctMeeting: Route<
  { activityId: string; date?: string; companyId?: string },
  Done & { subject: string; changed: string[] }
> = route('POST', '/api/meetings/correct');
