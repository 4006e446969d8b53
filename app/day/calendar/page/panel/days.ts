import { localDay } from '#book/records/shared/calendar-day.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';

export const _ACT_MO: readonly string[] = 'January February March April May June July August September October November December'.split(
  ' ',
);
export const _ACT_WD: readonly string[] = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ');
export const _ACT_SPAN_MAX = 366;

export const _actPad = (number: number): string => String(number).padStart(2, '0');
export const _actDateKeyLocal = (moment: Date | number): string => localDay(new Date(moment));

export function _actFmtTime(moment: Date | number): string {
  return _clock(moment);
}

/** At noon no change of the clocks skips a day or repeats one. */
export const noonOf = (dayKey: string): Date => new Date(`${dayKey}T12:00`);
export const daysAfter = (day: Date, days: number): Date => new Date(day.getFullYear(), day.getMonth(), day.getDate() + days, 12);
export const monthAndDay = (day: Date): string => `${_ACT_MO[day.getMonth()]} ${day.getDate()}`;

export function dayTitle(dayKey: string): string {
  const day = noonOf(dayKey);
  return Number.isNaN(day.getTime()) ? dayKey : `${_ACT_WD[day.getDay()]}, ${monthAndDay(day)}`;
}

export function _actDaySpan(startKey: string, endKey: string): string[] {
  const [start, keys] = [noonOf(startKey), [startKey]];
  if (Number.isNaN(start.getTime())) return keys;
  for (let key = startKey; key < endKey && keys.length < _ACT_SPAN_MAX; keys.push(key)) key = localDay(daysAfter(start, keys.length));
  return keys;
}

/** The week of a day, or the six weeks that hold its month; each begins on a Sunday. */
export function daysAround(cursor: Date, isWeek: boolean): Date[] {
  const first = isWeek ? cursor : daysAfter(cursor, 1 - cursor.getDate());
  return Array.from({ length: isWeek ? 7 : 42 }, (_, at) => daysAfter(first, at - first.getDay()));
}
