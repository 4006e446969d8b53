import { localDay } from '#book/records/shared/calendar-day.ts';
import { extractDate } from '#book/notes/shared/parse/day.ts';
import { daysIn } from '#day/calendar/shared/written-time.ts';

const weekdays = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];

/** The next such weekday after `from`; a week ahead when it is today's. */
const daysUntil = (weekday: number, from: Date): number => (weekday - from.getDay() + 7) % 7 || 7;

/** The day that words such as "by Friday" or "in 3 days" name, `YYYY-MM-DD`; empty for words that name none. */
export function dueOf(given: string, now: number): string {
  const [words, today] = [given.toLowerCase(), new Date(now)];
  const day = (year: number, month: number, date: number): string => localDay(new Date(year, month, date, 12));
  const [year, month, date] = [today.getFullYear(), today.getMonth(), today.getDate()];
  const inDays = (days: number): string => day(year, month, date + days);
  const has = (phrase: RegExp): boolean => phrase.test(words);

  const written = /\b\d{4}-\d{2}-\d{2}\b/.exec(words)?.[0];
  if (written) return written;
  const [, m, d, y] = /(?<![\d/])(0?[1-9]|1[0-2])\/(0?[1-9]|[12]\d|3[01])(?:\/(\d{4}|\d{2}))?\b(?!\/| of\b)/.exec(words) ?? [];
  if (m && d) {
    const named = (inYear: number): string => day(inYear, Number(m) - 1, Number(d));
    if (y) return named(Number(y) + (y.length === 2 ? 2000 : 0));
    return named(year) < inDays(0) ? named(year + 1) : named(year);
  }
  const [named] = daysIn(given, today);
  // "The January 5 demo" only says what it is about, where another day is named too.
  const isAside = named && /^\p{L}/u.test(named.text) && /\b(?:the|our|your|their|of|from)\s+$/i.test(given.slice(0, named.at));
  const other = isAside ? dueOf(given.replace(named.text, ''), now) : '';
  if (other) return other;
  // What is to be done by a day that has gone is for the next year.
  if (named) {
    const [ofYear, monthNumber, dayOfMonth] = named.day.split('-').map(Number) as [number, number, number];
    return /\d{4}/.test(named.text) || named.day >= inDays(0) ? named.day : day(ofYear + 1, monthNumber - 1, dayOfMonth);
  }
  const said = extractDate(given, today);
  // In next steps, "next Friday" is the first to come, and "next month" in 30 days.
  if (said && !/^next \w+$|end of (?:the |this )?week$/i.test(said.phrase)) return said.date;
  if (has(/\beod\b|end of (?:the )?day/)) return inDays(0);
  const isAhead = String.raw`(?<!\b(?:last|since|every) )\b`;
  const weekday = weekdays.findIndex((name) =>
    new RegExp(`${isAhead}(?:${name}|${name.slice(0, 3)}(?=[\\s.,;]|$))(?! (?:last week|week|after next)\\b)`).test(words),
  );
  if (weekday >= 0) {
    const ahead = daysUntil(weekday, today);
    return inDays(ahead + (has(/next week/) && ahead < 7 ? 7 : 0));
  }
  if (has(/end of (?:the )?week|this week/)) return inDays(daysUntil(5, today));
  if (has(/next week/)) return inDays(7);
  if (has(/(?:two|2) weeks/)) return inDays(14);
  if (has(/this month/)) return day(year, month + 1, 0);
  return has(/next month/) ? inDays(30) : '';
}
