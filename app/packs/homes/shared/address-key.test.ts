import { expect, test } from 'vitest';
import { partsOf, streetOf } from './address-key.ts';

test('an address with its town behind it is the street alone, and a street named for a town is whole', () => {
  const [bend, salem] = [
    { city: 'Cedar Bend', state: 'OR', zip: '97103' },
    { city: 'Salem', state: 'CT', zip: '06420' },
  ];
  const written = [
    '1 Elm St, Cedar Bend, OR 97103',
    '1 Elm St Cedar Bend Oregon 97103-1234, USA',
    '1 Elm St, CEDAR BEND',
    '1 Elm St #4, Cedar Bend, OR',
  ];
  expect(written.map((one) => streetOf(one, bend))).toEqual(['1 Elm St', '1 Elm St', '1 Elm St', '1 Elm St #4']);
  const whole = ['12 Salem Ct', '12 Salem Road, Unit 2', '5 Old Salem Turnpike'];
  expect(whole.map((one) => streetOf(one, salem))).toEqual(whole);
  expect(streetOf('12 Salem Ct, Salem, CT 06420', salem)).toBe('12 Salem Ct');
});

test('a pasted address comes apart at its commas, a unit staying with the street', () => {
  const [none, bend] = [
    { city: '', state: '', zip: '' },
    { city: 'Cedar Bend', state: 'OR', zip: '97103' },
  ];
  expect(
    ['1 Elm St, Cedar Bend, OR 97103-1234', '1 Elm St, Apt 4, Cedar Bend, or 97103', '1 Elm St, #4', 'Elm Hall, East'].map(partsOf),
  ).toEqual([
    { street: '1 Elm St', ...bend },
    { street: '1 Elm St Apt 4', ...bend },
    { street: '1 Elm St #4', ...none },
    { street: 'Elm Hall, East', ...none },
  ]);
});

test('an address as it stands on an envelope, or as maps copy it, has its town as well', () => {
  const written = [
    '1 Elm St Cedar Bend, OR 97103',
    '1 Elm St Cedar Bend, OR 97103 United States',
    '1 Elm St, Cedar Bend OR 97103',
    '1 Elm St, Cedar Bend, Oregon 97103-1234',
  ];
  for (const one of written) expect(partsOf(one), one).toEqual({ street: '1 Elm St', city: 'Cedar Bend', state: 'OR', zip: '97103' });
  const others = ['Apt 4, 1 Elm St, Cedar Bend, OR 97103', 'N1234 County Rd K, Juneau, WI 53039', 'Lot 5 Ridge Rd, Cedar Bend, OR'];
  expect(others.map(partsOf)).toMatchObject([
    { street: '1 Elm St Apt 4', city: 'Cedar Bend' },
    { street: 'N1234 County Rd K', city: 'Juneau', zip: '53039' },
    { street: 'Lot 5 Ridge Rd', city: 'Cedar Bend' },
  ]);
  expect(partsOf('12 Salem CT')).toMatchObject({ street: '12 Salem CT', city: '' });
});
