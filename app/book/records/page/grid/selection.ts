import { on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _entityFullRows, _entityRenderOpts, _entityRows, _entitySelection, idOf, selectionOf } from './state.ts';
import { viewOf } from './views.ts';

export interface Selected {
  /** In the order they were ticked. */
  ids: string[];
  /** Their rows, also those that a filter hides; of a row that is not here, the id alone. */
  items: AnyRecord[];
}

export function _getSelectionForType(type: string): Selected {
  const idField = _entityRenderOpts[type]?.idField ?? 'id';
  const ids = [...(_entitySelection[type] ?? [])];
  const wanted = new Set(ids);
  const rows = new Map<string, AnyRecord>();
  for (const held of [_entityRows[type], _entityFullRows[type]]) {
    if (rows.size === wanted.size) break;
    for (const row of held ?? []) if (wanted.has(idOf(row, idField))) rows.set(idOf(row, idField), row);
  }
  return { ids, items: ids.map((id) => rows.get(id) ?? ({ [idField]: id } as AnyRecord)) };
}

/** By type, how many of the ticked rows the list doesn't show; only another drawing of the list changes that. */
const hidden: { [type: string]: number } = {};

export function countHidden(type: string): void {
  const ticked = selectionOf(type);
  const idField = _entityRenderOpts[type]?.idField;
  const shown = ticked.size ? (_entityRows[type] ?? []).reduce((sum, row) => sum + Number(ticked.has(idOf(row, idField))), 0) : 0;
  hidden[type] = ticked.size - shown;
}

/** The actions on what is ticked take the place of the toolbar's own. */
export function _etUpdateSelBar(type: string): void {
  const count = _entitySelection[type]?.size ?? 0;
  const toolbar = document.getElementById(`et-toolbar-${type}`);
  const counted = document.getElementById(`et-selcount-${type}`);
  // Whoever pressed one of them goes on in the list.
  if (!count && toolbar?.querySelector('.chosen')?.contains(document.activeElement))
    toolbar.parentElement?.querySelector<HTMLElement>('[role=grid]')?.focus({ preventScroll: true });
  toolbar?.classList.toggle('selecting', count > 0);
  const remove = document.querySelector<HTMLButtonElement>(`#et-selactions-${type} > .danger`);
  if (remove) remove.disabled = !count;
  if (!count) hidden[type] = 0;
  const unseen = hidden[type] ? `, ${hidden[type].toLocaleString('en-US')} of them hidden by the filter` : '';
  if (counted) counted.textContent = count ? `${count.toLocaleString('en-US')} selected${unseen}` : '';
  if (count && toolbar) on._hintOnce('grid_select', toolbar);
}

/** Shows a selection that changed, and tells whoever owns the grid. */
export function selectionChanged(type: string): void {
  _etUpdateSelBar(type);
  _entityRenderOpts[type]?.onSelectionChange?.(selectionOf(type));
}

function change(type: string, work: (ids: Set<string>) => void): void {
  work(selectionOf(type));
  viewOf(type)?.table.redraw();
  selectionChanged(type);
}

export function _etRowCheck(type: string, id: string, ticked: boolean): void {
  change(type, (ids) => void (ticked ? ids.add(id) : ids.delete(id)));
}

/** Ticks every row that the grid holds, or unticks them; ids ticked before that it doesn't hold stay. */
export function _etCheckAll(type: string, ticked: boolean): void {
  const idField = _entityRenderOpts[type]?.idField;
  change(type, (ids) => {
    for (const row of _entityRows[type] ?? []) {
      const id = idOf(row, idField);
      if (ticked && id) ids.add(id);
      else ids.delete(id);
    }
  });
}

/** Unticks all rows, or those that a long run went through: meanwhile the user may have ticked others. */
export function _etClearSelection(type: string, done?: readonly string[]): void {
  change(type, (ids) => (done ? done.forEach((id) => ids.delete(id)) : ids.clear()));
}
