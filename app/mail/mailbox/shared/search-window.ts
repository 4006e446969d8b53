import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';

/** From the start of the first day up to the start of the second, both `YYYY-MM-DD` on the user's clock; an empty one is open. */
export type DayWindow = [from: string, to: string];

const months = 'january february march april may june july august september october november december'.split(' ');

/** The days that a word of a search means, such as "yesterday", "last week" or "march"; null for any other word. */
export function _win(name: string, prevTok: string | undefined, now: Date = new Date()): DayWindow | null {
  const day = (ahead: number): string => localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() + ahead));
  const month = (ahead: number): string => localDay(new Date(now.getFullYear(), now.getMonth() + ahead, 1));
  const monday = -((now.getDay() + 6) % 7);
  const isLast = prevTok === 'last';
  if (name === 'today') return [day(0), ''];
  if (name === 'yesterday') return [day(-1), day(0)];
  if (name === 'week') return isLast ? [day(monday - 7), day(monday)] : [day(monday), ''];
  if (name === 'month') return isLast ? [month(-1), month(0)] : [month(0), ''];
  if (!months.includes(name)) return null;
  const ago = (now.getMonth() - months.indexOf(name) + 12) % 12;
  return [month(-ago), month(1 - ago)];
}

/** Whether a mail's time falls on one of a window's days. */
export function isInWindow(at: string, [from, to]: DayWindow): boolean {
  const day = _cfDayOf(at);
  return day !== '' && day >= from && (!to || day < to);
}
