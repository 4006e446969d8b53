// The stretch of time that the dashboard looks at.
import * as fiscal from '#book/deals/shared/fiscal-quarters.ts';
import { localDay, startOfLast } from '#book/records/shared/calendar-day.ts';

export interface RangeAsked {
  range?: string | undefined;
  days?: number | undefined;
  /** `YYYY-MM-DD`, for a range of one's own; an empty end is today. */
  from?: string | undefined;
  to?: string | undefined;
}
export interface Window {
  since: number;
  until: number;
  label: string;
}

/** The ranges that are offered, each with its length in days. */
export const ranges = {
  week: { label: 'Last 7 days', days: 7 },
  month: { label: 'Last 30 days', days: 30 },
  ninety: { label: 'Last 90 days', days: 90 },
  quarter: { label: 'This quarter', days: 92 },
  year: { label: 'Last 12 months', days: 365 },
} as const;
export const usualRange = 'month';

/** The months in which a fiscal year can begin. */
export const startMonths: { value: string; label: string }[] = Array.from({ length: 12 }, (_, at) => ({
  value: String(at + 1),
  label: new Date(2026, at, 1).toLocaleDateString(undefined, { month: 'long' }),
}));

/** A deal that is won today counts from noon, also in the morning. */
export const endOfDay = (now: number): number => new Date(now).setHours(23, 59, 59, 999);

export function windowOf({ range = '', days, from, to }: RangeAsked, now: number, start?: fiscal.FiscalStart): Window {
  const today = endOfDay(now);
  if (range === 'custom' && from) {
    const until = Math.min(today, to ? new Date(`${to}T23:59:59.999`).getTime() : today);
    return { since: new Date(`${from}T00:00`).getTime(), until, label: `${from} to ${to || localDay(new Date(now))}` };
  }
  if (range === 'quarter') {
    const quarter = fiscal.of(now, start);
    return { since: quarter.start, until: today, label: quarter.label };
  }
  const known = Object.hasOwn(ranges, range) ? ranges[range as keyof typeof ranges] : undefined;
  const length = known?.days ?? (days && days > 0 ? days : ranges[usualRange].days);
  return { since: startOfLast(length, now), until: today, label: known?.label ?? `Last ${length} days` };
}
