import { userEvent } from 'vitest/browser';
import { beforeEach, expect, test } from 'vitest';
import { openFrame } from '../testing.ts';
import { addToContextMenu } from '../context-menu.ts';
import { html, type Html } from '../html.ts';
import type { RowsView } from './rows-view.ts';
import { type Rows, rowsOf } from './selection.ts';
import { openList } from './list.ts';
import { type Column, openTable } from './table.ts';

interface Entry {
  id: string;
}
const entries = (count: number): Entry[] => Array.from({ length: count }, (_, at) => ({ id: `n${at}` }));
let place: HTMLElement;
let opened: string[];
let ticked: string[];

function open(rows: Rows<Entry>): RowsView<Entry> {
  return openTable(place, {
    label: 'Numbers',
    columns: [{ key: 'id', label: 'Number', width: 200, write: ({ id }) => html`<button type="button">${id}</button>` }],
    rows,
    empty: html`Nothing yet`,
    open: ({ id }) => opened.push(id),
    selected: (keys) => (ticked = [...keys]),
  });
}
const drawn = (): string[] => [...place.querySelectorAll<HTMLElement>('tbody button')].map((button) => button.textContent);
const current = (): string => place.querySelector<HTMLElement>('tr.current')?.textContent.trim() ?? '';
const scrolled = (): Promise<unknown> => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));

beforeEach(() => {
  openFrame();
  place = document.createElement('div');
  place.style.height = '320px';
  document.getElementById('pages')?.append(place);
  [opened, ticked] = [[], []];
});

test('of 100,000 rows only those in view are drawn, wherever one scrolls', async () => {
  open(rowsOf(entries(100_000)));
  expect(drawn().length).toBeLessThan(50);
  place.scrollTop = 50_000 * 32;
  await scrolled();
  expect(drawn()).toContain('n50000');
  const row = place.querySelector('[data-at="50000"]')?.getBoundingClientRect();
  expect(Math.round((row?.top ?? 0) - place.getBoundingClientRect().top)).toBe(place.querySelector('thead')?.clientHeight);
  place.scrollTop = 1e9;
  await scrolled();
  expect(drawn().at(-1)).toBe('n99999');
});

test('a list that is printed has all of its rows on paper, and those in view again afterwards', () => {
  open(rowsOf(entries(700)));
  const inView = drawn();
  dispatchEvent(new Event('beforeprint'));
  expect([drawn().length, drawn().at(-1)]).toEqual([700, 'n699']);
  dispatchEvent(new Event('afterprint'));
  expect(drawn()).toEqual(inView);
});

test('Tab leads to the buttons of the current row, and then out of the list', async () => {
  open(rowsOf(entries(20)));
  const after = place.appendChild(document.createElement('button'));
  const grid = place.querySelector<HTMLElement>('[role=grid]')!;
  for (const [keys, name] of [
    ['{ArrowDown}{ArrowDown}{Tab}', 'n2'],
    ['{Tab}', ''],
  ]) {
    if (name) grid.focus();
    await userEvent.keyboard(keys!);
    expect(document.activeElement?.textContent).toBe(name);
  }
  expect(document.activeElement).toBe(after);
  grid.focus();
  await userEvent.keyboard('{ArrowUp}{Tab}');
  expect(document.activeElement?.textContent).toBe('n1');
});

test('the keyboard moves, opens, ticks ranges and everything', async () => {
  open(rowsOf(entries(500)));
  place.querySelector<HTMLElement>('[role=grid]')?.focus();
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  expect(opened).toEqual(['n2']);
  await userEvent.keyboard(' {Shift>}{ArrowDown}{ArrowDown}{/Shift}');
  expect(ticked).toEqual(['n2', 'n3', 'n4']);
  await userEvent.keyboard('{End}');
  expect([current(), drawn().at(-1)]).toEqual(['n499', 'n499']);
  await userEvent.keyboard('{Control>}a{/Control}');
  expect(ticked).toHaveLength(500);
  await userEvent.keyboard('{Escape}{Home}{ArrowUp}');
  expect([ticked.length, current()]).toEqual([0, 'n0']);
});

