/** "Last quarter" in a column's filter. */
import { before, of, type FiscalStart } from '#book/deals/shared/fiscal-quarters.ts';
import { localDay } from './calendar-day.ts';
import { _cfNorm, type ColumnFilters } from './column-filter.ts';
import type { Days } from './typed-day.ts';

const wayOf = (typed: string): string => /^(this|last|past|next) quarter$/i.exec(typed.trim())?.[1]?.toLowerCase() ?? '';
const wayIn = (filter: unknown): string => wayOf(_cfNorm(filter).val);

export const namesQuarter = (filters: ColumnFilters): boolean => Object.values(filters).some(wayIn);

/** The same filters with the days of each quarter beside its name, which a text may hold too. */
export function withQuarters(
  filters: ColumnFilters,
  yearStart: () => Partial<FiscalStart> | undefined,
  now: Date = new Date(),
): ColumnFilters {
  if (!namesQuarter(filters)) return filters;
  const year = yearStart();
  return Object.fromEntries(
    Object.entries(filters).map(([field, filter]) => {
      const way = wayIn(filter);
      return [field, way ? { ..._cfNorm(filter), days: daysOf(way, year, now) } : filter];
    }),
  );
}

function daysOf(way: string, year: Partial<FiscalStart> | undefined, now: Date): Days {
  const own = of(now, year);
  const { start, end } = way === 'this' ? own : way === 'next' ? of(own.end + 1, year) : before(own, year);
  return { first: localDay(new Date(start)), last: localDay(new Date(end)) };
}

/** The days of a quarter in place of its name, as `2026-10-01..2026-12-31`; any other text as it is. */
export function quarterInDays(typed: string, yearStart: () => Partial<FiscalStart> | undefined, now: Date): string {
  const way = wayOf(typed);
  if (!way) return typed;
  const { first, last } = daysOf(way, yearStart(), now);
  return `${first}..${last}`;
}
