/** The days of a series of practices. */
import { dayWithin, readDay } from '#book/records/shared/read-day.ts';
import { dayKey } from '#packs/registry/shared/fields.ts';
import type { PracticeSeries } from './club.ts';

const byName = new Map([
  ['sun', 0],
  ['mon', 1],
  ['tue', 2],
  ['wed', 3],
  ['thu', 4],
  ['fri', 5],
  ['sat', 6],
]);

/** The weekdays that a text names, Sunday as 0. */
export function daysOf(text: unknown): number[] {
  const words =
    String(text ?? '')
      .toLowerCase()
      .match(/[a-z]+/g) ?? [];
  const days = words.flatMap((word) => {
    if (word === 'weekdays') return [1, 2, 3, 4, 5];
    if (word === 'weekend' || word === 'weekends') return [0, 6];
    if (word === 'tu' || word === 'th') return word === 'tu' ? 2 : 4;
    return byName.get(word.slice(0, 3)) ?? [];
  });
  return [...new Set(days)].toSorted((a, b) => a - b);
}

const dayMs = 86_400_000;
const usualDays = 56;

/** From one day to another: "Dec 20 – Jan 3", "12/20-1/3", "2026-12-20 to 2027-01-03". */
const until = /\s*[–—]\s*|\s+(?:-|to|until|through|bis|au)\s+|(?<=[\s/]\d{1,4})-(?=\p{L}|\d\d?\/)/u;
const withinMonth = /(\p{L}{3,10}\.? )(\d\d?)\s*[-–]\s*(\d\d?)(?![\d/])( \d{4})?/gu;

/** What lacks a year, such as "24.12.", "12/24" and "24 Dec", with that of a leap day. */
function inLeapYear(text: string): string {
  if (/\.\d\d?\.?$/.test(text)) return `${text.replace(/\.$/, '')}.2000`;
  return `${text}${/\/\d\d?$/.test(text) ? '/' : ' '}2000`;
}

/** A day as people write it, `2026-12-24`, or `-12-24` where it has no year. */
function dayNamed(written: string): string {
  const text = written.trim();
  return dayWithin(text) || (readDay(inLeapYear(text)) || dayKey(text)).slice(4);
}

/** Tells the days that a text names, one by one or as a break of several. What has no year is meant in every year. */
function daysNamed(text: string): (day: string) => boolean {
  const pieces = text
    .replace(/,\s*(?=\d{4}(?![\d-]))/g, ' ')
    .replace(withinMonth, '$1$2$4 – $1$3$4')
    .split(/[\n,;]/);
  const breaks = pieces.flatMap((piece) => {
    const ends = piece.split(until).map(dayNamed);
    const known = Math.min(...ends.map(({ length }) => length));
    const [first = '', last = first] = ends.map((end) => end.slice(-known));
    return known ? { first, last } : [];
  });
  return (day) =>
    breaks.some(({ first, last }) => {
      const one = day.slice(-first.length);
      return first <= last ? one >= first && one <= last : one >= first || one <= last;
    });
}

/** The days of a series from a day on, without those that are skipped; `isHeld` leaves out days that are taken already. */
export function practiceDates(
  { days, startDate, endDate, skipDates = '' }: Partial<PracticeSeries>,
  from: string,
  most = 120,
  isHeld: (day: string) => boolean = () => false,
): string[] {
  const weekdays = new Set(daysOf(days));
  const [first, last] = [dayKey(startDate), dayKey(endDate)];
  const start = first > from ? first : from;
  const end = Date.parse(last || start) + (last ? 0 : usualDays * dayMs);
  const isSkipped = daysNamed(skipDates);
  const dates: string[] = [];
  for (let at = Date.parse(start); weekdays.size && at <= end && dates.length < most; at += dayMs) {
    const day = new Date(at).toISOString().slice(0, 10);
    if (weekdays.has(new Date(at).getUTCDay()) && !isSkipped(day) && !isHeld(day)) dates.push(day);
  }
  return dates;
}
