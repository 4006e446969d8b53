import { on } from '#core/page/handlers.ts';
import { _etClearColFilters, activeFilters } from '../filters/active.ts';
import { emptyFilterRow } from '../filters/filter-row.ts';
import { forgetQuickFilter } from '../filters/quick-filters.ts';
import { _entityRelFilter, _entityRows } from '../grid/state.ts';
import { idsOf } from '../grid/toolbar.ts';
import { _customEntityLoad } from './custom.ts';
import { filterList } from './list.ts';
import { filtersOf, isBuiltIn } from './list-filters.ts';

/** Clears everything that narrows the list of companies, contacts or opportunities. */
export async function _clearNavFilters(type: string): Promise<void> {
  emptyFilterRow(type);
  delete _entityRelFilter[type];
  await filterList(type, {});
  _updateClearFiltersBtn(type);
}

/** Clears the filters of a user-defined type's list; no quick filter lights itself again. */
export async function _ceClearFilters(type: string): Promise<void> {
  emptyFilterRow(type);
  on._ceColFilters[type] = {};
  forgetQuickFilter(type);
  await _customEntityLoad();
}

/** The one button of the toolbar: clears what the type's own way clears. Out of a list that shows nothing it always leads. */
export async function _etClearFilters(type: string): Promise<void> {
  if (!_entityRows[type]?.length) delete _entityRelFilter[type];
  if (isBuiltIn(type)) await _clearNavFilters(type);
  else if (Object.hasOwn(on._ceColFilters, type)) await _ceClearFilters(type);
  else _etClearColFilters(type);
}

/** Lights the clear button of a built-in grid while something filters it. */
export function _updateClearFiltersBtn(type: string): void {
  const button = document.getElementById(idsOf[type]?.clear ?? '');
  if (!button) return;
  const active = activeFilters(filtersOf(type)).length > 0;
  button.classList.toggle('on', active);
  button.classList.toggle('quiet', !active);
}
