/** The one reading of an event's day and hours. A day that can't be read is none: nothing goes out on a wrong one. */
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readDay } from '#book/records/shared/read-day.ts';
import { _evStartHM, _evZoneOf, _zvParseHM, type ClockTime, lastDayOf, startTimeOf } from '#outreach/sequences/shared/event-times.ts';
import { _evZonedMs, dayMs, hourMs, minuteMs } from '#outreach/sequences/shared/schedule.ts';
import { timesIn } from './clock-times.ts';
import { daysIn } from './written-time.ts';

const EV_DEFAULT_HOURS = 3;
/** An event counts as running for this long after its end. */
const EV_CLOSE_PAD_HOURS = 2;

/** A bare day, also one stored as midnight UTC, is that day on this computer's calendar. */
const wholeDay = /^(\d{4})-(\d\d)-(\d\d)(?:T00:00(?::00)?(?:\.000)?Z)?$/;

/** The day in words such as "Thursday, October 15, 2026 at 6 PM"; of several days in a row, the first. One without its year is none. */
function dayWithin(written: string): string {
  const first = written.replace(/(?<![\d-])(\d{1,2}\.?)\s*[-–]\s*\d{1,2}(?=[.,\s])\.?/, '$1');
  return daysIn(first, new Date()).find(({ text: day }) => /20\d\d/.test(day))?.day ?? '';
}

function readDate(written: string): Date | null {
  const [, year, month, day] = wholeDay.exec(written) ?? [];
  const inRange = (date: Date): boolean => date.getFullYear() >= 2020 && date.getFullYear() <= 2040;
  if (year) {
    const date = new Date(Number(year), Number(month) - 1, Number(day));
    return inRange(date) && date.getMonth() === Number(month) - 1 && date.getDate() === Number(day) ? date : null;
  }
  // Of "Summer 2026" or "March 2026, 7 PM" the system would make the first of a month.
  if (!/(?<!\d)\d{1,2}(?!\d)/.test(written.replace(/\b20\d\d\b|\d{1,2}(?::\d\d)+|\d{1,2}\s*[ap]\.?m\b/gi, ' '))) return null;
  // The system would read "1.7.2027 19:00" as the 7th of January.
  const named = readDay(written) || (/^\d\d?\./.test(written) && dayWithin(written));
  const date = new Date(named ? `${named}T00:00` : written);
  if (inRange(date)) return date;
  const within = new Date(`${dayWithin(written)}T00:00`);
  return inRange(within) ? within : null;
}

/** The event's day; its hours are read by `_evWindowMs` alone. */
export function _evDateOf(event: object | null): Date | null {
  for (const field of ['date', 'when', 'start_date', 'startDate']) {
    const written = event ? firstText(event, field) : '';
    const date = written ? readDate(written) : null;
    if (date) return date;
  }
  return null;
}

export interface EventWindow {
  /** In milliseconds; both 0 without a day. */
  startsAt: number;
  endsAt: number;
  /** How long it runs by its own account; 0 where the record doesn't say. */
  meetMins: number;
}

function hoursOf(event: object): number {
  const hours = parseFloat(firstText(event, 'durationHours', 'duration_hours', 'durationHrs'));
  return hours > 0 && hours <= 24 ? hours : 0;
}

/** From a range such as `5:00 PM - 6:30 PM`. */
function rangeMinutes(event: object, start: ClockTime): number {
  const written = startTimeOf(event);
  const [first = '', second = ''] = written.split(/\s*(?:[-–—]|\bto\b)\s*/i);
  const [, hour, minute = '0'] = /\b(\d{1,2})(?::(\d\d))?/.exec(second) ?? [];
  const isAfternoon = Number(hour) < 12 && /p\.?m/i.test(first + second);
  const end =
    _zvParseHM(timesIn(written).end) ??
    _zvParseHM(second) ??
    (hour ? { hour: Number(hour) + (isAfternoon ? 12 : 0), minute: Number(minute) } : start);
  const minutes = (end.hour - start.hour) * 60 + end.minute - start.minute;
  // A party may end after midnight; "9 - 5" is no night.
  const throughNight = minutes < 0 && minutes + 1440 <= 720 ? 1440 : 0;
  return Math.max(0, minutes + throughNight);
}

/** Both as `YYYY-MM-DD`. */
export interface Days {
  first: string;
  last: string;
}
export function daysOf(event: object | null): Days | undefined {
  const date = _evDateOf(event);
  return date ? { first: localDay(date), last: localDay(lastDayOf(event, date)) } : undefined;
}

/** The days that an event takes on a calendar; none for one that begins and ends at its hours. */
export function wholeDaysOf(event: object | null): Days | undefined {
  const days = daysOf(event);
  return days && (_evStartHM(event) === null || days.last > days.first) ? days : undefined;
}

/** When the event runs, on its own clock, up to its last day; one without a time takes its whole day. */
export function _evWindowMs(event: object | null): EventWindow {
  const date = _evDateOf(event);
  if (!event || !date) return { startsAt: 0, endsAt: 0, meetMins: 0 };
  const day = [date.getFullYear(), date.getMonth(), date.getDate()] as const;
  const first = new Date(...day);
  const moreDays = Math.round((lastDayOf(event, first).getTime() - first.getTime()) / dayMs);
  const [start, padMs] = [_evStartHM(event), EV_CLOSE_PAD_HOURS * hourMs + moreDays * dayMs];
  if (!start) return { startsAt: first.getTime(), endsAt: new Date(...day, 23, 59, 59).getTime() + padMs, meetMins: 0 };
  const startsAt = _evZonedMs(...day, start.hour, start.minute, _evZoneOf(event));
  const hours = hoursOf(event);
  const meetMins = hours ? Math.round((hours * hourMs) / minuteMs) : rangeMinutes(event, start);
  // From 9 to 5 it runs for longer than usual.
  const runsMs = hours ? hours * hourMs : Math.max(EV_DEFAULT_HOURS * hourMs, meetMins * minuteMs);
  return { startsAt, endsAt: startsAt + runsMs + padMs, meetMins };
}

/** Adds the event to a Google calendar, for its whole days; empty without one. */
export function _evGcalLink(title: string, date: Date | null, location = '', pageUrl = '', lastDay: Date | null = date): string {
  if (!date) return '';
  const dayKey = (days: number, from = date): string => {
    const day = new Date(from.getFullYear(), from.getMonth(), from.getDate() + days);
    return `${day.getFullYear()}${String(day.getMonth() + 1).padStart(2, '0')}${String(day.getDate()).padStart(2, '0')}`;
  };
  const pairs = [
    ['action', 'TEMPLATE'],
    ['text', encodeURIComponent(title || 'Event')],
    ['dates', `${dayKey(0)}/${dayKey(1, lastDay ?? date)}`],
    ...(location ? [['location', encodeURIComponent(location)]] : []),
    ...(pageUrl ? [['details', encodeURIComponent(`Details: ${pageUrl}`)]] : []),
  ];
  return `https://calendar.google.com/calendar/render?${pairs.map((pair) => pair.join('=')).join('&')}`;
}
