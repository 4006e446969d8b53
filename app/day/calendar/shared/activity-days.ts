import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { dueDay } from './due.ts';

export interface Days {
  /** The first day on this computer's clock; empty for what has no place on the calendar. */
  dateKey: string;
  /** The last day, when that is a later one. */
  endKey: string;
}

/** The time of day on this computer's clock, `HH:MM`. */
export function localClock(time: Date): string {
  return time.toTimeString().slice(0, 5);
}

/** Where an activity stands on the calendar: at its start when it has one, else on the day it is due. */
export function daysOf({
  meetingStart,
  dueDate,
  endDate,
  allDay,
}: Partial<Record<'meetingStart' | 'dueDate' | 'endDate' | 'allDay', unknown>>): Days {
  // An all-day meeting is a date wherever the user is, and no moment.
  const start = allDay && dueDate ? Number.NaN : Date.parse(String(meetingStart));
  const dateKey = Number.isNaN(start) ? dueDay(dueDate) : localDay(new Date(start));
  return { dateKey, endKey: dueDay(endDate) > dateKey ? dueDay(endDate) : '' };
}

/** The day by which today's lists place an activity: what runs over several days is late only once the last has gone. */
export function dueOn(activity: Parameters<typeof daysOf>[0], today: string): string {
  const { dateKey, endKey } = daysOf(activity);
  return endKey && dateKey < today ? [today, endKey].toSorted()[0]! : dateKey;
}

/** Whether an activity runs on any of these days, or on the one. */
export function isWithin(activity: Parameters<typeof daysOf>[0], from: string, to: string = from): boolean {
  const { dateKey, endKey } = daysOf(activity);
  return dateKey !== '' && dateKey <= to && (endKey || dateKey) >= from;
}

/** When an activity begins on this computer's clock, which may have gone elsewhere since; empty for a whole day. */
export function clockOf({ meetingStart, meetingTime = '', allDay }: Partial<Activity>): string {
  const start = new Date(meetingStart ?? '');
  return allDay || Number.isNaN(start.getTime()) ? meetingTime : localClock(start);
}

/** One that runs over several days and is moved past its last keeps their number. */
function lastDayAfter(activity: Activity, { dueDate = '', endDate }: Partial<Activity>): Partial<Activity> {
  const { dateKey, endKey } = daysOf(activity);
  const [to, from, last] = [dueDay(dueDate), dateKey, endKey].map((day) => Date.parse(`${day}T00:00Z`)) as [number, number, number];
  return endDate === undefined && to > last ? { endDate: new Date(to + last - from).toISOString().slice(0, 10) } : {};
}

/** A meeting that is only given another day stays at its time of day, and as long as it was. */
export function moveWithDate(activity: Activity, updates: Partial<Activity>): Partial<Activity> {
  return { ...lastDayAfter(activity, updates), ...slotAfter(activity, updates) };
}

function slotAfter(activity: Activity, { dueDate, meetingStart }: Partial<Activity>): Partial<Activity> {
  const start = new Date(activity.meetingStart ?? '');
  if (!dueDate || meetingStart !== undefined || Number.isNaN(start.getTime()) || localDay(start) === dueDate) return {};
  const length = Date.parse(activity.meetingEnd ?? '') - start.getTime();
  const [year = 0, month = 1, day = 1] = dueDate.slice(0, 10).split('-').map(Number);
  start.setFullYear(year, month - 1, day);
  return { meetingStart: start.toISOString(), ...(length > 0 && { meetingEnd: new Date(start.getTime() + length).toISOString() }) };
}
