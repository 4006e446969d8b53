import { attributes, type Call, html, type Html } from '../html.ts';
import { icon } from '../icons/icon.ts';
import { type RowsOptions, type RowsView, viewRows } from './rows-view.ts';
import { isWhole } from './selection.ts';
import { skeleton } from './waiting.ts';

export interface Column<Row> {
  key: string;
  label: string;
  /** In pixels; the space that is left stays free at the right. */
  width: number;
  /** As wide as the column becomes where there is room: those that lack most take most of it. */
  most?: number;
  /** Figures and dates stand at the end of their column. */
  end?: boolean;
  write(row: Row): unknown;
  sorted?: 'up' | 'down' | undefined;
  filtered?: boolean;
  /** A press on the column's name, which sorts. */
  press?: Call;
  /** Stands under the name, in a line of filters. */
  filter?: Html;
  /** The row's part of the largest value, from 0 to 1: thickens its line. */
  share?(row: Row): number;
  /** Stands after the name, such as a funnel to press. */
  after?: Html;
  /** The column that the keyboard is in: its cell in the current row is marked. */
  at?: boolean;
  /** Other attributes of the heading, and of a row's cell. */
  more?: Record<string, unknown>;
  cell?(row: Row): Record<string, unknown>;
}
export interface TableOptions<Row> extends RowsOptions<Row> {
  label: string;
  columns: Column<Row>[];
  /** What the first row says when there is none: a sentence and the next step. */
  empty: Html;
  rowHeight?: number;
  /** Other attributes of the box that ticks every row, of a row, and of its own box. */
  tickAll?: Record<string, unknown>;
  row?(row: Row): Record<string, unknown>;
  tick?(row: Row): Record<string, unknown>;
}

let made = 0;

function headMarks<Row>({ end, sorted, filtered }: Column<Row>): { class: string; 'aria-sort': string | undefined } {
  const order = { up: 'ascending', down: 'descending' };
  return {
    class: [end && 'r', sorted && 'sorted', filtered && 'filtered'].filter(Boolean).join(' '),
    'aria-sort': sorted && order[sorted],
  };
}

function nameOf<Row>({ label, sorted, filtered, after }: Column<Row>): Html {
  const name = sorted ? html`<span class="cut">${label}</span><span class="order"> ${sorted === 'up' ? '▲' : '▼'}</span>` : label;
  return html`${name}${filtered && !after && html`<span class="funnel">${icon('funnel', 12)}</span>`}`;
}

function headCell<Row>(column: Column<Row>): Html {
  const { key, press, more, after } = column;
  const name = press
    ? html`<button type="button" class="name" tabindex="-1" onclick="${press}">${nameOf(column)}</button>`
    : html`<span class="name">${nameOf(column)}</span>`;
  return html`<th${attributes({ ...headMarks(column), 'data-column': key, ...more })}>${name}${after}</th>`;
}

/** Shows how the columns are sorted and filtered now, without taking anything out of the user's hands. */
function markHead<Row>(head: HTMLElement, columns: Column<Row>[]): void {
  for (const [at, heading] of head.querySelectorAll('th[data-column]').entries()) {
    const column = columns[at];
    const name = heading.querySelector('.name');
    if (!column || !name) continue;
    const marks = headMarks(column);
    heading.className = marks.class;
    if (marks['aria-sort']) heading.setAttribute('aria-sort', marks['aria-sort']);
    else heading.removeAttribute('aria-sort');
    name.innerHTML = nameOf(column).text;
  }
}

function headOf<Row>({ columns, selected, tickAll }: TableOptions<Row>): Html {
  const tick = selected
    ? html`<th class="c0"><input type="checkbox" class="chk tick-all" tabindex="-1" aria-label="Select all"${attributes(tickAll ?? {})} /></th>`
    : html`<td class="c0 rest"></td>`;
  const filters = html`<tr class="filter"><td class="c0"></td>${columns.map(({ end, filter }) => html`<td class="${end ? 'r' : ''}">${filter}</td>`)}<td></td></tr>`;
  return html`<tr>${tick}${columns.map(headCell)}<td class="rest"></td></tr>${columns.some(({ filter }) => filter) && filters}`;
}

/** The first cell names its row, also for whoever comes to a button further on. */
function cell<Row>({ end, write, share, at, cell: more }: Column<Row>, place: number, row: Row, current: boolean): Html {
  const classes = [end && 'r', share && 'share', at && current && 'at'].filter(Boolean).join(' ');
  const own = { role: !place && 'rowheader', class: classes || undefined, style: share && `--f:${share(row)}`, ...more?.(row) };
  return html`<td${attributes(own)}>${write(row)}</td>`;
}

