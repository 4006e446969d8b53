import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { goTo } from '#core/page/panels.ts';
import { showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { ColumnFilters } from '../../shared/column-filter.ts';
import { removeView, saveView, type SavedView } from '../../shared/saved-view.ts';
import { activeFilters } from '../filters/active.ts';
import { _entityRenderOpts, _entitySort, _persistEntitySort } from '../grid/state.ts';
import { customType } from '../custom/state.ts';
import { _etClearSelection } from '../grid/selection.ts';
import { fetchAllContacts } from '../lists/contacts.ts';
import { filterList } from '../lists/list.ts';
import { filtersOf, isBuiltIn } from '../lists/list-filters.ts';
import { panelFor } from '../lists/panels.ts';
import { _svCache, _svLoad } from './view-cache.ts';
import { _svDrop, _svRebuildMenu, closeViewsMenu } from './views-menu.ts';

/** The filters of a type's grid. */
export function _svGetFilters(type: string): ColumnFilters {
  return isBuiltIn(type) || Object.hasOwn(on._ceColFilters, type) ? filtersOf(type) : (_entityRenderOpts[type]?.colFilters ?? {});
}

function activeOnly(filters: ColumnFilters): ColumnFilters {
  return structuredClone(Object.fromEntries(activeFilters(filters).map((field) => [field, filters[field]!])));
}

/** Saves what the grid is filtered by under the name typed in the menu; a view of that name is replaced. */
export async function _svSaveCurrent(type: string): Promise<void> {
  const name = document.querySelector<HTMLInputElement>('#_svNameInput')?.value.trim() ?? '';
  if (!name) return void showToast({ kind: 'error', title: 'Name required', msg: 'Give the view a name first.' });
  const colFilters = activeOnly(_svGetFilters(type));
  const count = Object.keys(colFilters).length;
  if (!count)
    return void showToast({
      kind: 'error',
      title: 'No active filters',
      msg: 'Set some column filters on the grid first — a view saves the current filter set.',
    });
  const sort = _entitySort[type]?.field ? { ..._entitySort[type] } : null;
  const same = _svCache.find((view) => view.entityType === type && view.name.toLowerCase() === name.toLowerCase());
  const answer = await ask(saveView, { action: 'save', view: { name, entityType: type, colFilters, sort, ...(same && { id: same.id }) } });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Save failed', msg: answer.error });
  await _svLoad(true);
  showToast({ kind: 'success', title: same ? 'View updated' : 'View saved', msg: `${name} · ${counted(count, 'rule')}` });
  closeViewsMenu();
  _svRebuildMenu(type);
}

function takeSort({ entityType, sort }: SavedView): void {
  if (sort?.field) _entitySort[entityType] = { field: sort.field, dir: sort.dir || 'asc' };
  else delete _entitySort[entityType];
  _persistEntitySort(entityType);
}

function filtersIn({ colFilters }: SavedView): ColumnFilters {
  return structuredClone(colFilters ?? {});
}

/** Puts a view's filters and sort on the grid of its type; a user-defined type's own list is opened where another shows. */
export async function _svApply(view: SavedView): Promise<void> {
  const { entityType: type, name } = view;
  takeSort(view);
  try {
    if (isBuiltIn(type) || customType() === type) await filterList(type, filtersIn(view));
    else {
      on._ceColFilters[type] = filtersIn(view);
      await on.goCustomEntity(type);
    }
  } catch (error) {
    return void showToast({ kind: 'error', title: 'Could not apply that view', msg: (error as Error).message });
  }
  on._updateClearFiltersBtn(type);
  showToast({ kind: 'success', title: 'View applied', msg: name });
}

/** Hands a view's filters to the list of contacts, which takes them up as it opens. */
function toContacts(view: SavedView): void {
  on._pendingNavFilters = { page: 'contact', filters: filtersIn(view) };
  if (view.sort?.field) takeSort(view);
  goTo('allcontacts');
}

/** Tries again every 300 ms until it is so, `tries` times at most. */
function until(isSo: () => boolean, tries: number): Promise<void> {
  return new Promise((done) => {
    const timer = setInterval(() => {
      if (!isSo() && --tries > 0) return;
      clearInterval(timer);
      done();
    }, 300);
  });
}

/** Goes to a view's grid and puts it on. */
export async function _svOpenAndApply(view: SavedView): Promise<void> {
  const { entityType: type } = view;
  if (type === 'contact') return toContacts(view);
  if (isBuiltIn(type)) return void ((await on.goPanel(panelFor(type))) && (await _svApply(view)));
  on._ceColFilters[type] = filtersIn(view);
  takeSort(view);
  await on.goCustomEntity(type);
}

export async function _svDelete(id: string): Promise<void> {
  const name = _svCache.find((view) => view.id === id)?.name ?? id;
  if (!(await showConfirm('Delete saved view?', [`“${name}” will be removed. Records are not affected.`], 'Delete'))) return;
  const answer = await ask(removeView, { action: 'delete', id });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Delete failed', msg: answer.error });
  await _svLoad(true);
  showToast({ kind: 'success', title: 'View deleted', msg: name });
  if (_svDrop) _svRebuildMenu(_svDrop.type);
}

/** Ticks everybody in a view of contacts and asks into which sequence they go. */
export async function _svEnroll(id: string): Promise<void> {
  const view = _svCache.find((one) => one.id === id && one.entityType === 'contact');
  if (!view) return;
  closeViewsMenu();
  toContacts(view);
  await until(() => !on._pendingNavFilters, 26);
  if (on._pendingNavFilters) return void showToast({ kind: 'error', title: 'Could not apply that view', msg: view.name });
  // Until it is read with the view's filters, the list shows whom it showed before; and some of those may be ticked.
  await fetchAllContacts();
  _etClearSelection('contact');
  on._etCheckAll('contact', true);
  await on.openBulkEnrollModal();
}
