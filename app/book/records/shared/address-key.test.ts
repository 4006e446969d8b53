import { expect, test } from 'vitest';
import { _addrKey } from './address-key.ts';

test('two spellings of one building have one key, and another unit has its own', () => {
  const spellings = ['500 N. Main St', ' 500 north  MAIN Street', '500 N Main Str.,'];
  expect(new Set(spellings.map((street) => _addrKey(street)))).toEqual(new Set(['500 n main st']));
  expect(_addrKey('12 Northeast Mill Rd', '#12-B')).toBe('12 ne ml rd #12b');
  expect(['12 N.E. Mill Rd', '12 N. E. Mill Rd.'].map((street) => _addrKey(street))).toEqual(['12 ne ml rd', '12 ne ml rd']);
  const roads = ['34 US Highway 101', '34 U.S. 101', '34 Hwy. 101', '34 US-101'];
  expect(new Set(roads.map((street) => _addrKey(street)))).toEqual(new Set(['34 hwy 101']));
  expect(_addrKey('350 Fifth Avenue')).toBe(_addrKey('350 5TH AVE'));
  expect(_addrKey('12 O’Neil Rd')).toBe(_addrKey("12 O'Neil Road"));
  expect(_addrKey('12 NE Mill Road', '12b')).toBe('12 ne ml rd #12b');
  expect(_addrKey('12 Elm Ave', 'Apt 12')).not.toBe(_addrKey('12 Elm Avenue', '12'));
  expect([_addrKey('12 Elm Avenue', '#'), _addrKey(undefined, null)]).toEqual(['12 elm ave', '']);
});
