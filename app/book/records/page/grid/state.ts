import { keep, kept } from '#core/page/kept.ts';
import type { Html } from '#core/page/html.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { ColumnFilter, ColumnFilters } from '../../shared/column-filter.ts';
import type { Sort } from '../../shared/saved-view.ts';

/** Draws a cell from its value and the whole row. */
export type Formatter = (value: unknown, row: AnyRecord) => Html;
export type Formatters = { readonly [field: string]: Formatter };

/** What a grid is drawn from. The last ones of each type are kept, so that any control can draw its grid again. */
export interface GridOptions {
  /** The element that the grid is drawn into. */
  containerId: string;
  /** Names the grid: one of each type is on the page at a time. */
  type: string;
  /** Cut by the caller's column filters already; null while they are on their way. */
  rows: AnyRecord[] | null;
  loadingMessage?: string;
  /** The field that tells a row from others; `id` when absent. */
  idField?: string;
  /** Every row that its columns' filters choose from, whatever they leave now. */
  source?(): AnyRecord[];
  /** The caller's own object, which only the caller changes. */
  colFilters?: ColumnFilters;
  enableColFilters?: boolean;
  /** Null takes the column's filter away. */
  onColFilterChange?(field: string, filter: ColumnFilter | null): unknown;
  /** With it the caller puts the rows in order and draws again. */
  onSort?(field: string, dir: Sort['dir']): unknown;
  /** The pointer or the keyboard is at a column's heading or filter: what that needs can be made ready. */
  onApproach?(field: string): unknown;
  onSelectionChange?(ids: Set<string>): unknown;
  formatters?: Formatters;
  /** What columns say beside the value that is stored: their filters find rows by either. */
  says?: { readonly [field: string]: (row: AnyRecord) => string };
  /** The fields with a formatter of the caller's that can be edited in their cells all the same. */
  editable?: readonly string[];
  /** Runs when a row is opened; without it the record's own page opens. */
  onOpen?(row: AnyRecord): unknown;
  /** What an empty list says and offers. */
  empty?: Html;
  /** There is nothing to filter or choose from yet: the list shows its first step alone. */
  isNew?: boolean;
  /** Stands first in the toolbar while nothing is ticked, such as a search. */
  tools?: Html;
}

export interface RelatedFilter {
  targetId: string;
  targetType: string;
  targetLabel: string;
  ids: Set<string>;
}

type ByType<Value> = { [type: string]: Value };

export const _entityRenderOpts: ByType<GridOptions> = {};
/** The rows that a grid shows. */
export const _entityRows: ByType<AnyRecord[]> = {};
/** Every row of the type, whatever the filters say, where they are known. */
export const _entityFullRows: ByType<AnyRecord[]> = {};
export const _entitySelection: ByType<Set<string>> = {};
export const _entityRelFilter: ByType<RelatedFilter> = {};
/** What an export or a map takes when nothing is ticked. */
export const _etExportState: ByType<{ rows: AnyRecord[]; idField: string }> = {};

/** Counts the values that were changed in place, by type: an order found before one may not hold any more. */
export const changesInPlace: ByType<number> = {};

const sortsKey = 'zv_et_sort';
export const _entitySort: ByType<Sort> = readSorts();

function readSorts(): ByType<Sort> {
  try {
    return { ...(JSON.parse(kept(sortsKey) ?? '{}') as ByType<Sort>) };
  } catch {
    return {};
  }
}

/** Keeps the sort of a type for the next start of the app. Another window may have sorted other types since. */
export function _persistEntitySort(type: string): void {
  keep(sortsKey, JSON.stringify({ ...readSorts(), [type]: _entitySort[type] }));
}

export function idOf(row: AnyRecord, idField = 'id'): string {
  return String(row[idField] ?? row.id ?? '');
}

/** The ticked ids of a type; whoever ends a selection may put another set in its place. */
export function selectionOf(type: string): Set<string> {
  return (_entitySelection[type] ??= new Set());
}
