/** The five columns: how wide each is, what happens while a divider is dragged, and what tells that one is out of sight. */
import { gliding } from '#core/page/gliding.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { followDrag } from '#core/page/follow-drag.ts';
import { keep, kept } from '#core/page/kept.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';

interface Column {
  id: string;
  name: string;
  /** The width that it has until the user gives it one; the last column's is fixed. */
  wanted: number;
  floor: number;
  storedUnder?: string;
}
const columns: readonly Column[] = [
  { id: 'ddCol1', name: 'Companies', wanted: 200, floor: 120, storedUnder: 'zovira_dd_c1' },
  { id: 'ddCol2', name: 'Sections', wanted: 150, floor: 100, storedUnder: 'zovira_dd_c2' },
  { id: 'ddCol3', name: 'Content', wanted: 300, floor: 180, storedUnder: 'zovira_dd_c3' },
  { id: 'ddCol4', name: 'Details', wanted: 300, floor: 180, storedUnder: 'zovira_dd_c4' },
  { id: 'ddCol5', name: 'Actions', wanted: 280, floor: 150 },
];
const leastRoom = 200;
const narrowest = 60;

const elementOf = ({ id }: Column): HTMLElement | null => document.getElementById(id);
const row = (): HTMLElement | null => document.getElementById('ddRow');

function savedWidth({ storedUnder, wanted }: Column): number {
  return Number((storedUnder && kept(storedUnder)) || wanted) || wanted;
}

export function columnsHtml(): Html {
  const divider = ({ id, name, wanted }: Column): Html => {
    const own = {
      class: 'dd-divider',
      role: 'separator',
      tabindex: 0,
      'aria-orientation': 'vertical',
      'aria-label': `Width of ${name}`,
      'aria-valuenow': wanted,
      'data-of': id,
    };
    return html`<div${attributes(own)}></div>`;
  };
  const one = (column: Column, at: number): Html =>
    html`<section id="${column.id}" class="dd-col" aria-label="${column.name}"></section>${at < columns.length - 1 && divider(column)}`;
  return html`<div id="ddRow">${columns.map(one)}</div>`;
}

function spacingOf(element: HTMLElement): number {
  const { paddingLeft, paddingRight, borderLeftWidth } = getComputedStyle(element);
  return [paddingLeft, paddingRight, borderLeftWidth].reduce((sum, length) => sum + (parseFloat(length) || 0), 0);
}

/** The widths of all columns for a room; the one that is held keeps what it has. */
export function widthsFor(room: number, wanted: readonly number[], floors: readonly number[], held: number): number[] {
  const sum = (list: readonly number[]): number => list.reduce((all, one) => all + one, 0);
  const least = floors.map((floor, at) => (at === held ? wanted[at]! : floor));
  const [most, lowest] = [sum(wanted), sum(least)];
  if (most <= room) {
    const last = held === wanted.length - 1 ? held - 1 : wanted.length - 1;
    return wanted.map((width, at) => (at === last ? width + room - most : width));
  }
  if (lowest >= room) return [...least];
  return wanted.map((width, at) => (at === held ? width : least[at]! + ((width - least[at]!) * (room - lowest)) / (most - lowest)));
}

/** What the columns make room for: the account's brief, the editor of a zone in the details, or the composer in the last column. */
let guest: 'brief' | 'zone' | 'composer' | '' = '';
const forZone = 260;

function moreFor(column: Column): number {
  if (guest === 'brief' && column === columns[2]) return columns[3]!.wanted + 12;
  return guest === 'zone' && column === columns[3] ? forZone : 0;
}

function hold(element: HTMLElement, width: number): void {
  Object.assign(element.style, { flex: `0 0 ${Math.max(narrowest, Math.round(width))}px`, minWidth: '0', maxWidth: 'none' });
}

function makeRoomForComposer(): void {
  const [third, fourth, fifth] = columns.slice(2).map(elementOf);
  for (const element of [third, fourth]) if (element) hold(element, 180);
  if (fifth) fifth.style.flex = '3 1 560px';
}

/** Fits the columns to the row. The one that is being dragged is held still, and the others give way. */
export function _ddFitWidths(heldId?: string): void {
  const place = row();
  const shown = columns.filter((column) => elementOf(column)?.hidden === false);
  if (!place || !columns.every(elementOf)) return;
  const spacing = shown.reduce((sum, column) => sum + spacingOf(elementOf(column)!), 0);
  const room = place.clientWidth - spacing - 10;
  if (room < leastRoom) return;
  const held = shown.findIndex(({ id }) => id === heldId);
  const wanted = shown.map((column, at) => {
    return (at === held && Math.round(elementOf(column)!.offsetWidth)) || savedWidth(column) + moreFor(column);
  });
  const widths = widthsFor(
    room,
    wanted,
    shown.map(({ floor }) => floor),
    held,
  );
  for (const [at, column] of shown.entries()) {
    hold(elementOf(column)!, widths[at]!);
    place.querySelector(`.dd-divider[data-of=${column.id}]`)?.setAttribute('aria-valuenow', String(Math.round(widths[at]!)));
  }
  if (guest === 'composer') makeRoomForComposer();
  _ddScrollHint();
}

