import { expect, test } from 'vitest';
import { _geoParseLoc, nearness } from './location.ts';

test.each([
  ['Austin, TX 78701', 'Austin', 'TX'],
  ['123 Main St, New York, NY', 'New York', 'NY'],
  ['Salt Lake City UT', 'Salt Lake City', 'UT'],
  ['12 High St, Bath', 'Bath', ''],
  ['Charlotte, North Carolina', 'Charlotte', 'NC'],
])('%s is in %s, %s', (text, city, state) => {
  expect(_geoParseLoc(text)).toEqual({ city, state });
});

test('a place is near by its city, less so by its state', () => {
  expect(_geoParseLoc('somewhere')).toBeUndefined();
  const austin = { city: 'Austin', state: 'TX' };
  const cases = [
    ['austin', 'Texas'],
    ['Austin', ''],
    ['Dallas', 'TX'],
    ['Austin', 'MN'],
    ['', ''],
  ] as const;
  expect(cases.map(([city, state]) => nearness(austin, city, state))).toEqual([100, 100, 10, 0, 0]);
});
