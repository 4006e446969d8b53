import { expect, test } from 'vitest';
import { lines } from './card-lines.ts';

test.each([
  [
    'an account',
    {
      companyName: 'Sea',
      name: 'old',
      website: 'sea.example',
      billingStreet: '1 Pier',
      billingCity: 'Astoria',
      billingState: 'OR',
      billingPostalCode: '97103',
      country: 'US',
    },
    ['Sea', 'sea.example', '1 Pier, Astoria, OR 97103, US'],
  ],
  [
    'an account that moved',
    {
      companyName: 'Sea',
      companyPhone: '2',
      phone: '1',
      companyAddress: '9 Quay',
      street: '1 Pier',
      companyCity: 'Salem',
      city: 'Astoria',
    },
    ['Sea', '2', '9 Quay, Salem'],
  ],
  [
    'a person',
    { firstName: 'Ann', lastName: 'Lee', jobTitle: 'COO', company: 'Sea', email: 'a@sea.example', mobile: '1' },
    ['Ann Lee', 'COO · Sea', 'a@sea.example', '1'],
  ],
  ['a title without a company, and a code alone', { title: 'COO', city: ' ', zip: '97103' }, ['COO', '97103']],
  ['nothing', { id: 'x' }, []],
])('the card of %s', (_, record, card) => {
  expect(lines(record)).toEqual(card);
});
