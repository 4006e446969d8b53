import { expect, test } from 'vitest';
import { _etIsNumeric, comparePlaces, placeOf } from './cell-order.ts';

function sorted(cells: unknown[], descending = false): unknown[] {
  return cells.toSorted((a, b) => comparePlaces(placeOf(a), placeOf(b), descending));
}

test('a comma parts thousands, never decimals', () => {
  const cells = ['1,250', '-12,34,567.5', '.5', '7', '12,5', '1,2345', ',', '1.2.3'];
  expect(cells.filter(_etIsNumeric)).toEqual(['1,250', '-12,34,567.5', '.5', '7']);
});

test('numbers come first in both directions; blanks, dates and names follow in order', () => {
  const cells = [85, '2026-08-14', '', '9', 'Älpha 9', '1,250', 'beta 2', '8/5/2026'];
  expect(sorted(cells)).toEqual(['9', 85, '1,250', '', '8/5/2026', '2026-08-14', 'Älpha 9', 'beta 2']);
  expect(sorted(cells, true)).toEqual(['1,250', 85, '9', 'beta 2', 'Älpha 9', '2026-08-14', '8/5/2026', '']);
});