function host(next: typeof guest): void {
  if (next === guest) return;
  guest = next;
  const besides = document.querySelectorAll<HTMLElement>('#ddCol4, .dd-divider:is([data-of=ddCol3], [data-of=ddCol4])');
  for (const element of besides) element.hidden = guest === 'brief';
  _ddFitWidths();
}

/** An account's brief reads best wide: while it is open, the content takes the room of the details. */
export function _ddBriefWide(on: boolean): void {
  if (on || guest === 'brief') host(on ? 'brief' : '');
}

export function widenForZone(on: boolean): void {
  if (on || guest === 'zone') host(on ? 'zone' : '');
}

/** Gives the last column the room while a mail is written there, or takes it back. */
export function _ddComposeExpand(on: boolean): void {
  if (on || guest === 'composer') host(on ? 'composer' : '');
}

const behindEdge = 4;

/** Names the columns that are past the window's edge and leads to them, for nothing else tells that they are there. */
export function _ddScrollHint(): void {
  const [place, chip] = [row(), document.getElementById('ddScrollHint')];
  if (!place) return;
  const edge = place.getBoundingClientRect().right + behindEdge;
  const away = columns.filter((column) => (elementOf(column)?.getBoundingClientRect().right ?? 0) > edge);
  const isAtEnd = place.scrollLeft + place.clientWidth >= place.scrollWidth - behindEdge;
  if (place.scrollWidth - place.clientWidth <= 8 || (!away.length && isAtEnd)) return chip?.remove();
  const words = away.length
    ? `${away.length} column${away.length === 1 ? '' : 's'} off-screen: ${away.map(({ name }) => name).join(', ')}  →`
    : '←  back to the start';
  const title = away.length
    ? 'This window is too narrow for all five columns. Click to scroll to them, or widen the window / drag a divider.'
    : 'Scroll back to the first column.';
  const made =
    chip ??
    Object.assign(document.createElement('button'), { id: 'ddScrollHint', type: 'button', className: 'btn small line', onclick: follow });
  if (made.textContent !== words) Object.assign(made, { textContent: words, title });
  made.dataset['to'] = away.length ? 'end' : 'start';
  if (!chip) document.getElementById('ddHeader')?.after(made);
}

function follow(this: HTMLElement): void {
  const place = row();
  place?.scrollTo({ left: this.dataset['to'] === 'end' ? place.scrollWidth : 0, behavior: gliding() });
  setTimeout(_ddScrollHint, 420);
}

function storeWidth(id: string): void {
  const column = columns.find((one) => one.id === id);
  const width = column && elementOf(column)?.offsetWidth;
  if (column?.storedUnder && width) keep(column.storedUnder, String(width));
}

function setWidth(id: string, width: number): void {
  const element = document.getElementById(id);
  if (element) hold(element, width);
  _ddFitWidths(id);
}

function drag(press: PointerEvent): void {
  const { of: id = '' } = (press.currentTarget as HTMLElement).dataset;
  const start = document.getElementById(id)?.offsetWidth ?? 0;
  followDrag(press, { cursor: 'col-resize', move: (x) => setWidth(id, start + _zvZfix(x)), end: () => storeWidth(id) });
}

function moveByKey(press: KeyboardEvent): void {
  const { of: id = '' } = (press.currentTarget as HTMLElement).dataset;
  const step = { ArrowLeft: -16, ArrowRight: 16 }[press.key];
  if (!step) return;
  press.preventDefault();
  setWidth(id, (document.getElementById(id)?.offsetWidth ?? 0) + step);
  storeWidth(id);
}

const resized = new ResizeObserver(() => requestAnimationFrame(() => _ddFitWidths()));

/** Brings the columns to life that were just drawn. */
export function watchColumns(): void {
  const place = row();
  if (!place) return;
  guest = '';
  for (const divider of place.querySelectorAll<HTMLElement>('.dd-divider')) {
    divider.addEventListener('pointerdown', drag);
    divider.addEventListener('keydown', moveByKey);
  }
  place.addEventListener('scroll', _ddScrollHint, { passive: true });
  resized.disconnect();
  resized.observe(place);
  _ddFitWidths();
}