/** The property of a table that holds the width of one of its columns. */
export function widthName(at: number): string {
  return `--column-${at}`;
}

/** The widths are worked out by the style sheet, so that they follow the window. */
function widthsOf<Row>(columns: readonly Column<Row>[], before: number): string {
  const lacks = ({ width, most = width }: Column<Row>): number => Math.max(0, most - width);
  const taken = columns.reduce((sum, { width }) => sum + width, before);
  const lacking = columns.reduce((sum, column) => sum + lacks(column), 0);
  const widthOf = (column: Column<Row>): string =>
    lacks(column)
      ? `calc(${column.width}px + ${lacks(column)} * clamp(0px, (100cqw - ${taken}px - var(--inset)) / ${lacking}, 1px))`
      : `${column.width}px`;
  const widths = [`${before}px`, ...columns.map(widthOf)];
  const names = widths.map((_, at) => `var(${widthName(at)})`);
  return [...widths.map((width, at) => `${widthName(at)}:${width}`), `--columns:${names.join(' ')}`].join(';');
}

/** Beside the first column, a screen reader tells the cell that the keyboard is in, and not its row again. */
function tellCell(grid: HTMLElement): void {
  const cell = grid.querySelector<HTMLTableCellElement>('tr.current > td.at');
  if (!cell || cell.cellIndex < 2) return;
  cell.id = `${cell.parentElement?.id}-${cell.cellIndex}`;
  grid.setAttribute('aria-activedescendant', cell.id);
}

export interface TableView<Row> extends RowsView<Row> {
  columns(next: Column<Row>[]): void;
  /** The same columns, sorted or filtered otherwise: what is typed in the head stays. The rows follow with `show`. */
  marks(next: Column<Row>[]): void;
}

/** A table of any length: its names stay in view, its rows are drawn as they come into it. */
export function openTable<Row>(place: HTMLElement, options: TableOptions<Row>): TableView<Row> {
  let { columns } = options;
  const id = `table-${++made}`;
  const widths = (): string => widthsOf(columns, options.selected ? 52 : 24);
  place.classList.add('et');
  place.innerHTML =
    html`<table id="${id}" role="grid" tabindex="0" aria-label="${options.label}" aria-multiselectable="${Boolean(options.selected)}" style="${widths()}">
    <thead>${headOf(options)}</thead><tbody></tbody>
  </table><div class="${options.selected ? 'first beside-ticks' : 'first'}">${options.empty}</div>`.text;
  const find = (name: string): HTMLElement => place.querySelector(name) as HTMLElement;

  const view = viewRows(options, {
    scroller: place,
    grid: find('table'),
    body: find('tbody'),
    rowHeight: options.rowHeight ?? 32,
    space: '<tr aria-hidden="true"></tr>',
    writeRow(row, index, { current, ticked }) {
      const more = row && options.row?.(row);
      const classes = [more?.['class'], current && 'current', ticked && 'selected'].filter(Boolean).join(' ');
      const own = {
        id: `${id}-${index}`,
        'data-at': index,
        'aria-rowindex': index + 1,
        'aria-selected': options.selected && String(ticked),
        ...more,
        class: classes || undefined,
      };
      const tick =
        options.selected &&
        html`<input${attributes({ type: 'checkbox', class: 'chk row-tick', tabindex: -1, 'aria-label': 'Select', checked: ticked, ...(row && options.tick?.(row)) })} />`;
      const cells =
        row === undefined
          ? columns.map(() => html`<td>${skeleton(60)}</td>`)
          : columns.map((column, place) => cell(column, place, row, current));
      return html`<tr${attributes(own)}><td class="c0">${tick}</td>${cells}<td></td></tr>`;
    },
    drawn({ keys }, rows) {
      tellCell(find('table'));
      place.classList.toggle('blank', rows.count === 0);
      const all = place.querySelector<HTMLInputElement>('.tick-all');
      if (!all) return;
      all.checked = isWhole(rows, keys);
      all.classList.toggle('part', keys.size > 0 && !all.checked);
    },
  });
  place.querySelector('.tick-all')?.addEventListener('click', view.toggleAll);
  return {
    ...view,
    columns(next) {
      columns = next;
      find('table').style.cssText = widths();
      find('thead').innerHTML = headOf({ ...options, columns }).text;
      place.querySelector('.tick-all')?.addEventListener('click', view.toggleAll);
      view.redraw();
    },
    marks(next) {
      columns = next;
      markHead(find('thead'), columns);
    },
  };
}
