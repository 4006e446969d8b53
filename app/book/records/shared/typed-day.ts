/** What people mean by the day that they type into a filter. */
import { localDay } from './calendar-day.ts';
import { dayWithin, monthsByName, nearestDay, readDay } from './read-day.ts';

/** The day a person means by a typed date, or empty text. */
export function _cfDayIn(typed: string): string {
  const text = typed.trim();
  if (!text || /^\d{4}-\d{2}-\d{2}$/.test(text)) return text;
  if (/^\d{4}(-\d{2})?$/.test(text)) return `${text}-01-01`.slice(0, 10);
  // Of what names no year, the platform makes a day of 2001.
  return dayWithin(text) || (/\d{4}/.test(text) ? localDay(new Date(text)) : nearDay(text.toLowerCase(), new Date()));
}

const near: { readonly [word: string]: number } = { yesterday: -1, today: 0, tomorrow: 1 };
/** Half a year. */
const nearest = 182;

/** "Yesterday", and the nearest day that "Dec 28", "28.12." or "12/28" may mean. */
function nearDay(text: string, now: Date): string {
  const away = (days: number): string => localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days));
  if (Object.hasOwn(near, text)) return away(near[text]!);
  const [bare, mark] = [text.replace(/\.$/, ''), text.includes('.') ? '.' : '/'];
  const dayIn = (year: number): string => readDay(`${text} ${year}`) || readDay(`${bare}${mark}${year}`);
  const days = [-1, 0, 1].map((years) => dayIn(now.getFullYear() + years));
  return days.find((day) => day >= away(-nearest)) ?? '';
}

const span = /^(?:(this|last|past|next) )?(?:([1-9]\d{0,2}) )?(day|week|month|year)s?$/;

export interface Days {
  first: string;
  last: string;
}

/** The days of the month or the year that "Aug 2026", "8/2026", "2026-08" or "2026" name; "March" is the nearest one. */
function monthOrYear(text: string, now: Date): Days | undefined {
  if (/^(?:19|20)\d\d$/.test(text)) return { first: `${text}-01-01`, last: `${text}-12-31` };
  const alone = monthsByName.get(text.toLowerCase());
  if (alone) return monthOrYear(nearestDay(alone, 1, now, nearest).slice(0, 7), now);
  const [month, mark = ' '] = /^(?:\d\d?([/.-])|\p{L}+\.? )\d{4}$/u.exec(text) ?? [];
  const first = month ? readDay(`1${mark}${month}`, 'day first') : /^\d{4}-\d\d$/.test(text) ? readDay(`${text}-01`) : '';
  return first ? { first, last: localDay(new Date(Number(first.slice(0, 4)), Number(first.slice(5, 7)), 0)) } : undefined;
}

/**
 * The first and the last day that "last month", "next 2 weeks", "30 days" or "Aug 2026" mean; without "next", so many days lie
 * behind, today among them. A week begins on Monday. There are no quarters: when theirs begin, companies say for themselves. Days
 * that stand there already, as in "2026-10-01..2026-12-31", are these.
 */
export function daysMeant(typed: string, now: Date = new Date()): Days | undefined {
  const [, from, to] = /^(\d{4}-\d\d-\d\d)\.\.(\d{4}-\d\d-\d\d)$/.exec(typed.trim()) ?? [];
  if (from && to) return { first: from, last: to };
  const named = monthOrYear(typed.trim(), now);
  if (named) return named;
  const [, way, many, unit] = span.exec(typed.trim().toLowerCase()) ?? [];
  if (!unit || (many ? way === 'this' : !way)) return undefined;
  const [year, month, date] = [now.getFullYear(), now.getMonth(), now.getDate()];
  const between = (first: number[], last: number[]): Days => {
    const [from, to] = [first, last].map(([y = 0, m = 0, d = 0]) => localDay(new Date(y, m, d)));
    return { first: from!, last: to! };
  };
  const step = way === 'this' ? 0 : way === 'next' ? 1 : -1;
  if (many) {
    const away = Number(many) * step;
    const months = unit === 'month' ? away : unit === 'year' ? away * 12 : 0;
    const days = unit === 'day' ? away : unit === 'week' ? away * 7 : 0;
    // A month later than January 31 is the last of February.
    const sameDate = Math.min(date, new Date(year, month + months + 1, 0).getDate());
    const [today, edge] = [
      [year, month, date],
      [year, month + months, sameDate + days - step],
    ];
    return step > 0 ? between(today, edge) : between(edge, today);
  }
  if (unit === 'year') return between([year + step, 0, 1], [year + step, 11, 31]);
  if (unit === 'month') return between([year, month + step, 1], [year, month + step + 1, 0]);
  const [begins, length] = unit === 'week' ? [date - ((now.getDay() + 6) % 7), 7] : [date, 1];
  return between([year, month, begins + step * length], [year, month, begins + (step + 1) * length - 1]);
}
