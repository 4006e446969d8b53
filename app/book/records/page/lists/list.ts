import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { isTableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import type { FiscalStart } from '#book/deals/shared/fiscal-quarters.ts';
import { isWalled } from '#mail/filing/shared/sides.ts';
import { fiscalYearStart } from '#team/dashboard/shared/config.ts';
import type { ColumnFilters } from '../../shared/column-filter.ts';
import { namesQuarter, withQuarters } from '../../shared/quarter-filter.ts';
import { _activeCellEdit, type CellEdit } from '../editing/cell-edit.ts';
import { countAgain } from '../filters/quick-filters.ts';
import { _getColumnConfig } from '../grid/column-config.ts';
import { renderEntityTable } from '../grid/render.ts';
import {
  _entityFullRows,
  _entityRenderOpts,
  _entityRows,
  _entitySort,
  changesInPlace,
  idOf,
  type Formatters,
  type GridOptions,
  selectionOf,
} from '../grid/state.ts';
import { outdate, readRows } from '../rows/held-rows.ts';
import { allElsewhere } from './head.ts';
import { listFields } from './list-fields.ts';
import { filtersOf, replaceFilters } from './list-filters.ts';
import { type ListRows, makeListRows, type RowTest, type UsualOrder } from './list-rows.ts';
import { ofThisSide, readSides } from './sides.ts';

/** A page that lists the records of one type. */
export interface List {
  type: string;
  containerId: string;
  loadingMessage: string;
  /** Tells the records that have no place in this list, whatever it is filtered by. */
  belongs?(): RowTest;
  /** Leaves rows out beside the filters of the columns. */
  keeps?(): RowTest;
  /** Lets go of what `keeps` holds of the controls in `tools`, which were emptied. */
  forget?(): void;
  /** Reads what `keeps` goes by, each time the records are read. */
  readBeside?(): Promise<void>;
  /** Adds to each record, once it is read, what other screens expect of it. */
  complete?(row: AnyRecord): void;
  usual?: UsualOrder;
  formatters?: Formatters;
  says?: GridOptions['says'];
  editable?: readonly string[];
  tools?: Html;
  /** What the list says when it has no rows at all, and when the filters leave none. */
  empty: Html;
  noMatch: Html;
  onOpen?(row: AnyRecord): unknown;
}

interface Loaded {
  list: List;
  rows: AnyRecord[] | null;
  shows: ListRows;
  /** Whether the rows stand as they did when the list was opened, whatever was counted since. */
  isKept: boolean;
  /** The number of values changed in place when the rows were last put in order. */
  changes: number;
  /** How often the rows were asked for, and which of the answers stands. */
  asked: number;
  taken: number;
}
const loaded = new Map<string, Loaded>();

/** What the wall between work and life parts has its own list on either side. */
function onOneSide(list: List): List {
  const { type, belongs, readBeside } = list;
  if (!isWalled(type)) return list;
  return {
    ...list,
    belongs() {
      const [isHere, isListed] = [ofThisSide(type), belongs?.()];
      return (row) => isHere(row) && (isListed?.(row) ?? true);
    },
    readBeside: async () => void (await Promise.all([readSides(), readBeside?.()])),
  };
}

export function addList(list: List): void {
  loaded.set(list.type, {
    list: onOneSide(list),
    rows: null,
    shows: makeListRows(list.type, []),
    isKept: false,
    changes: 0,
    asked: 0,
    taken: 0,
  });
}

/** Every row of a type's list, whatever its filters say. */
export function allRows(type: string): AnyRecord[] {
  return loaded.get(type)?.rows ?? [];
}

/** The order in which all rows stand now; new ones follow. */
function orderNow({ shows }: Loaded): UsualOrder {
  const places = new Map(shows.show(undefined, {}).map(({ id }, at) => [id, at]));
  return { valueOf: ({ id }) => places.get(id) ?? places.size };
}

function takeRows(state: Loaded, rows: AnyRecord[], isOpened = false): void {
  const { type, usual, says } = state.list;
  const isKept = Boolean(usual?.isCounted && state.rows && !isOpened);
  const shows = makeListRows(type, rows, isKept ? orderNow(state) : usual, says);
  Object.assign(state, { rows, shows, isKept, changes: changesInPlace[type] ?? 0 });
  _entityFullRows[type] = rows;
  // No act reaches a record that is gone.
  const ticked = selectionOf(type);
  if (!ticked.size) return;
  const there = new Set(rows.map(({ id }) => id));
  for (const id of ticked) if (!there.has(id)) ticked.delete(id);
}

/** When the company's year begins, once a filter has asked for it. */
let year: FiscalStart | undefined;

/** The whole list is put in order once, so that a filter only has to leave rows out. */
function shownRows(state: Loaded): AnyRecord[] | null {
  const { list, rows } = state;
  const { type } = list;
  if (!rows) return null;
  if (state.changes !== (changesInPlace[type] ?? 0)) takeRows(state, rows);
  const [belongs, keeps] = [list.belongs?.(), list.keeps?.()];
  return state.shows.show(
    _entitySort[type],
    withQuarters(filtersOf(type), () => year),
    (row) => (belongs?.(row) ?? true) && (keeps?.(row) ?? true),
  );
}

/** Filters, sorts and draws a type's list from the rows that are here. */
export async function drawList(type: string): Promise<void> {
  const state = loaded.get(type);
  if (!state) return;
  if (namesQuarter(filtersOf(type))) {
    const answer = await ask(fiscalYearStart, {});
    if (answer.ok) year = answer;
  }
  const { list, rows } = state;
  const shown = shownRows(state);
  const isElsewhere = !shown?.length && isWalled(type) && Boolean(rows?.length) && !rows?.some(ofThisSide(type));
  await renderEntityTable({
    ...list,
    rows: shown,
    source: () => (list.belongs ? (state.rows ?? []).filter(list.belongs()) : (state.rows ?? [])),
    colFilters: filtersOf(type),
    enableColFilters: true,
    empty: isElsewhere ? allElsewhere(type) : rows?.length ? list.noMatch : list.empty,
    isNew: rows?.length === 0,
    onApproach: (field) => requestIdleCallback(() => state.shows.prepare(field)),
    onSort: () => void drawOrLoad(type),
    onColFilterChange(field, filter) {
      const now = filtersOf(type);
      if (filter === null) delete now[field];
      else now[field] = filter;
      return drawOrLoad(type);
    },
  });
  on._updateClearFiltersBtn(type);
}

const read = new Map<string, ReadonlySet<string>>();

async function fieldsFor(type: TableName): Promise<string[]> {
  const { columns } = await _getColumnConfig(type);
  const shown = columns.filter(({ visible }) => visible).map(({ key }) => key);
  const sort = _entitySort[type];
  return [...new Set([...shown, ...listFields(type), ...Object.keys(filtersOf(type)), ...(sort ? [sort.field] : [])])];
}

/** Reads the rows again when the list now needs a field that they were read without. */
async function drawOrLoad(type: string): Promise<void> {
  const needed = isTableName(type) ? await fieldsFor(type) : [];
  if (needed.every((field) => read.get(type)?.has(field))) await drawList(type);
  else await loadList(type);
}

const editPauseMs = 300;
/** Rows that are drawn anew would close a cell that was opened while they were read. */
async function untilCellIsLeft(type: string, before: CellEdit | null): Promise<void> {
  const isEdited = (): boolean => _activeCellEdit?.type === type && _activeCellEdit !== before && _activeCellEdit.cell.checkVisibility();
  while (isEdited()) await new Promise((resolve) => setTimeout(resolve, editPauseMs));
}

/** Reads a type's records and draws its list, as it is opened or while it shows. Throws what the server says when it can't be read. */
export async function loadList(type: string, isOpened = false): Promise<void> {
  const state = loaded.get(type);
  if (!state || !isTableName(type)) return;
  if (!state.rows) void drawList(type);
  const edited = _activeCellEdit;
  const fields = await fieldsFor(type);
  const own = ++state.asked;
  const changes = changesInPlace[type];
  const [rows] = await Promise.all([readRows(type, fields), state.list.readBeside?.()]);
  await untilCellIsLeft(type, edited);
  // An answer that was overtaken tells what was.
  if (own < state.taken) return;
  // What was typed into a cell meanwhile may be missing in it.
  if (rows !== state.rows && changes !== changesInPlace[type]) {
    outdate(type);
    return loadList(type, isOpened);
  }
  state.taken = own;
  read.set(type, new Set(fields));
  if (rows !== state.rows) {
    if (state.rows) void countAgain(type);
    if (state.list.complete) rows.forEach(state.list.complete);
    takeRows(state, rows, isOpened);
  } else if (isOpened && state.isKept) takeRows(state, rows, true);
  await drawList(type);
}

/** A list rests this many times as long as its last reading took, so that a stream of writes costs a large one little. */
const rest = 20;
/** What changed shows after this long, however slow the computer is. */
const longestRest = 10_000;
const refreshes = new Map<string, { nextAt: number; timer?: ReturnType<typeof setTimeout>; isHeld?: boolean }>();

/** Whoever began to type in the list while it rested is not interrupted: the change waits with all other news. */
function refreshRested(type: string): void {
  if (on._zvDataBusy()) on._zvDataChanged({ [type]: 1 });
  else void refreshList(type);
}

/** Reads a list again because its records changed: at once, or when it has rested. */
export async function refreshList(type: string): Promise<void> {
  const state = refreshes.get(type) ?? { nextAt: 0 };
  refreshes.set(type, state);
  const began = performance.now();
  clearTimeout(state.timer);
  if (state.isHeld) return;
  // What is read while a cell is being edited would be old once it shows.
  const wait = Math.max(state.nextAt - began, _activeCellEdit?.type === type ? editPauseMs : 0);
  if (wait > 0) {
    state.timer = setTimeout(() => refreshRested(type), wait);
    return;
  }
  if (isTableName(type)) outdate(type);
  await loadList(type);
  const now = performance.now();
  state.nextAt = now + Math.min((now - began) * rest, longestRest);
}

/** Does work that keeps a list right by itself; the list is read again once it is done, and not for each of its steps. */
export async function withoutRefresh<Result>(type: string, work: () => Promise<Result>): Promise<Result> {
  const state = refreshes.get(type) ?? { nextAt: 0 };
  refreshes.set(type, state);
  state.isHeld = true;
  return work().finally(() => {
    state.isHeld = false;
    if (loaded.has(type)) void refreshList(type);
  });
}

/** Draws a type's grid anew after its columns changed, whoever owns it. */
export async function drawAgain(type: string): Promise<void> {
  const options = _entityRenderOpts[type];
  if (loaded.has(type)) await drawOrLoad(type);
  else if (options) await renderEntityTable(options);
}

export function hasList(type: string): boolean {
  return loaded.has(type);
}

export function listOf(type: string): List {
  const state = loaded.get(type);
  if (!state) throw new Error(`${type} has no list`);
  return state.list;
}

/** All rows of a type with some more fields than its list shows. */
export async function rowsWith(type: string, fields: readonly string[]): Promise<AnyRecord[]> {
  if (!isTableName(type) || !loaded.has(type)) return _entityRows[type] ?? [];
  return readRows(type, [...(await fieldsFor(type)), ...fields]);
}

/** Takes records that are gone out of a type's grid, whoever owns it. */
export function dropRows(type: string, ids: ReadonlySet<string>): void {
  const state = loaded.get(type);
  const options = _entityRenderOpts[type];
  if (options?.rows && options.containerId !== state?.list.containerId)
    return void renderEntityTable({ ...options, rows: options.rows.filter((row) => !ids.has(idOf(row, options.idField))) });
  if (!state?.rows) return;
  takeRows(
    state,
    state.rows.filter(({ id }) => !ids.has(id)),
  );
  void drawList(type);
}

function emptySearch(type: string): void {
  const own = document.querySelectorAll<HTMLInputElement | HTMLSelectElement>(
    `#et-toolbar-${CSS.escape(type)} .tools-own :is(input, select)`,
  );
  for (const control of own) control.value = '';
  loaded.get(type)?.list.forget?.();
}

/** Filters that another screen has set lead to all that they leave, whatever was searched for before. */
export function meetNewFilters(type: string): void {
  const drawn = _entityRenderOpts[type]?.colFilters;
  if (drawn && drawn !== filtersOf(type)) emptySearch(type);
}

/** Takes other filters in place of these and of the search, and draws the list with them. */
export async function filterList(type: string, filters: ColumnFilters): Promise<void> {
  emptySearch(type);
  replaceFilters(type, filters);
  await drawOrLoad(type);
}
