import { localDay } from '#book/records/shared/calendar-day.ts';

const months = ['january', 'february', 'march', 'april', 'may', 'june', 'july', 'august', 'september', 'october', 'november', 'december'];
const weekdays = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
const monthWords = String.raw`(?:sept|${months.map((name) => `${name}|${name.slice(0, 3)}`).join('|')})`;
const monthAndDay = new RegExp(String.raw`\b(${monthWords})\.? +(\d{1,2})(?:st|nd|rd|th)?\b`);
const figures = /\b(\d{1,2})\/(\d{1,2})(?:\/(\d{2,4}))?\b/;
const weekday = new RegExp(String.raw`\b(?:${weekdays.map((name) => `${name}|${name.slice(0, 3)}`).join('|')})\b`, 'g');
/** So far back a day without a year still belongs to this one. */
const daysBack = 60;

/** The words of a text that name a day, and that day. */
export interface NamedDay {
  /** `YYYY-MM-DD`. */
  day: string;
  words: string;
}

function findWeekday(text: string, today: Date): NamedDay | undefined {
  const named = [...text.matchAll(weekday)].map(([words]) => words);
  const at = weekdays.findIndex((name) => named.some((word) => name.startsWith(word)));
  if (at < 0) return undefined;
  const isNext = /\bnext\b/.test(text);
  const away = (at - today.getDay() + 7) % 7 || (isNext ? 7 : 0);
  const word = named.find((one) => weekdays[at]!.startsWith(one))!;
  return { day: dayAfter(today, away), words: text.includes(`next ${word}`) ? `next ${word}` : word };
}

const dayAfter = (from: Date, days: number): string => localDay(new Date(from.getFullYear(), from.getMonth(), from.getDate() + days));

/** A day of the first of these years, counted from this one, in which it isn't long past. */
function withoutYear(month: number, date: number, today: Date, years: readonly number[]): string {
  const oldest = new Date(today.getFullYear(), today.getMonth(), today.getDate() - daysBack);
  const days = years.map((away) => new Date(today.getFullYear() + away, month, date));
  return localDay(days.find((day) => day >= oldest) ?? days.at(-1)!);
}

/** The day that a text in lower case speaks of, seen from `today`. */
export function findDay(text: string, today: string, years: readonly number[] = [0, 1]): NamedDay | undefined {
  const from = new Date(`${today}T00:00`);
  const near: readonly [RegExp, number][] = [
    [/\btomorrow\b/, 1],
    [/\byesterday\b/, -1],
    [/\b(?:today|tonight|this (?:morning|afternoon|evening))\b/, 0],
  ];
  for (const [words, away] of near) {
    const found = words.exec(text);
    if (found) return { day: dayAfter(from, away), words: found[0] };
  }
  const [inWords, month = '', date] = monthAndDay.exec(text) ?? [];
  if (inWords) {
    const at = months.findIndex((name) => name.startsWith(month.slice(0, 3)));
    return { day: withoutYear(at, Number(date), from, years), words: inWords };
  }
  const [inFigures, m, d, y] = figures.exec(text) ?? [];
  if (inFigures) {
    const year = Number(y) + (Number(y) < 100 ? 2000 : 0);
    const day = y ? localDay(new Date(year, Number(m) - 1, Number(d))) : withoutYear(Number(m) - 1, Number(d), from, years);
    return { day, words: inFigures };
  }
  return findWeekday(text, from);
}

export function parseDate(text: string, today: string): string {
  return findDay(text, today)?.day ?? '';
}

/** The time of day that the first figure of a text names, in minutes; a bare number names none. */
export function hm(text: string): number | undefined {
  const [, hour, minute, half] = /(\d{1,2})(?::(\d\d))?(?: *([ap])\.?m\b)?/i.exec(text) ?? [];
  if (!hour || !(minute || half)) return undefined;
  const hours = Number(hour) % 24;
  const isLate = half?.toLowerCase() === 'p';
  return (half ? (hours % 12) + (isLate || hours > 12 ? 12 : 0) : hours) * 60 + Number(minute ?? 0);
}
