/** An account's meetings, as its page lists them. */
import { isAmongUs, wasMoved, type Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { _isMeetingType } from '#day/calendar/shared/activity-types.ts';
import { calledOffName } from '#day/calendar/shared/called-off.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import { cut } from '#zones/hub/shared/cut.ts';

export interface MeetingRow {
  /** As the activity holds it: a time, or a bare day. */
  at: string;
  label: string;
  /** Held, or past. */
  done: boolean;
  url: string;
}

/** Milliseconds, 0 for what is no time. A bare day counts until its end, for the hour is not known. */
export function momentOf(text: string | undefined = ''): number {
  return Date.parse(/^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T23:59` : text) || 0;
}

/** Site visits and the user's own kinds are meetings too, as on their calendar. */
function isShown(activity: Activity): boolean {
  const type = firstText(activity, 'activityType', 'type');
  return (isMeeting(activity) || _isMeetingType(type) || /call|appointment/i.test(type)) && !isAmongUs(activity);
}

function rowOf(activity: Activity, now: number, runningMs: number): MeetingRow | [] {
  const { allDay, date, dueDate, status = '', source } = activity;
  const name = firstText(activity, 'subject', 'title');
  if (!isShown(activity) || /cancel/i.test(status) || calledOffName.test(name)) return [];
  const { dateKey, endKey } = daysOf(activity);
  // A whole day is that day wherever the user is, and no hour of it.
  const meetingStart = (allDay && dateKey) || activity.meetingStart;
  const isOver = Boolean(Reflect.get(activity, 'completed')) || /done|complete|closed/i.test(status);
  const time = momentOf(endKey) || momentOf(meetingStart) || momentOf(date) || momentOf(dueDate);
  // A to-do to call someone, on a day now past, was no meeting; nor is what a note only promised.
  if (!isOver && !momentOf(meetingStart) && (time < now || source === 'note')) return [];
  if (!isOver && time < now && wasMoved(activity)) return [];
  const at = meetingStart || firstText(activity, 'date', 'dueDate', 'createdAt');
  if (!at) return [];
  const url = firstText(activity, 'joinUrl', 'url');
  return { at, label: cut(name || 'Meeting', 160), done: isOver || time < now - runningMs, url: cut(url, 500) };
}

const keyOf = (at: string, label: string): string => `${localDay(new Date(momentOf(at)))} ${label.trim().toLowerCase()}`;

/** The calls that no row of a held meeting tells of already. */
export function besideMeetings<Call extends { at: string; subject: string }>(
  calls: readonly Call[],
  meetings: readonly MeetingRow[],
): Call[] {
  const held = new Set(meetings.filter(({ done }) => done).map(({ at, label }) => keyOf(at, label)));
  return calls.filter(({ at, subject }) => !held.has(keyOf(at, subject)));
}

/** The meetings without the phone calls that were held, which the calls tell of. */
export function withoutPhoneCalls(
  meetings: readonly MeetingRow[],
  calls: readonly { at: string; subject: string; meeting: boolean }[],
): MeetingRow[] {
  const phoned = new Set(calls.filter(({ meeting }) => !meeting).map(({ at, subject }) => keyOf(at, subject)));
  return meetings.filter(({ at, label, done }) => !(done && phoned.has(keyOf(at, label))));
}

/** The oldest first. One that began up to `runningMs` ago may still be on. */
export function meetingRows(activities: readonly Activity[], now: number, runningMs = 0): MeetingRow[] {
  return activities.flatMap((activity) => rowOf(activity, now, runningMs)).sort((a, b) => a.at.localeCompare(b.at));
}
