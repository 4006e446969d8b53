import { focusable, rememberFocus } from '../focus-again.ts';
import { latinKey } from '../latin-key.ts';
import type { Html } from '../html.ts';
import { type DrawnRows, makeDrawnRows } from './drawn-rows.ts';
import { ignorePresses } from '../pushed-rows.ts';
import { showLatePictures } from './portrait.ts';
import { extendTo, keyAt, type Rows, type Selection, toggleAll, toggleRow } from './selection.ts';

export interface RowsOptions<Row> {
  rows: Rows<Row>;
  /** Runs on a click on a row and on Enter; buttons and links within the row keep their own clicks. */
  open?(row: Row, how: MouseEvent | KeyboardEvent): unknown;
  /** Told after each change of the ticked rows; without it rows can't be ticked. */
  selected?(keys: Set<string>): unknown;
  /** The keys of the ticked rows, where they are kept by whoever opens the list. */
  ticked?: Set<string>;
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
  /** An element that takes the room of the rows that are not drawn. */
  space: string;
  drawn?(selection: Selection, rows: Rows<unknown>): void;
}

export interface RowsView<Row> {
  /** Shows other rows, or the same ones in another order; what is ticked stays ticked, and the keyboard goes on where it was. */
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
/** Rows by which a list moves before it draws those that come next: a few in each frame, and never many in one. */
const step = 2;
const own = 'a, button, input, select, textarea, label, [contenteditable]';

/** A view as it stands: what it shows, where the user is, and which rows are drawn. */
interface View<Row> {
  options: RowsOptions<Row>;
  parts: RowsParts<Row>;
  rows: Rows<Row>;
  selection: Selection;
  current: number;
  /** Where the scroller stood, and how tall it was, when it was last looked at. To ask it anew has the whole page laid out. */
  top: number;
  height: number;
  from: number;
  to: number;
  drawn: DrawnRows;
  /** Runs once the rows have stood still. */
  stands: ReturnType<typeof setTimeout> | undefined;
}

function measure<Row>(view: View<Row>): void {
  const { scrollTop, clientHeight } = view.parts.scroller;
  // A list on a page that is out of sight keeps its rows for the way back.
  if (clientHeight) Object.assign(view, { top: scrollTop, height: clientHeight });
}

function inView<Row>({ parts, rows, top, height }: View<Row>): [first: number, last: number] {
  // Of a list that became shorter, the browser shows the end.
  const first = Math.max(0, Math.min(Math.floor(top / parts.rowHeight), rows.count - Math.floor(height / parts.rowHeight)));
  return [first, Math.min(rows.count, first + Math.ceil(height / parts.rowHeight) + 1)];
}

const stillMs = 100;

/** To load the pictures of rows that fly by would hold the list up. */
function standStill<Row>(view: View<Row>): void {
  clearTimeout(view.stands);
  view.stands = setTimeout(() => showLatePictures(view.parts.body), stillMs);
}

/** Whether a button or a line within a row has the focus, which would go with its row. */
function isInRow({ body, grid }: { body: HTMLElement; grid: HTMLElement }): boolean {
  const focused = document.activeElement;
  return focused !== grid && body.contains(focused);
}

/** With `keep` the rows that stand there already stay as they are. */
function redraw<Row>(view: View<Row>, keep = false): void {
  const { parts, rows, selection, current, drawn } = view;
  const { grid, rowHeight } = parts;
  const [first, last] = inView(view);
  const [from, to] = ([view.from, view.to] = [Math.max(0, first - spare), Math.min(rows.count, last + spare)]);
  let missing = false;
  const write = (index: number): string => {
    const row = rows.at(index);
    missing ||= row === undefined;
    return parts.writeRow(row, index, { current: index === current, ticked: row !== undefined && selection.keys.has(rows.key(row)) }).text;
  };
  const focusAgain = isInRow(parts) ? rememberFocus() : undefined;
  drawn.draw(from, to, write, keep);
  leadTab(view);
  if (focusAgain && document.activeElement === document.body) {
    focusAgain(parts.body);
    if (document.activeElement === document.body) grid.focus({ preventScroll: true });
  }
  standStill(view);
  drawn.space(from * rowHeight, (rows.count - to) * rowHeight);
  if (missing) rows.want?.(from, to);
  if (keep) return;
  grid.ariaRowCount = String(rows.count);
  tellCurrent(view);
  parts.drawn?.(selection, rows as Rows<unknown>);
}

/** The controls that Tab passes by for now. */
const passedBy = new WeakSet<HTMLElement>();

/** Tab leads to what can be done with the current row, and not through that of all the others. */
function leadTab<Row>({ parts, current }: View<Row>): void {
  for (const row of parts.body.querySelectorAll<HTMLElement>(':scope > [data-at]')) {
    const isCurrent = Number(row.dataset['at']) === current;
    for (const control of row.querySelectorAll<HTMLElement>(focusable)) {
      if (isCurrent && passedBy.delete(control)) control.tabIndex = 0;
      if (isCurrent || control.tabIndex < 0) continue;
      passedBy.add(control);
      control.tabIndex = -1;
    }
  }
}

/** What a part of a row says, without its boxes to tick and the buttons that show an icon alone. */
function wordsOf(part: Node): string {
  if (!(part instanceof Element)) return part.textContent ?? '';
  if (part.matches('[aria-hidden=true], [hidden], input, select')) return '';
  return part.role === 'img' ? (part.ariaLabel ?? '') : [...part.childNodes].map(wordsOf).join(' ');
}

/** Names the row that the keyboard is in as what a screen reader tells: its words, and not each time all that could be done with it. */
function tellCurrent<Row>({ parts, rows, current }: View<Row>): void {
  const { grid, body } = parts;
  const row = body.querySelector(`[data-at="${current}"]`);
  if (!rows.count || !row) return grid.removeAttribute('aria-activedescendant');
  row.ariaLabel = wordsOf(row).replaceAll(/\s+/g, ' ').trim() || null;
  grid.setAttribute('aria-activedescendant', row.id);
}

function goTo<Row>(view: View<Row>, index: number): void {
  const { scroller, grid, rowHeight } = view.parts;
  view.current = Math.max(0, Math.min(index, view.rows.count - 1));
  const head = grid.querySelector('thead')?.clientHeight ?? 0;
  const top = view.current * rowHeight;
  const lowest = top + rowHeight + head - scroller.clientHeight;
  scroller.scrollTop = Math.min(top, Math.max(lowest, scroller.scrollTop));
  measure(view);
  redraw(view);
}

function select<Row>(view: View<Row>, change: (rows: Rows<Row>, selection: Selection, index: number) => void): void {
  const { options, rows, selection, current } = view;
  if (!options.selected) return;
  change(rows, selection, current);
  redraw(view);
  options.selected(selection.keys);
}

function clear<Row>(_: Rows<Row>, selection: Selection): void {
  selection.keys.clear();
}

/** Where a key leads from the current row; undefined for keys that don't move. */
function target<Row>({ parts, rows, current }: View<Row>, key: string): number | undefined {
  const page = Math.max(1, Math.floor(parts.scroller.clientHeight / parts.rowHeight) - 2);
  const places: Record<string, number> = {
    ArrowDown: current + 1,
    ArrowUp: current - 1,
    PageDown: current + page,
    PageUp: current - page,
    Home: 0,
    End: rows.count - 1,
  };
  return places[key];
}

function move<Row>(view: View<Row>, index: number, extend: boolean): void {
  const { selection, current } = view;
  if (extend && !selection.keys.size) selection.anchor = current;
  goTo(view, index);
  if (extend) select(view, extendTo);
}

function press<Row>(view: View<Row>, pressed: KeyboardEvent): void {
  const { options, rows, selection, current, parts } = view;
  if (pressed.target !== parts.grid) return;
  const { key } = pressed;
  const index = target(view, key);
  const row = rows.at(current);
  if (index !== undefined) move(view, index, pressed.shiftKey);
  else if (key === ' ') select(view, toggleRow);
  else if (latinKey(pressed) === 'a' && (pressed.metaKey || pressed.ctrlKey)) select(view, toggleAll);
  else if (key === 'Escape' && selection.keys.size) select(view, clear);
  else if (key === 'Enter' && row) options.open?.(row, pressed);
  else return;
  pressed.preventDefault();
}

function click<Row>(view: View<Row>, pressed: MouseEvent): void {
  const { options, parts, rows } = view;
  const pointed = pressed.target as Element;
  const index = Number(pointed.closest<HTMLElement>('[data-at]')?.dataset['at'] ?? -1);
  const row = rows.at(index);
  if (!row) return;
  if (pointed.closest('.row-tick') || (options.selected && (pressed.metaKey || pressed.ctrlKey || pressed.shiftKey))) {
    view.current = index;
    select(view, pressed.shiftKey ? extendTo : toggleRow);
    parts.grid.focus({ preventScroll: true });
  } else if (!pointed.closest(own)) {
    goTo(view, index);
    options.open?.(row, pressed);
  }
}

/** Browsers drop the click on a row that is drawn anew while the mouse holds it. The row gets it all the same. */
function keepPresses<Row>(view: View<Row>): void {
  const { body } = view.parts;
  const rowOf = ({ target }: Event): { element: HTMLElement; key: string | undefined } | undefined => {
    const element = (target as Element).closest<HTMLElement>('[data-at]');
    return element ? { element, key: keyAt(view.rows, Number(element.dataset['at'])) } : undefined;
  };
  let held: ReturnType<typeof rowOf>;
  body.addEventListener('pointerdown', (pressed) => (held = pressed.button === 0 ? rowOf(pressed) : undefined));
  body.addEventListener('pointerup', (pressed) => {
    const [before, now] = [held, rowOf(pressed)];
    held = undefined;
    if (before && now && !before.element.isConnected && before.key === now.key) setTimeout(() => click(view, pressed));
  });
}

/** Where somebody who was at the row of this key goes on: there, as long as it is in view, else at what took its place. */
function nextPlace<Row>(view: View<Row>, key: string | undefined): number {
  const { rows, current, parts } = view;
  if (keyAt(rows, current) === key || (!current && document.activeElement !== parts.grid)) return current;
  const [first, last] = inView(view);
  for (let index = first; index < last; index++) if (keyAt(rows, index) === key) return index;
  return current < first || current > last ? first : Math.max(first, Math.min(current, last - 1));
}

/** An import may bring thousands of rows at once; to look for one among more takes too long. */
const farthestMove = 10_000;

/** By how many places the rows in view moved, as others came or went above them. Whoever is at the top waits for what comes there. */
function pushedBy<Row>({ rows, parts, top }: View<Row>, before: Rows<Row>): number {
  const first = Math.floor(top / parts.rowHeight);
  const [key, next] = [keyAt(before, first), keyAt(before, first + 1)];
  if (!first || key === undefined) return 0;
  for (let far = 0; far <= Math.min(farthestMove, Math.max(rows.count, before.count)); far++)
    for (const by of [far, -far]) if (keyAt(rows, first + by) === key) return keyAt(rows, first + by + 1) === next ? by : 0;
  return 0;
}

function show<Row>(view: View<Row>, rows: Rows<Row>): void {
  const { rows: before, parts } = view;
  const key = keyAt(before, view.current);
  const pointed = Number(parts.body.querySelector<HTMLElement>('[data-at]:hover')?.dataset['at'] ?? -1);
  view.rows = rows;
  measure(view);
  const pushed = pushedBy(view, before);
  view.top += pushed * parts.rowHeight;
  view.current = nextPlace(view, key);
  redraw(view);
  // Whoever reads further down goes on reading the same rows.
  if (pushed) parts.scroller.scrollTop = view.top;
  if (pointed >= 0 && keyAt(rows, pointed + pushed) !== keyAt(before, pointed)) ignorePresses(parts.body, rows.count < before.count);
}

/** More than this would hold the window up before it prints. */
const mostOnPaper = 2000;
/** How to draw each list for paper, and for the window again. */
const printing = new WeakMap<Element, Record<'beforeprint' | 'afterprint', () => void>>();

for (const moment of ['beforeprint', 'afterprint'] as const)
  addEventListener(moment, () => {
    for (const grid of document.querySelectorAll('[role=grid]')) if (grid.checkVisibility()) printing.get(grid)?.[moment]();
  });

/** Paper can't be scrolled, so a list has all of its rows there. */
function drawAll<Row>(view: View<Row>): void {
  Object.assign(view, { top: 0, height: Math.min(view.rows.count, mostOnPaper) * view.parts.rowHeight });
  redraw(view);
}

/** Draws only the rows in view, moves among them by keyboard and ticks them. */
export function viewRows<Row>(options: RowsOptions<Row>, parts: RowsParts<Row>): RowsView<Row> {
  const view: View<Row> = {
    options,
    parts,
    rows: options.rows,
    selection: { keys: options.ticked ?? new Set(), anchor: 0 },
    current: 0,
    top: 0,
    height: 0,
    from: 0,
    to: 0,
    drawn: makeDrawnRows(parts.body, parts.space),
    stands: undefined,
  };
  const scrolled = (): void => {
    measure(view);
    const [first, last] = inView(view);
    const moved = Math.abs(Math.max(0, first - spare) - view.from);
    if (moved >= step || last > view.to) redraw(view, true);
    else standStill(view);
  };
  parts.scroller.addEventListener('scroll', scrolled, { passive: true });
  new ResizeObserver(scrolled).observe(parts.scroller);
  parts.grid.addEventListener('keydown', (pressed) => press(view, pressed));
  parts.body.addEventListener('click', (pressed) => click(view, pressed));
  keepPresses(view);
  const drawInView = (): void => {
    measure(view);
    redraw(view);
  };
  printing.set(parts.grid, { beforeprint: () => drawAll(view), afterprint: drawInView });
  drawInView();
  return {
    show: (rows) => show(view, rows),
    redraw: () => redraw(view),
    goTo: (index) => goTo(view, index),
    selection: view.selection.keys,
    clearSelection: () => select(view, clear),
    toggleAll: () => select(view, toggleAll),
  };
}
