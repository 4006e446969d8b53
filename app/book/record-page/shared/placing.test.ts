import { expect, test } from 'vitest';
import { _lmClampWidth, _lmEnsureXY, _lmPushDown, _lmSettleUp, _layoutResolveOverlaps } from './placing.ts';
import { _lmPos, _lmRect } from './grid.ts';
import type { LayoutEntry } from './layout.ts';

/** `a 1,1 6x2` is a card `a` at column 1 and row 1, 6 wide and 2 high; without a cell it has none yet. */
function board(...cards: string[]): LayoutEntry[] {
  return cards.map((text) => {
    const [type = '', ...rest] = text.split(' ');
    const [x, y] =
      rest
        .find((one) => one.includes(','))
        ?.split(',')
        .map(Number) ?? [];
    const [w, h] =
      rest
        .find((one) => one.includes('x'))
        ?.split('x')
        .map(Number) ?? [];
    return { type, enabled: true, ...(x && { x, y: y ?? 0 }), ...(w && { w, h: h ?? 1 }) };
  });
}

function cells(cards: LayoutEntry[]): string {
  return cards.map(({ type, x, y }) => `${type} ${x ?? 0},${y ?? 0}`).join('  ');
}

test.each([
  [
    'a page that was never arranged is packed in the order of its cards',
    ['a 12x2', 'b 6x3', 'c 6x3', 'd 12x2', 'e 6x2', 'f 6x2'],
    'a 1,1  b 1,3  c 7,3  d 1,6  e 1,8  f 7,8',
  ],
  [
    'new cards go below all others, never into a gap',
    ['a 1,1 6x2', 'b 1,6 12x2', 'new 12x3', 'next 6x1'],
    'a 1,1  b 1,6  new 1,8  next 1,11',
  ],
])('%s', (_, cards, after) => {
  const list = board(...cards);
  expect(_lmEnsureXY(list, '')).toBe(true);
  expect(cells(list)).toBe(after);
  expect(_lmEnsureXY(list, '')).toBe(false);
});

test('a card that grows pushes those below it straight down; what it frees is closed upwards', () => {
  const list = board('top 1,1 6x4', 'below 1,3 6x2', 'last 1,5 12x1', 'beside 7,1 6x2');
  _lmPushDown(list, list[0]!, '');
  expect(cells(list)).toBe('top 1,1  below 1,5  last 1,7  beside 7,1');
  list[0]!.h = 1;
  expect(_lmSettleUp(list, '')).toBe(2);
  expect(cells(list)).toBe('top 1,1  below 1,2  last 1,4  beside 7,1');
});

test.each([
  ['up to the card beside it', ['a 1,1 4x2', 'b 7,2 6x1'], 9, 6],
  ['past one that stands lower', ['a 1,1 4x2', 'b 7,3 6x1'], 9, 9],
  ['to the last column', ['a 10,1 2x1'], 6, 3],
])('a card widens %s', (_, cards, asked, given) => {
  const list = board(...cards);
  expect(_lmClampWidth(list, list[0]!, '', asked)).toBe(given);
});

test('no card is stored under another: the lower one moves down, with the width it is drawn at', () => {
  const list = board('a 7,8 6x4', 'b 7,8 6x4', 'free 1,20 3x1', 'whole 1,30', 'hidden 5,30 2x1', 'none 3x1');
  expect(_layoutResolveOverlaps(list)).toEqual([
    { type: 'b', page: 'pg_main', from: 8, to: 12 },
    { type: 'hidden', page: 'pg_main', from: 30, to: 31 },
  ]);
  expect(cells(list)).toBe('a 7,8  b 7,12  free 1,20  whole 1,30  hidden 5,31  none 0,0');
  const off = board('a 1,1 6x1', 'b 1,1 6x1').map((card, at) => ({ ...card, enabled: at === 0 }));
  expect(_layoutResolveOverlaps(off)).toEqual([]);
});

test('a card has a cell of its own on each page where it shows as well', () => {
  const card: LayoutEntry = { type: 'notes', page: 'one', x: 3, y: 4, w: 20, alsoPages: ['two'], pos: { two: { x: 5, y: 6 } } };
  expect([_lmPos(card), _lmPos(card, 'one'), _lmPos(card, 'two'), _lmPos(card, 'three')]).toEqual([
    { x: 3, y: 4 },
    { x: 3, y: 4 },
    { x: 5, y: 6 },
    { x: 0, y: 0 },
  ]);
  expect(_lmRect(card)).toEqual({ x: 1, y: 4, w: 12, h: 1, x2: 13, y2: 5 });
});
