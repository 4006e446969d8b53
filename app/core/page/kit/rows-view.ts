import type { Html } from '../html.ts';
import { extendTo, keyAt, type Rows, type Selection, toggleAll, toggleRow } from './selection.ts';

export interface RowsOptions<Row> {
  rows: Rows<Row>;
  /** Runs on a click on a row and on Enter; buttons and links within the row keep their own clicks. */
  open?(row: Row, how: MouseEvent | KeyboardEvent): unknown;
  /** Told after each change of the ticked rows; without it rows can't be ticked. */
  selected?(keys: Set<string>): unknown;
}

/** What a table and a list give the view that scrolls them. */
export interface RowsParts<Row> {
  scroller: HTMLElement;
  /** Takes the focus; its rows follow by `aria-activedescendant`. */
  grid: HTMLElement;
  /** Holds the rows in view, between two spacers. */
  body: HTMLElement;
  rowHeight: number;
  writeRow(row: Row | undefined, index: number, state: { current: boolean; ticked: boolean }): Html;
  writeSpace(height: number): string;
  drawn?(selection: Selection): void;
}

export interface RowsView<Row> {
  /** Shows other rows, or the same ones in another order; what is ticked stays ticked. */
  show(rows: Rows<Row>): void;
  /** Draws the rows in view again, after some of them changed or arrived. */
  redraw(): void;
  /** Brings a row into view and makes it the current one. */
  goTo(index: number): void;
  selection: Set<string>;
  clearSelection(): void;
  toggleAll(): void;
}

/** Rows drawn beyond each edge, so that a turn of the wheel shows no gap. */
const spare = 12;
const own = 'a, button, input, select, textarea, label, [contenteditable]';

/** Draws only the rows in view, moves among them by keyboard and ticks them. */
export function viewRows<Row>(options: RowsOptions<Row>, parts: RowsParts<Row>): RowsView<Row> {
  const { scroller, grid, body, rowHeight } = parts;
  const selection: Selection = { keys: new Set(), anchor: 0 };
  let { rows } = options;
  let current = 0;
  let [from, to] = [0, 0];

  const inView = (): [first: number, last: number] => {
    const first = Math.floor(scroller.scrollTop / rowHeight);
    return [first, Math.min(rows.count, first + Math.ceil(scroller.clientHeight / rowHeight) + 1)];
  };

  function redraw(): void {
    const [first, last] = inView();
    [from, to] = [Math.max(0, first - spare), Math.min(rows.count, last + spare)];
    let text = parts.writeSpace(from * rowHeight);
    let missing = false;
    for (let index = from; index < to; index++) {
      const row = rows.at(index);
      missing ||= row === undefined;
      text += parts.writeRow(row, index, { current: index === current, ticked: row !== undefined && selection.keys.has(rows.key(row)) }).text;
    }
    body.innerHTML = text + parts.writeSpace((rows.count - to) * rowHeight);
    grid.ariaRowCount = String(rows.count);
    if (rows.count) grid.setAttribute('aria-activedescendant', `${grid.id}-${current}`);
    else grid.removeAttribute('aria-activedescendant');
    parts.drawn?.(selection);
    if (missing) rows.want?.(from, to);
  }

  function goTo(index: number): void {
    current = Math.max(0, Math.min(index, rows.count - 1));
    const head = grid.querySelector('thead')?.clientHeight ?? 0;
    const top = current * rowHeight;
    if (top < scroller.scrollTop) scroller.scrollTop = top;
    else if (top + rowHeight > scroller.scrollTop + scroller.clientHeight - head) scroller.scrollTop = top + rowHeight + head - scroller.clientHeight;
    redraw();
  }

  function changeSelection(change: () => void): void {
    if (!options.selected) return;
    change();
    redraw();
    options.selected(selection.keys);
  }

  const clearSelection = (): void => changeSelection(() => selection.keys.clear());
  const all = (): void => changeSelection(() => toggleAll(rows, selection));

  function press(key: KeyboardEvent): void {
    if (key.target !== grid) return;
    const page = Math.max(1, Math.floor(scroller.clientHeight / rowHeight) - 2);
    const steps: Record<string, number> = { ArrowDown: current + 1, ArrowUp: current - 1, PageDown: current + page, PageUp: current - page, Home: 0, End: rows.count - 1 };
    const step = steps[key.key];
    const row = rows.at(current);
    if (step !== undefined) {
      if (key.shiftKey) selection.anchor = selection.keys.size ? selection.anchor : current;
      goTo(step);
      if (key.shiftKey) changeSelection(() => extendTo(rows, selection, current));
    } else if (key.key === ' ') changeSelection(() => toggleRow(rows, selection, current));
    else if (key.key === 'a' && (key.metaKey || key.ctrlKey)) all();
    else if (key.key === 'Escape' && selection.keys.size) clearSelection();
    else if (key.key === 'Enter' && row) options.open?.(row, key);
    else return;
    key.preventDefault();
  }

  function click(pressed: MouseEvent): void {
    const target = pressed.target as Element;
    const index = Number(target.closest<HTMLElement>('[data-at]')?.dataset['at'] ?? -1);
    const row = rows.at(index);
    if (!row) return;
    const tick = target.closest('.row-tick');
    if (tick || (options.selected && (pressed.metaKey || pressed.ctrlKey || pressed.shiftKey))) {
      current = index;
      changeSelection(() => (pressed.shiftKey ? extendTo(rows, selection, index) : toggleRow(rows, selection, index)));
      grid.focus({ preventScroll: true });
    } else if (!target.closest(own)) {
      goTo(index);
      options.open?.(row, pressed);
    }
  }

  const scrolled = (): void => {
    const [first, last] = inView();
    if (first < from || last > to) redraw();
  };
  scroller.addEventListener('scroll', scrolled, { passive: true });
  new ResizeObserver(scrolled).observe(scroller);
  grid.addEventListener('keydown', press);
  body.addEventListener('click', click);
  redraw();
  return {
    show(next) {
      const key = keyAt(rows, current);
      rows = next;
      if (key === undefined || keyAt(rows, current) !== key) current = 0;
      redraw();
    },
    redraw,
    goTo,
    selection: selection.keys,
    clearSelection,
    toggleAll: all,
  };
}
