import { expect, test } from 'vitest';
import { isHidden, makeShortcut, moveBefore, type NavItem } from './nav-item.ts';

test.each<[string, NavItem | null, boolean, boolean]>([
  ['no item', null, true, true],
  ['a plain item', { id: 'a' }, false, false],
  ['put away by a pack, whatever else it says', { id: 'a', packHidden: true, hidden: false }, true, true],
  ['a page of the header', { id: 'inbox' }, true, true],
  ['hidden everywhere', { id: 'a', hidden: true }, true, true],
  ['hidden in life mode', { id: 'a', hiddenLife: true }, false, true],
])('%s: hidden in work %s, in life %s', (_name, item, work, life) => {
  expect([isHidden(item, 'work'), isHidden(item, 'life')]).toEqual([work, life]);
});

const list = (): NavItem[] => [
  { id: 'a', bar: 'left' },
  { id: 'line', type: 'divider', bar: 'left' },
  { id: 'b', topbar: true, hidden: true },
  { id: 'c', bar: 'footer' },
];
const ids = (items: NavItem[]): string => items.map(({ id }) => id).join(' ');

test('a dropped item takes the place and the bar of the one it is dropped on', () => {
  const items = list();
  expect(moveBefore(items, 'b', 'c')).toBe(true);
  expect(ids(items)).toBe('a line b c');
  expect(items[2]).toEqual({ id: 'b', bar: 'footer', topbar: false, hidden: false });
});

test('what is dropped on a page of the header stands in the header, whatever bar all were once put on', () => {
  const items: NavItem[] = [{ id: 'inbox', bar: 'left' }, ...list()];
  moveBefore(items, 'c', 'inbox');
  expect(items[0]).toEqual({ id: 'c', bar: 'top', topbar: false, hidden: false });
});

test('a line is no target: the item goes to the end and keeps its bar', () => {
  const items = list();
  moveBefore(items, 'a', 'line');
  expect(ids(items)).toBe('line b c a');
  expect(items[3]).toEqual({ id: 'a', bar: 'left' });
});

test.each([
  ['a', 'a'],
  ['', 'a'],
  ['line', 'a'],
  ['nobody', 'a'],
])('dragging %j onto %j changes nothing', (dragged, target) => {
  const items = list();
  expect(moveBefore(items, dragged, target)).toBe(false);
  expect(items).toEqual(list());
});

test('a shortcut lands on the bar it was asked for, else on top as an icon', () => {
  const spec = { kind: 'link', label: 'Docs', url: 'https://docs.example' } as const;
  expect(makeShortcut(spec, 'right', 1)).toMatchObject({ bar: 'right', topbar: false, hidden: false, url: spec.url });
  expect(makeShortcut({ kind: 'app', label: 'Notes' }, 'middle', 36)).toMatchObject({
    id: expect.stringMatching(/^zvapp-10[a-z0-9]{3}$/),
    bar: 'top',
    topbar: true,
  });
});
