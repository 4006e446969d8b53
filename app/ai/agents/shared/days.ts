import { localDay } from '#book/records/shared/calendar-day.ts';

export const HOUR = 3_600_000;
export const DAY: number = 24 * HOUR;

/** The local day that lies so many calendar days from a time. */
export function dayFrom(time: number, days = 0): string {
  const date = new Date(time);
  date.setDate(date.getDate() + days);
  return localDay(date);
}

/** When a task of a proposal is due: one whose day passed while it waited is not late from the start. */
export function dueDay(day: string, now: number): string {
  const today = dayFrom(now);
  return day && day < today ? today : day;
}

const noonOf = (day: string): Date => new Date(`${day}T12:00`);
export const isWorkday = (day: string): boolean => noonOf(day).getDay() % 6 !== 0;
/** Negative when `to` lies before `from`. */
export const daysBetween = (from: string, to: string): number => Math.round((Date.parse(to) - Date.parse(from)) / DAY);

/** The local day that lies so many working days after a time; never one of a weekend. */
export function workdays(count: number, from: number = Date.now()): string {
  let ahead = 0;
  for (let left = Math.round(count); left > 0;) if (isWorkday(dayFrom(from, ++ahead))) left -= 1;
  while (!isWorkday(dayFrom(from, ahead))) ahead += 1;
  return dayFrom(from, ahead);
}

/** From 1 for Monday to 7 for Sunday. */
export const isoWeekday = (time: number): number => new Date(time).getDay() || 7;

/** `2025-W01`: a week belongs to the year of its Thursday. */
export function isoWeek(time: number): string {
  const thursday = dayFrom(time, 4 - isoWeekday(time));
  const year = thursday.slice(0, 4);
  return `${year}-W${String(Math.floor(daysBetween(`${year}-01-01`, thursday) / 7) + 1).padStart(2, '0')}`;
}
