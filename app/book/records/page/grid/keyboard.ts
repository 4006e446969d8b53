import { on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { editCell } from '../editing/cell-edit.ts';
import { _entityRenderOpts, idOf } from './state.ts';
import { type GridView, viewOf } from './views.ts';
import { resizeBy } from './widths.ts';

/** Opens a record's own page, or what the grid's owner opens in its place. */
function openRow(type: string, row: AnyRecord): void {
  const { onOpen, idField } = _entityRenderOpts[type] ?? {};
  if (onOpen) onOpen(row);
  else on._openEntityPage(type, idOf(row, idField));
}

function currentCell({ container }: GridView, field: string | undefined): HTMLElement | null {
  return field ? container.querySelector(`tr.current td[data-field="${CSS.escape(field)}"]`) : null;
}

/** A press on a row, or Enter in it: a cell that can be edited is, any other opens the record. */
export function openFromGrid(type: string, row: AnyRecord, how: MouseEvent | KeyboardEvent): void {
  const view = viewOf(type);
  if (!view) return;
  // The rows were drawn anew as this one became the current one.
  const field =
    how instanceof MouseEvent ? (how.target as Element).closest<HTMLElement>('td')?.dataset['field'] : view.columns[view.at]?.key;
  const cell = currentCell(view, field);
  if (cell) editCell(cell, type, idOf(row, _entityRenderOpts[type]?.idField));
  else openRow(type, row);
}

function toColumn(view: GridView, at: number): void {
  view.at = Math.max(0, Math.min(at, view.columns.length - 1));
  for (const [index, column] of view.columns.entries()) column.at = index === view.at;
  view.table.redraw();
  const heading = view.container.querySelectorAll('th[data-column]')[view.at];
  heading?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

const stepPx = 16;

/** Along the headings: arrows move, Shift with them resizes, down leads to the column's filter, Escape to the rows. */
function moveInHead(type: string, heading: HTMLTableCellElement, press: KeyboardEvent): boolean {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[press.key];
  const field = heading.dataset['column'] ?? '';
  if (press.key === 'ArrowDown') on._etOpenColFilter(press, type, field);
  else if (press.key === 'Escape') heading.closest<HTMLElement>('[role=grid]')?.focus();
  else if (step && press.shiftKey) resizeBy(heading, type, field, step * stepPx);
  else if (step) {
    const next = step > 0 ? heading.nextElementSibling : heading.previousElementSibling;
    next?.querySelector<HTMLElement>('.name')?.focus();
  } else return false;
  return true;
}

/** Left and right choose the column that Enter and F2 work on; up from the first row leads to the headings. */
function moveInRows(view: GridView, grid: HTMLElement, press: KeyboardEvent): boolean {
  const { key } = press;
  const atTop = grid.querySelector('tr.current')?.getAttribute('aria-rowindex') === '1';
  if (key === 'ArrowRight') toColumn(view, view.at + 1);
  else if (key === 'ArrowLeft') toColumn(view, view.at - 1);
  else if (key === 'F2') currentCell(view, view.columns[view.at]?.key)?.click();
  else if (key === 'ArrowUp' && atTop) grid.querySelectorAll<HTMLElement>('th .name')[view.at]?.focus();
  else return false;
  return true;
}

export function moveInGrid(type: string, press: KeyboardEvent): void {
  const view = viewOf(type);
  const target = press.target as HTMLElement;
  if (!view || press.ctrlKey || press.metaKey || press.altKey) return;
  const heading = target.closest<HTMLTableCellElement>('th[data-column]');
  const done = heading ? moveInHead(type, heading, press) : target.role === 'grid' && moveInRows(view, target, press);
  if (!done) return;
  press.preventDefault();
  press.stopPropagation();
}
