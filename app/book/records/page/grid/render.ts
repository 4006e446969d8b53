import { attributes, html } from '#core/page/html.ts';
import { openTable, waitingRows } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { commitBeforeScroll } from '../editing/cell-edit.ts';
import { activeFilters } from '../filters/active.ts';
import { syncFilterRow } from '../filters/filter-row.ts';
import { _qfCache, _qfLoad, _qfRestore, drawQuickFilters, patienceForQuickFilters } from '../filters/quick-filters.ts';
import { listLabel } from '../types.ts';
import { _getColumnConfig, type ColumnChoice } from './column-config.ts';
import { gridColumns, type GridColumn } from './columns.ts';
import { moveInGrid, openFromGrid } from './keyboard.ts';
import { sizeWithPage } from './scroll-region.ts';
import { selectionChanged } from './selection.ts';
import { sortedRows } from './sort.ts';
import {
  _entityRelFilter,
  _entityRenderOpts,
  _entityRows,
  _entitySelection,
  _entitySort,
  _etExportState,
  type GridOptions,
  idOf,
  selectionOf,
} from './state.ts';
import { drawToolbar, idsOf } from './toolbar.ts';
import { type GridView, keepView, viewOf } from './views.ts';

const rowsAwaited = 24;
const waitUnseenMs = 200;

/** The rows that the grid shows: those related to the chosen record, in its order. */
function shownRows({ type, rows, idField, onSort }: GridOptions): AnyRecord[] {
  const related = _entityRelFilter[type]?.ids;
  const left = related ? (rows ?? []).filter((row) => related.has(idOf(row, idField))) : (rows ?? []);
  return onSort ? left : sortedRows(type, left);
}

function layoutOf(columns: GridColumn[]): string {
  return JSON.stringify(columns.map(({ key, label, width, end }) => [key, label, width, end]));
}

/** The sort, the filters, the related record, and what is typed or chosen in the toolbar. */
function chosenBy({ type, colFilters = {} }: GridOptions): string {
  const filters = activeFilters(colFilters).map((field) => [field, colFilters[field]]);
  const own = `#et-toolbar-${CSS.escape(type)} .tools-own :is(input, select)`;
  const typed = Array.from(document.querySelectorAll<HTMLInputElement | HTMLSelectElement>(own), ({ value }) => value.trim());
  return JSON.stringify([_entitySort[type], filters, _entityRelFilter[type]?.targetId, typed.filter(Boolean)]);
}

function open(container: HTMLElement, options: GridOptions, columns: GridColumn[]): GridView {
  const { type } = options;
  container.classList.add('record-grid');
  container.innerHTML =
    html`<div${attributes({ id: idsOf[type]?.chips, class: 'chips', hidden: true })}></div><div class="tools" id="et-toolbar-${type}"></div><div></div>`.text;
  const place = container.lastElementChild as HTMLElement;
  const ticked = selectionOf(type);
  const table = openTable<AnyRecord>(place, {
    label: listLabel(type),
    columns,
    rows: { count: 0, at: () => undefined, key: ({ id }) => id },
    empty: options.empty ?? html`<span><b class="strong">Nothing here yet.</b></span>`,
    ticked,
    selected: () => selectionChanged(type),
    open: (row, how) => openFromGrid(type, row, how),
    tickAll: { id: `et-chk-all-${type}` },
    row: (row) => ({ class: 'body-row', 'data-type': type, 'data-id': idOf(row, options.idField) }),
    tick: () => ({ class: 'chk row-tick entity-row-chk', 'data-type': type }),
  });
  const view = { container, place, table, columns, layout: layoutOf(columns), at: 0, ticked, chosenBy: chosenBy(options) };
  keepView(type, view);
  place.addEventListener('keydown', (press) => moveInGrid(type, press), { capture: true });
  container.addEventListener('scroll', commitBeforeScroll, { capture: true, passive: true });
  return view;
}

/** Headings that did not change keep what the user is typing under them. */
function takeColumns(view: GridView, columns: GridColumn[]): void {
  const layout = layoutOf(columns);
  for (const [index, column] of columns.entries()) column.at = index === view.at;
  if (layout === view.layout) view.table.marks(columns);
  else view.table.columns(columns);
  Object.assign(view, { columns, layout });
}

/** Whoever ended a selection may have put another set in its place. */
function takeSelection(type: string, { ticked }: GridView): void {
  const now = selectionOf(type);
  if (now === ticked) return;
  ticked.clear();
  for (const id of now) ticked.add(id);
  _entitySelection[type] = ticked;
}

function draw(container: HTMLElement, options: GridOptions, config: ColumnChoice): void {
  const { type, idField } = options;
  const rows = shownRows(options);
  const columns = gridColumns(options, config.columns, new Set(config.readonlyFields), rows);
  const known = viewOf(type);
  const view = known?.container === container ? known : open(container, options, columns);
  if (view === known) takeColumns(view, columns);
  takeSelection(type, view);
  _entityRows[type] = rows;
  _etExportState[type] = { rows, idField: idField ?? 'id' };
  const isWaiting = options.rows === null;
  // What somebody looks for stands first, wherever they were in the list.
  const chosen = chosenBy(options);
  if (chosen !== view.chosenBy) view.place.scrollTop = 0;
  view.chosenBy = chosen;
  view.table.show({
    count: isWaiting ? rowsAwaited : rows.length,
    at: (index) => rows[index],
    key: (row) => idOf(row, idField),
  });
  container.ariaBusy = String(isWaiting);
  for (const one of [container.previousElementSibling, container]) one?.classList.toggle('first-start', options.isNew ?? false);
  const first = container.querySelector('.first');
  if (first && options.empty) rewrite(first, options.empty);
  syncFilterRow(container, options.colFilters);
  drawToolbar(container, options);
  if (view !== known) sizeWithPage(container);
}

/** While not even the columns are known. */
function showWaiting(containerId: string): void {
  const place = document.getElementById(containerId);
  if (place && !place.childElementCount) place.innerHTML = waitingRows({ rows: 12 }).text;
}

function noLongerThan(ms: number, work: Promise<unknown>): Promise<unknown> {
  return ms === Infinity ? work : Promise.race([work, new Promise((late) => setTimeout(late, ms))]);
}

/**
 * Draws the list of a type's records into its container, or draws it again. Without rows it shows that they are on
 * their way, and keeps those of before where there are some.
 */
export async function renderEntityTable(options: GridOptions): Promise<void> {
  const { type, containerId, enableColFilters } = options;
  _entityRenderOpts[type] = options;
  // The server counts what the quick filters leave: that can wait for the rows, unless one may have to come on.
  const patience = patienceForQuickFilters(type);
  const quick = enableColFilters && (options.rows || patience) ? _qfLoad(type) : undefined;
  const late = setTimeout(showWaiting, waitUnseenMs, containerId);
  const [config] = await Promise.all([_getColumnConfig(type), patience > 0 && quick && noLongerThan(patience, quick)]);
  clearTimeout(late);
  const container = document.getElementById(containerId);
  if (!container || _entityRenderOpts[type] !== options) return;
  // The filter that comes back draws the list itself.
  if (options.rows && _qfCache[type] && _qfRestore(type, _qfCache[type])) return;
  const hasRows = viewOf(type)?.container === container && (_entityRows[type]?.length ?? 0) > 0;
  if (options.rows || !hasRows) draw(container, options, config);
  else container.ariaBusy = 'true';
  if (quick && !_qfCache[type]) void quick.then((answer) => _qfRestore(type, answer) || drawQuickFilters(container, type));
}
