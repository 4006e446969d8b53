import { expect, test } from 'vitest';
import { joinAddress } from '#book/records/shared/address-line.ts';
import { ownAddress } from './address.ts';
import { factsOf } from './facts.ts';

const say = (...given: Parameters<typeof factsOf>): string =>
  factsOf(...given)
    .map(({ text, opens }) => (opens ? `${text} → ${opens.join(':')}` : text))
    .join(' | ');

test.each([
  [
    'who, what and where',
    { company: 'Marsvik', companyId: 'c-1', jobTitle: 'Purchasing', personCity: 'Astoria' },
    {},
    'Marsvik → company:c-1 | Purchasing | Astoria',
  ],
  [
    'which partner it is with',
    { partnerName: 'Orme', partnerId: 'p-1', company: 'Orme', companyId: '', product: 'Ice' },
    {},
    'Orme → partner:p-1 | Ice',
  ],
  [
    'a reference beside the field opens its record',
    { venue: 'Pier 9', venueRef: 'property:p-4', kind: 'Fair' },
    {},
    'Pier 9 → property:p-4 | Fair',
  ],
  [
    'nothing twice, and not the name',
    { company: 'Marsvik', client: 'marsvik', industry: 'Ice', city: 'Bend' },
    { name: 'ice' },
    'Marsvik | Bend',
  ],
  ['not the app’s own word for a list of a view', { kind: 'rules', colFilters: {}, city: 'Bend' }, {}, 'Bend'],
  ['what is a stat already', { company: 'Marsvik', industry: 'Ice' }, { hero: ['INDUSTRY'] }, 'Marsvik'],
  ['rooms before the city', { beds: 4, baths: '3', sqft: 2450, city: 'Bend' }, {}, '4 bd · 3 ba · 2,450 sq ft | Bend'],
  ['no rooms beside three other facts', { company: 'A', industry: 'B', category: 'C', beds: 4 }, {}, 'A | B | C'],
  ['only the fields that were chosen', { company: 'A', industry: 'B', owner: 'C' }, { sub: ['owner', 'missing'] }, 'C'],
])('a record says %s', (_, record, wish, line) => {
  expect(say(record, wish)).toBe(line);
});

test('an address says each of its parts once', () => {
  expect(joinAddress('12 Main St, Austin TX', 'Austin', 'TX', '78701')).toBe('12 Main St, Austin TX, 78701');
  expect(joinAddress('', 'Austin', '', '78701')).toBe('Austin, 78701');
  expect(joinAddress('9 Main St Hartford CT 06103', 'Hartford', 'CT', '06103')).toBe('9 Main St Hartford CT 06103');
  // A street may bear the name of its town.
  expect(joinAddress('12 Lincoln Street', 'Lincoln', 'NE')).toBe('12 Lincoln Street, Lincoln, NE');
  expect(joinAddress('4 Rue de Lyon', 'Lyon')).toBe('4 Rue de Lyon, Lyon');
  expect(ownAddress('company', { companyAddress: '1 Pier', city: 'Astoria', companyZip: 97103 })).toBe('1 Pier, Astoria, 97103');
});

test('the state of a rental is no place, unless an address is around it', () => {
  expect(ownAddress('rental', { state: 'Returned' })).toBe('');
  expect(ownAddress('rental', { city: 'Bend', state: 'Oregon' })).toBe('Bend, Oregon');
  expect(ownAddress('lead', { state: 'Oregon' })).toBe('Oregon');
});
