import { on } from '#core/page/handlers.ts';
import type { ColumnFilters } from '../../shared/column-filter.ts';

/** The filters of each list stand on the page by name, since other screens set them before they lead to a list. */
interface FilterObjects {
  _companyColFilters: ColumnFilters;
  _allContactsColFilters: ColumnFilters;
  _oppColFilters: ColumnFilters;
  _ceColFilters: { [type: string]: ColumnFilters };
  /** Filters that the list of contacts takes up when it is opened next. */
  _pendingNavFilters: { page: string; filters: ColumnFilters } | null;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends FilterObjects {}
}
Object.assign(window, {
  _companyColFilters: {},
  _allContactsColFilters: {},
  _oppColFilters: {},
  _ceColFilters: {},
  _pendingNavFilters: null,
} satisfies FilterObjects);

const own = { company: '_companyColFilters', contact: '_allContactsColFilters', opportunity: '_oppColFilters' } as const;

export function isBuiltIn(type: string): type is keyof typeof own {
  return Object.hasOwn(own, type);
}

/** The filters that a type's list is drawn with. */
export function filtersOf(type: string): ColumnFilters {
  return isBuiltIn(type) ? on[own[type]] : (on._ceColFilters[type] ??= {});
}

export function replaceFilters(type: string, filters: ColumnFilters): void {
  if (isBuiltIn(type)) on[own[type]] = filters;
  else on._ceColFilters[type] = filters;
}
