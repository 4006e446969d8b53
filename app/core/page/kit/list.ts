import { attributes, html, type Html } from '../html.ts';
import { type RowsOptions, type RowsView, viewRows } from './rows-view.ts';
import { waitingRows } from './waiting.ts';

export interface ListOptions<Row> extends RowsOptions<Row> {
  label: string;
  /** The content of a row, such as `row(…)` writes it. */
  write(row: Row, state: { current: boolean; ticked: boolean }): Html;
  empty: Html;
  rowHeight?: number;
}

let made = 0;

/** A list of any length that draws the rows in view; arrows move, Enter opens. */
export function openList<Row>(place: HTMLElement, options: ListOptions<Row>): RowsView<Row> {
  const id = `list-${++made}`;
  place.classList.add('rows');
  place.innerHTML =
    html`<div id="${id}" role="grid" tabindex="0" aria-label="${options.label}"></div><div hidden>${options.empty}</div>`.text;
  const [grid, none] = place.children as unknown as [HTMLElement, HTMLElement];
  const waiting = waitingRows({ rows: 1 });
  return viewRows(options, {
    scroller: place,
    grid,
    body: grid,
    rowHeight: options.rowHeight ?? 44,
    space: '<div aria-hidden="true"></div>',
    writeRow(row, index, state) {
      const classes = [state.current && 'current', state.ticked && 'selected'].filter(Boolean).join(' ');
      const own = {
        id: `${id}-${index}`,
        role: 'row',
        class: classes || undefined,
        'data-at': index,
        'aria-rowindex': index + 1,
        'aria-selected': options.selected && String(state.ticked),
      };
      return html`<div${attributes(own)}><div role="gridcell">${row === undefined ? waiting : options.write(row, state)}</div></div>`;
    },
    drawn(_, { count }) {
      none.hidden = count > 0;
    },
  });
}
