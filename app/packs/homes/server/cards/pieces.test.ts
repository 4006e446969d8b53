import { expect, test } from 'vitest';
import { _drRatingsFrom, _liIcon, _liRing, LI_PAL_ZONE } from './pieces.ts';

test('a gauge fills by its value, and stays empty without one', () => {
  const circles = (html: string): number => html.split('<circle').length - 1;
  expect(circles(_liRing(LI_PAL_ZONE, { max: 10, text: '?', label: 'Air' }))).toBe(1);
  const full = _liRing(LI_PAL_ZONE, { value: 12, max: 10, text: '12345', label: '<b>' });
  expect([
    circles(full),
    full.includes('stroke-dasharray="163.4 0.0"'),
    full.includes('font-size:12px'),
    full.includes('&lt;b&gt;'),
  ]).toEqual([2, true, true, true]);
  expect(_liIcon('no such')).toMatch(/><\/svg>$/);
});

test('a model’s ratings are read in our order, and what is no level is left out', () => {
  const ratings = {
    resale: { level: 4 },
    condition: { level: '2', why: ' kept \n up ' },
    price: { level: 1 },
    other: { level: 1 },
    competition: { level: 2.4 },
    room: 3,
  };
  expect(_drRatingsFrom({ ratings })).toMatchObject([
    { key: 'price', level: 1, why: '' },
    { key: 'condition', level: 2, word: 'Kept up', why: 'kept up' },
    { key: 'competition', level: 2, word: 'Some interest' },
  ]);
  expect(_drRatingsFrom(null)).toEqual([]);
});
