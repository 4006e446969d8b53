import { call, event } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon, type Column } from '#core/page/kit.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _etIsNumeric } from '../../shared/cell-order.ts';
import { _rowVal } from '../../shared/cell-value.ts';
import { _cfActive } from '../../shared/column-filter.ts';
import type { Column as StoredColumn } from '../../shared/columns.ts';
import { holdsMore } from '../../shared/typed-like.ts';
import { cellWriter, rawText } from '../cells/cell.ts';
import { isFigure, kindOf, type ColumnKind } from '../cells/column-kind.ts';
import { nameCell, nameField } from '../cells/name-cell.ts';
import { filterControls } from '../filters/filter-row.ts';
import { _fmKindOf } from '../fields/declared.ts';
import { _entityFullRows, _entitySort, type GridOptions } from './state.ts';
import { storedWidths } from './widths.ts';

/** The width of a column that nobody has touched: what it holds may need more room, or less. */
const usualWidth = 140;
const roomOf: { readonly [field: string]: number } = {
  companyName: 228,
  name: 228,
  accountTeam: 224,
  company: 190,
  stage: 164,
  companyIndustry: 160,
  url: 200,
  companyUrl: 200,
  // A recent day is followed by how long ago it was.
  createdAt: 150,
};
const roomOfAddress = 200;
const isAddress = (key: string): boolean => /(mail|website|url)$/i.test(key);
const roomOfKind: { readonly [Kind in ColumnKind]: number } = { text: usualWidth, currency: 122, number: 100, percent: 90, date: 100 };

/** What a heading takes of a letter, and what stands beside its words. */
const [letter, besideWords, longestHeading] = [6.2, 30, 190];

function widthOf({ key, label, width }: StoredColumn, kind: ColumnKind): number {
  if (width && width !== usualWidth) return width;
  if (Object.hasOwn(roomOf, key)) return roomOf[key] ?? usualWidth;
  if (isAddress(key)) return roomOfAddress;
  return Math.max(roomOfKind[kind], Math.min(longestHeading, Math.round(label.length * letter + besideWords)));
}

/** Names and addresses are the first to be cut: they take most of the room that a wide window leaves. */
function mostOf(key: string, kind: ColumnKind, width: number): number {
  if (kind !== 'text') return width;
  return Math.round(width * (isAddress(key) || Object.hasOwn(roomOf, key) ? 1.5 : 1.15));
}

export interface GridColumn extends Column<AnyRecord> {
  kind: ColumnKind;
  /** A press on its cells edits them. */
  editable: boolean;
}

function headAttributes(type: string, { key, label }: StoredColumn): Record<string, unknown> {
  return {
    'data-type': type,
    title: `${label} · ${key} · click to sort · drag to reorder · right-click for options`,
    draggable: 'true',
    ondragstart: call('_etHdrDragStart', event, type, key),
    ondragover: call('_etHdrDragOver', event),
    ondragleave: call('_etHdrDragLeave', event),
    ondrop: call('_etHdrDrop', event, type, key),
    onpointerenter: call('_etApproach', type, key),
    oncontextmenu: call('_etHeaderContextMenu', event, type, key),
  };
}

function headControls(type: string, key: string, hasFilters: boolean): Html {
  const funnel = html`<button type="button" class="funnel" title="Filter this column" aria-label="Filter this column" tabindex="-1"
    onclick="${call('_etOpenColFilter', event, type, key)}">${icon('funnel', 12)}</button>`;
  const edge = html`<span class="edge" title="Drag to resize" aria-hidden="true" onpointerdown="${call('_etColResizeStart', event, type, key)}"></span>`;
  return html`${hasFilters && funnel}${edge}`;
}

/** Each row's part of the largest figure, for the column that the grid is sorted by. */
function shareOf(key: string, rows: readonly AnyRecord[]): Column<AnyRecord>['share'] {
  const numberOf = (row: AnyRecord | undefined): number => (_etIsNumeric(row?.[key]) ? Number(String(row?.[key]).replaceAll(',', '')) : 0);
  const largest = Math.max(numberOf(rows[0]), numberOf(rows.findLast((row) => _etIsNumeric(row[key]))));
  return largest > 0 ? (row) => Math.max(0, numberOf(row) / largest) : undefined;
}

/** The columns that a grid shows, as the table draws them. */
export function gridColumns(
  options: GridOptions,
  stored: readonly StoredColumn[],
  readonly: ReadonlySet<string>,
  rows: readonly AnyRecord[],
): GridColumn[] {
  const { type, enableColFilters = false, colFilters = {}, formatters, editable: opened = [] } = options;
  const visible = stored.filter((column) => column.visible);
  const widths = storedWidths(type);
  const sort = _entitySort[type];
  const named = nameField(visible.map(({ key }) => key));
  // Not by the rows that the filters leave: the headings would change under what is being typed there.
  const all = _entityFullRows[type] ?? options.rows ?? [];
  return visible.map((column) => {
    const { key, label } = column;
    const declared = _fmKindOf(type, key);
    const kind = kindOf(key, all, declared);
    const isName = key === named && !formatters?.[key];
    const sorted = sort?.field === key ? (sort.dir === 'desc' ? 'down' : 'up') : undefined;
    const share = sorted && (kind === 'currency' || kind === 'number') ? shareOf(key, rows) : undefined;
    const width = widthOf(column, kind);
    const editable = !isName && !readonly.has(key) && (!formatters?.[key] || opened.includes(key));
    return {
      key,
      label: label || key,
      kind,
      editable,
      width: widths[key] ?? width,
      most: widths[key] ?? mostOf(key, kind, width),
      end: isFigure(kind),
      sorted,
      filtered: enableColFilters && _cfActive(colFilters[key]),
      press: call('_etSortBy', type, key),
      more: headAttributes(type, column),
      after: headControls(type, key, enableColFilters),
      ...(enableColFilters && { filter: filterControls(type, key, label, kind) }),
      ...(share && { share }),
      write: isName ? nameCell(type, key) : cellWriter(key, kind, formatters, declared),
      ...(editable && { cell: (row) => (holdsMore(_rowVal(row, key)) ? {} : { 'data-field': key, 'data-raw': rawText(row, key) }) }),
    };
  });
}
