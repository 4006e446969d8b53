import { expect, test } from 'vitest';
import { comparePlaces, placeOf } from '../../shared/cell-order.ts';
import { inOrder, ranksOf } from './ranks.ts';

const mixed = [
  85,
  '1,250',
  9,
  '',
  null,
  '2026-08-14',
  '2024-11-30T10:00:00Z',
  'Beta 2',
  'Alpha 9',
  'alpha 10',
  'Ωmega',
  'ÿale',
  'ÿ',
  'Harbor Cold Storage',
  'harbor cold',
  'HARBOR COLD',
  -3,
  '+.5',
  '4/1/2025',
  'Ω',
];

test('rows stand as comparing each two would put them, in both directions, equal ones as they came', () => {
  const rows = Array.from({ length: 5000 }, (_, at) => ({ at, value: mixed[(at * 7919) % mixed.length] }));
  const different = rows.map(({ at, value }) => ({ at, value: typeof value === 'string' && at % 3 ? `${value}${at % 4001}` : value }));
  for (const list of [rows, different]) {
    const ranks = ranksOf(list, ({ value }) => value);
    for (const descending of [false, true]) {
      const expected = list.toSorted((a, b) => comparePlaces(placeOf(a.value), placeOf(b.value), descending));
      expect(Array.from(inOrder(ranks, descending), (at) => list[at])).toEqual(expected);
    }
  }
  expect(inOrder(ranksOf([], () => 1))).toHaveLength(0);
});
