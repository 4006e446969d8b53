import { _cfActive, _cfNorm, type ColumnFilter, type ColumnFilters } from '../../shared/column-filter.ts';
import { _entityRenderOpts } from '../grid/state.ts';
import { emptyFilterRow } from './filter-row.ts';

const longestValue = 40;

export function activeFilters(filters: ColumnFilters = {}): string[] {
  return Object.keys(filters).filter((field) => _cfActive(filters[field]));
}

/** Names a filter: `company city “Salem”`. */
export function filterLabel(field: string, filter: ColumnFilter | undefined): string {
  const words = field
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replaceAll('_', ' ')
    .toLowerCase();
  const value = typeof filter === 'object' && 'vals' in filter ? filter.vals.join(', ') : _cfNorm(filter).val;
  return value ? `${words} “${value.slice(0, longestValue)}”` : words;
}

/** Takes every filter off a grid, and lets its owner draw once. */
export function _etClearColFilters(type: string): void {
  emptyFilterRow(type);
  const { onColFilterChange, colFilters = {} } = _entityRenderOpts[type] ?? {};
  const active = activeFilters(colFilters);
  const last = active.pop();
  if (!onColFilterChange || last === undefined) return;
  for (const field of active) delete colFilters[field];
  onColFilterChange(last, null);
}
