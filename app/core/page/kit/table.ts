import { attributes, type Call, html, type Html } from '../html.ts';
import { icon } from '../icons/icon.ts';
import { type RowsOptions, type RowsView, viewRows } from './rows-view.ts';
import { skeleton } from './waiting.ts';

export interface Column<Row> {
  key: string;
  label: string;
  /** In pixels; the space that is left stays free at the right. */
  width: number;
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
}
export interface TableOptions<Row> extends RowsOptions<Row> {
  label: string;
  columns: Column<Row>[];
  /** What the first row says when there is none: a sentence and the next step. */
  empty: Html;
  rowHeight?: number;
}

let made = 0;

function headCell<Row>(column: Column<Row>): Html {
  const { label, end, sorted, filtered, press } = column;
  const classes = [end && 'r', sorted && 'sorted', filtered && 'filtered'].filter(Boolean).join(' ');
  const own = { class: classes, 'data-column': column.key, 'aria-sort': sorted && (sorted === 'up' ? 'ascending' : 'descending') };
  const name = html`${label}${sorted && (sorted === 'up' ? ' ▲' : ' ▼')}${filtered && html`<span class="funnel">${icon('funnel', 12)}</span>`}`;
  return html`<th${attributes(own)}>${press ? html`<button type="button" tabindex="-1" onclick="${press}">${name}</button>` : name}</th>`;
}

function headOf<Row>({ columns, selected }: TableOptions<Row>): Html {
  const tick = selected
    ? html`<th class="c0"><input type="checkbox" class="chk tick-all" tabindex="-1" aria-label="Select all" /></th>`
    : html`<td class="c0 rest"></td>`;
  const filters = html`<tr class="filter"><td class="c0"></td>${columns.map(({ end, filter }) => html`<td class="${end ? 'r' : ''}">${filter}</td>`)}<td></td></tr>`;
  return html`<tr>${tick}${columns.map(headCell)}<td class="rest"></td></tr>${columns.some(({ filter }) => filter) && filters}`;
}

function cell<Row>({ end, write, share }: Column<Row>, row: Row): Html {
  const own = { class: [end && 'r', share && 'share'].filter(Boolean).join(' ') || undefined, style: share && `--f:${share(row)}` };
  return html`<td${attributes(own)}>${write(row)}</td>`;
}

/** A table of any length: its names stay in view, its rows are drawn as they come into it. */
export function openTable<Row>(place: HTMLElement, options: TableOptions<Row>): RowsView<Row> & { columns(next: Column<Row>[]): void } {
  let { columns } = options;
  const id = `table-${++made}`;
  const widths = (): Html =>
    html`<col style="width:${options.selected ? 52 : 24}px" />${columns.map(({ width }) => html`<col style="width:${width}px" />`)}<col />`;
  place.classList.add('et');
  place.innerHTML = html`<table id="${id}" role="grid" tabindex="0" aria-label="${options.label}" aria-multiselectable="${Boolean(options.selected)}">
    <colgroup>${widths()}</colgroup><thead>${headOf(options)}</thead><tbody></tbody>
  </table><div class="first">${options.empty}</div>`.text;
  const find = (name: string): HTMLElement => place.querySelector(name) as HTMLElement;

  const view = viewRows(options, {
    scroller: place,
    grid: find('table'),
    body: find('tbody'),
    rowHeight: options.rowHeight ?? 32,
    writeSpace: (height) => (height ? `<tr aria-hidden="true" style="height:${height}px"></tr>` : ''),
    writeRow(row, index, { current, ticked }) {
      const classes = [current && 'current', ticked && 'selected'].filter(Boolean).join(' ');
      const own = {
        id: `${id}-${index}`,
        class: classes || undefined,
        'data-at': index,
        'aria-rowindex': index + 1,
        'aria-selected': options.selected && String(ticked),
      };
      const tick = options.selected && html`<input type="checkbox" class="chk row-tick" tabindex="-1" aria-label="Select" ${ticked && 'checked'} />`;
      const cells = row === undefined ? columns.map(() => html`<td>${skeleton(60)}</td>`) : columns.map((column) => cell(column, row));
      return html`<tr${attributes(own)}><td class="c0">${tick}</td>${cells}<td></td></tr>`;
    },
    drawn({ keys }) {
      const total = Number(find('table').ariaRowCount);
      place.classList.toggle('blank', total === 0);
      const all = place.querySelector<HTMLInputElement>('.tick-all');
      if (!all) return;
      all.checked = total > 0 && keys.size >= total;
      all.classList.toggle('part', keys.size > 0 && !all.checked);
    },
  });
  place.querySelector('.tick-all')?.addEventListener('click', view.toggleAll);
  return {
    ...view,
    columns(next) {
      columns = next;
      find('colgroup').innerHTML = widths().text;
      find('thead').innerHTML = headOf({ ...options, columns }).text;
      place.querySelector('.tick-all')?.addEventListener('click', view.toggleAll);
      view.redraw();
    },
  };
}
