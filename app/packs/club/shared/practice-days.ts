/** The days of a series of practices. */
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
  // A day without its year is skipped in every year.
  const skipped = new Set(skipDates.split(/[\n,;]/).map((one) => (/\d{4}/.test(one) ? dayKey(one) : dayKey(one).slice(4))));
  const dates: string[] = [];
  for (let at = Date.parse(start); weekdays.size && at <= end && dates.length < most; at += dayMs) {
    const day = new Date(at).toISOString().slice(0, 10);
    if (weekdays.has(new Date(at).getUTCDay()) && !skipped.has(day) && !skipped.has(day.slice(4)) && !isHeld(day)) dates.push(day);
  }
  return dates;
}
