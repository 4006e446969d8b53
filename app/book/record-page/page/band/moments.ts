import { readDay } from '#book/records/shared/read-day.ts';

export const _MON: readonly string[] = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
export const _DOW: readonly string[] = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];

export interface Moment {
  at: Date;
  hasTime: boolean;
}

/** Without a day and its year, the browser makes up the rest: "May 5" would be in 2001. */
const namesDay = /\d\D+\d{4}|\d{4}\D+\d/;

/** Reads a date. A bare day is that day on the user's own calendar, wherever they are. */
export function readMoment(value: unknown): Moment | undefined {
  const text = String(value ?? '').trim();
  const [, year, month, day] = /^(\d{4})-(\d{1,2})-(\d{1,2})/.exec(readDay(text) || text) ?? [];
  const moment = new Date(text);
  const reads = !Number.isNaN(moment.getTime()) && namesDay.test(text);
  if (!year) return reads ? { at: moment, hasTime: /\d:\d\d/.test(text) } : undefined;
  if (text.length > 10 && /T\d{1,2}:\d\d/.test(text) && reads) return { at: moment, hasTime: true };
  const at = new Date(Number(year), Number(month) - 1, Number(day));
  return at.getMonth() === Number(month) - 1 ? { at, hasTime: false } : undefined;
}

/** Whole days from today; negative for the past. */
export function _daysFrom(at: Date, now: Date = new Date()): number {
  const dayOf = (date: Date): number => Date.UTC(date.getFullYear(), date.getMonth(), date.getDate());
  return Math.round((dayOf(at) - dayOf(now)) / 86_400_000);
}

export function _rel(days: number): string {
  if (Math.abs(days) < 2) return ['yesterday', 'today', 'tomorrow'][days + 1] ?? '';
  const far = Math.abs(days);
  const span = far < 60 ? `${far} days` : far < 730 ? `${Math.round(far / 30.4)} months` : `${Math.round(far / 365)} years`;
  return days < 0 ? `${span} ago` : `in ${span}`;
}

/** `Nov 4`, with its year when that is another one. */
export function shortDay(at: Date, now: Date = new Date()): string {
  const year = at.getFullYear() === now.getFullYear() ? '' : `, ${at.getFullYear()}`;
  return `${_MON[at.getMonth()]} ${at.getDate()}${year}`;
}
