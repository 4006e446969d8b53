import { expect, test } from 'vitest';
import { _geoParseLoc, endsAbroad, nearness, placeTyped } from './location.ts';

test.each([
  ['Austin, TX 78701', 'Austin', 'TX'],
  ['123 Main St, New York, NY', 'New York', 'NY'],
  ['Salt Lake City UT', 'Salt Lake City', 'UT'],
  ['350 Fifth Avenue, New York 10118', 'New York', 'NY'],
  ['1 Main St, Washington 20001', 'Washington', 'DC'],
  ['1 Main St, Texas', '', 'TX'],
  ['12 High St, Bath', 'Bath', ''],
  ['Charlotte, North Carolina', 'Charlotte', 'NC'],
  ['austin tx', 'austin', 'TX'],
  ['12 Main St, Austin, TX 78701, USA', 'Austin', 'TX'],
  ['500 California St, San Francisco', 'San Francisco', ''],
  ['20121 Milano, MI, Italy', 'Milano', ''],
  ['In der Au 5, Linz', 'Linz', ''],
  ['5 Rue de la Paix, Paris', 'Paris', ''],
  ['123 Main St\nSpringfield, IL 62704\nUnited States', 'Springfield', 'IL'],
  ['Hauptstr. 5\n10115 Berlin\nGermany', 'Berlin', ''],
  ['Washington, District of Columbia, United States', 'Washington', 'DC'],
  ['Toronto, Ontario, Canada', 'Toronto', ''],
  ['London, England, United Kingdom', 'London', ''],
  ['Toronto, ON M5V 2T6', 'Toronto', ''],
  ['Palais des Congrès, Lyon', 'Lyon', ''],
  ['10 Downing St, London SW1A 2AA', 'London', ''],
  ['10 Downing St, London, SW1A 2AA', 'London', ''],
  ['Keizersgracht 5, 1015 CJ Amsterdam', 'Amsterdam', ''],
  ['Hauptstr. 5, D-80331 München', 'München', ''],
  ['10 George St, Sydney NSW 2000', 'Sydney', ''],
])('%s is in %s, %s', (text, city, state) => {
  expect(_geoParseLoc(text)).toEqual({ city, state });
});

test('an address ends abroad, in one line or in several', () => {
  expect(['5 Via Roma, Milano, Italy', 'Hauptstr. 5\n10115 Berlin\nGermany\n', '1 Main St\nAustin, TX'].map(endsAbroad)).toEqual([
    true,
    true,
    false,
  ]);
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
  expect(nearness({ city: 'Zürich', state: '' }, 'Zurich', '')).toBe(100);
  expect(['St. Louis', 'St Louis', 'Louisville'].map((city) => nearness({ city: 'Saint Louis', state: '' }, city, ''))).toEqual([
    100, 100, 0,
  ]);
  expect(['München, Bayern', '5013 Bergen', 'Paris', ' ', '78701'].map(placeTyped)).toEqual([
    { city: 'München', state: '' },
    { city: 'Bergen', state: '' },
    { city: 'Paris', state: '' },
    undefined,
    { city: '78701', state: '' },
  ]);
});