test('the keyboard goes on at its row when others come, and at the next one when it goes', async () => {
  const all = entries(500);
  const view = open(rowsOf(all));
  place.querySelector<HTMLElement>('[role=grid]')?.focus();
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}');
  view.show(rowsOf([{ id: 'new' }, ...all]));
  expect(current()).toBe('n3');
  view.show(rowsOf(all.slice(4)));
  expect(current()).toBe('n8');
  await userEvent.keyboard('{End}');
  view.show(rowsOf(all.slice(4, -1)));
  expect(current()).toBe('n498');
  view.show(rowsOf(all.slice(0, 2)));
  expect(current()).toBe('n0');
});

test('whoever reads further down goes on reading the same rows when others come or go above them; at the top the new ones show', async () => {
  const all = entries(500);
  const view = open(rowsOf(all));
  const first = (): string => {
    const edge = place.getBoundingClientRect().top + (place.querySelector('thead')?.clientHeight ?? 0);
    const row = [...place.querySelectorAll('tbody [data-at]')].find((one) => one.getBoundingClientRect().bottom > edge + 1);
    return `${row?.textContent.trim()} ${Math.round(row!.getBoundingClientRect().top - edge)}`;
  };
  view.show(rowsOf([{ id: 'early' }, ...all]));
  expect(first()).toBe('early 0');
  place.scrollTop = 200 * 32 + 10;
  await scrolled();
  expect(first()).toBe('n199 -10');
  view.show(rowsOf([{ id: 'a' }, { id: 'b' }, { id: 'c' }, { id: 'early' }, ...all]));
  await scrolled();
  expect(first()).toBe('n199 -10');
  const imported = Array.from({ length: 5000 }, (_, at) => ({ id: `imported ${at}` }));
  view.show(rowsOf([...imported, ...all]));
  await scrolled();
  expect(first()).toBe('n199 -10');
  view.show(rowsOf(all.slice(20)));
  await scrolled();
  expect(first()).toBe('n199 -10');
  // The next one takes the place of a row that goes.
  view.show(rowsOf(all.slice(20).filter(({ id }) => id !== 'n199')));
  await scrolled();
  expect(first()).toBe('n200 -10');
  view.show(rowsOf(all.toReversed()));
  await scrolled();
  expect(place.scrollTop).toBe(179 * 32 + 10);
});

test('a click opens a row, a tick chooses it, and a button within has its own click', () => {
  const view = open(rowsOf(entries(9)));
  const click = (selector: string, init: MouseEventInit = {}): void =>
    void place.querySelector(selector)?.dispatchEvent(new MouseEvent('click', { bubbles: true, ...init }));
  click('[data-at="1"] button');
  expect(opened).toEqual([]);
  click('[data-at="1"] td:last-child');
  expect(opened).toEqual(['n1']);
  click('[data-at="2"] .row-tick');
  click('[data-at="5"] .row-tick', { shiftKey: true });
  expect(ticked).toEqual(['n2', 'n3', 'n4', 'n5']);
  view.show(rowsOf(entries(9).toReversed()));
  expect([...place.querySelectorAll('tr.selected')].map((row) => row.textContent.trim())).toEqual(['n5', 'n4', 'n3', 'n2']);
  click('.tick-all');
  expect(ticked).toHaveLength(9);
  click('.tick-all');
  expect(ticked).toHaveLength(0);
});

test('rows on their way keep their place, and an empty table says what comes next', () => {
  const wanted: number[][] = [];
  const here = new Map<number, Entry>();
  const view = open({ count: 40, at: (index) => here.get(index), key: ({ id }) => id, want: (from, to) => wanted.push([from, to]) });
  expect(place.querySelectorAll('tbody .skel').length).toBeGreaterThan(5);
  expect(wanted[0]?.[0]).toBe(0);
  entries(40).forEach((entry, at) => here.set(at, entry));
  view.redraw();
  expect(drawn()[0]).toBe('n0');
  view.show(rowsOf<Entry>([]));
  expect(place.querySelector('.first')?.checkVisibility()).toBe(true);
});

test('a list scrolls, opens and is empty in the same way', async () => {
  const view = openList(place, {
    label: 'Numbers',
    rows: rowsOf(entries(1000)),
    empty: html`Nothing yet`,
    write: ({ id }) => html`<p>${id}</p>`,
    open: ({ id }) => opened.push(id),
  });
  place.querySelector<HTMLElement>('[role=grid]')?.focus();
  await userEvent.keyboard('{End}{ArrowUp}{Enter}');
  expect(opened).toEqual(['n998']);
  expect(place.querySelectorAll('p').length).toBeLessThan(40);
  view.show(rowsOf<Entry>([]));
  expect(place.textContent.trim()).toBe('Nothing yet');
});

