import { renderEntityTable } from './render.ts';
import { _entityRenderOpts, _entitySort, _persistEntitySort } from './state.ts';

/** A press on a heading: sorts by its column, or the other way round. */
export function _etSortBy(type: string, field: string): void {
  const now = _entitySort[type];
  const dir = now?.field === field && now.dir !== 'desc' ? 'desc' : 'asc';
  _entitySort[type] = { field, dir };
  _persistEntitySort(type);
  const options = _entityRenderOpts[type];
  if (options?.onSort) options.onSort(field, dir);
  else if (options) void renderEntityTable(options);
}

/** The user is about to sort or filter by a column. */
export function _etApproach(type: string, field: string): void {
  _entityRenderOpts[type]?.onApproach?.(field);
}
