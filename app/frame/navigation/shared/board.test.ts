import { expect, test } from 'vitest';
import { moveTo, sectionOf, showAgain } from './board.ts';
import type { NavItem } from './nav-item.ts';

const put = (item: NavItem, section: Parameters<typeof moveTo>[2], mode: 'work' | 'life' = 'work'): NavItem => {
  moveTo([item], 0, section, null, mode);
  return item;
};

test('what a drop into a section makes of an item', () => {
  expect(put({ id: 'config' }, 'hidden')).toEqual({ id: 'config' });
  expect(put({ id: 'a' }, 'hidden', 'life')).toEqual({ id: 'a', hidden: true });
  expect(put({ id: 'a', topbar: true, hidden: true }, 'hidden', 'life')).toEqual({ id: 'a', topbar: true, hidden: true, hiddenLife: true });
  expect(put({ id: 'a', packHidden: true, hiddenWork: true, hidden: true }, 'menu:footer')).toEqual({
    id: 'a',
    bar: 'footer',
    topbar: false,
    hidden: false,
    hiddenWork: false,
    packShown: true,
  });
  expect(put({ id: 'a' }, 'icons')).toMatchObject({ topbar: true, hidden: true, packShown: true });
  expect(put({ id: 'line', type: 'divider', bar: 'left' }, 'icons')).toEqual({ id: 'line', type: 'divider', bar: 'left' });
  expect(put({ id: 'line', type: 'divider', bar: 'left' }, 'menu:right')).toEqual({ id: 'line', type: 'divider', bar: 'right' });
});

test('an item dropped on a card comes before it when moved up and after it when moved down', () => {
  const items = ['a', 'b', 'c'].map((id): NavItem => ({ id }));
  moveTo(items, 0, 'menu:top', 1, 'work');
  expect(items.map(({ id }) => id)).toEqual(['b', 'a', 'c']);
  moveTo(items, 2, 'menu:top', 0, 'work');
  expect(items.map(({ id }) => id)).toEqual(['c', 'b', 'a']);
});

test('what the tray gives back shows at its place again, and no pack takes it away', () => {
  const icon: NavItem = { id: 'a', topbar: true, hidden: true, hiddenWork: true };
  const page: NavItem = { id: 'b', bar: 'left', packHidden: true, hidden: true };
  expect([icon, page].map((item) => sectionOf(item, 'work'))).toEqual(['hidden', 'hidden']);
  for (const item of [icon, page]) showAgain(item, 'work');
  expect([icon, page].map((item) => sectionOf(item, 'work'))).toEqual(['icons', 'menu:left']);
  expect(page).not.toHaveProperty('packHidden');
});