test('a button keeps the focus when its row is drawn anew; the list takes it when the row went', () => {
  let turn = 0;
  const write = ({ id }: Entry) => html`<button type="button" aria-label="${`More about ${id}`}">${turn}</button>`;
  const view = openList(place, { label: 'Numbers', rows: rowsOf(entries(3)), write, empty: html`Nothing yet` });
  place.querySelector<HTMLElement>('[aria-label="More about n1"]')?.focus();
  turn += 1;
  view.redraw();
  expect([document.activeElement?.ariaLabel, document.activeElement?.textContent]).toEqual(['More about n1', '1']);
  view.show(rowsOf(entries(1)));
  expect(document.activeElement?.role).toBe('grid');
});

test('a row that new ones push under the pointer is not pressed in place of another; the next that comes up is, by a press of its own', async () => {
  const list = open(rowsOf(entries(10)));
  const third = (): Element => place.querySelectorAll('tbody button')[2]!.closest('td')!;
  await userEvent.hover(third());
  list.show(rowsOf([{ id: 'new' }, ...entries(10)]));
  const press = (detail = 1): unknown => third().dispatchEvent(new MouseEvent('click', { bubbles: true, detail }));
  press();
  expect(opened).toEqual([]);
  await new Promise((done) => setTimeout(done, 450));
  press();
  await userEvent.hover(third());
  list.show(rowsOf(entries(10).slice(1)));
  press(2);
  expect(opened).toEqual(['n1']);
  press();
  expect(opened).toEqual(['n1', 'n3']);
});

test('a row that is drawn anew while the mouse holds it is opened, and no other that came into its place', async () => {
  const mails = ['Ann', 'Ben'].map((name) => ({ id: name, isRead: false }));
  const view = openList(place, {
    label: 'Mails',
    rows: rowsOf(mails),
    write: ({ id, isRead }) => html`${id} ${!isRead && 'new'}`,
    empty: html`Nothing yet`,
    open: ({ id }) => opened.push(id),
  });
  const point = (type: string): unknown =>
    place.querySelector('[data-at="0"] [role=gridcell]')?.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  const hold = async (...after: typeof mails): Promise<void> => {
    point('pointerdown');
    view.show(rowsOf(after));
    point('pointerup');
    await scrolled();
  };
  await hold({ id: 'Ann', isRead: true }, { id: 'Ben', isRead: false });
  expect(opened).toEqual(['Ann']);
  await hold({ id: 'Ben', isRead: false });
  expect(opened).toEqual(['Ann']);
});

test('a screen reader tells a row by its words, and beside the first column the cell that the keyboard is in', () => {
  const columns = (at: number): Column<Entry>[] => [
    { key: 'id', label: 'Number', width: 200, at: at === 0, write: ({ id }) => html`<b>${id}</b><button aria-label="Delete"></button>` },
    { key: 'city', label: 'City', width: 200, at: at === 1, write: ({ id }) => `Oslo ${id}` },
  ];
  const view = openTable(place, { label: 'Numbers', columns: columns(0), rows: rowsOf(entries(3)), empty: html``, selected: () => {} });
  const told = (): Element | null =>
    document.getElementById(place.querySelector('[role=grid]')?.getAttribute('aria-activedescendant') ?? '');
  view.goTo(1);
  expect(told()?.ariaLabel).toBe('n1 Oslo n1');
  view.columns(columns(1));
  expect(told()?.outerHTML).toContain('>Oslo n1</td>');
});

test('the menu key opens the menu of the row that the keyboard is in', () => {
  const pressed: (string | undefined)[] = [];
  addToContextMenu(({ target }) => (pressed.push(target.closest<HTMLElement>('[data-name]')?.dataset['name']), []));
  const write = ({ id }: Entry): Html => html`<div data-name="${id}">${id}</div>`;
  const view = openList(place, { label: 'Numbers', rows: rowsOf(entries(3)), empty: html``, write });
  view.goTo(2);
  const grid = place.querySelector('[role=grid]');
  grid?.dispatchEvent(new PointerEvent('contextmenu', { button: -1, bubbles: true }));
  grid?.dispatchEvent(new PointerEvent('contextmenu', { button: 2, bubbles: true }));
  expect(pressed).toEqual(['n2', undefined]);
});
