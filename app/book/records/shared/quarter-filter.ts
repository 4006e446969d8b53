/** "Last quarter" in a column's filter. */
import { before, of, type FiscalStart } from '#book/deals/shared/fiscal-quarters.ts';
import { localDay } from './calendar-day.ts';
import { _cfNorm, type ColumnFilters } from './column-filter.ts';
import type { Days } from './typed-day.ts';

const wayIn = (filter: unknown): string => /^(this|last|past|next) quarter$/i.exec(_cfNorm(filter).val.trim())?.[1]?.toLowerCase() ?? '';

export const namesQuarter = (filters: ColumnFilters): boolean => Object.values(filters).some(wayIn);

/** The same filters with the days of each quarter beside its name, which a text may hold too. */
export function withQuarters(
  filters: ColumnFilters,
  yearStart: () => Partial<FiscalStart> | undefined,
  now: Date = new Date(),
): ColumnFilters {
  if (!namesQuarter(filters)) return filters;
  const year = yearStart();
  const daysOf = (way: string): Days => {
    const own = of(now, year);
    const { start, end } = way === 'this' ? own : way === 'next' ? of(own.end + 1, year) : before(own, year);
    return { first: localDay(new Date(start)), last: localDay(new Date(end)) };
  };
  return Object.fromEntries(
    Object.entries(filters).map(([field, filter]) => {
      const way = wayIn(filter);
      return [field, way ? { ..._cfNorm(filter), days: daysOf(way) } : filter];
    }),
  );
}
