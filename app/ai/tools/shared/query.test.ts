import { expect, test } from 'vitest';
import { _fieldHit, _lveVal, _queryOne, matchNumber } from './query.ts';

const evening = new Date(2026, 11, 31, 23, 30).toISOString();

test.each([
  ['Fish', 'in', 'meat, FISH,', true],
  ['', 'in', 'meat,', false],
  ['10', 'gt', '9', true],
  ['10 or so', 'gt', '9', false],
  ['x', 'contains', '', true],
  ['Zürich', 'eq', 'zurich', true],
  ['x', 'ncontains', '', false],
  [0, 'exists', '', true],
  [null, 'empty', '', true],
  [[], 'empty', '', true],
  [[], 'exists', '', false],
  ['x', 'constructor', 'y', true],
  ['Harlow, Inc.', 'in', 'Marsh, Harlow, Inc., Orr', true],
  ['Harlow', 'in', 'Marsh, Harlow Foods', false],
  ['Müller', 'eq', 'Mueller', true],
  ['O’Brien & Sons', 'contains', 'obrien and', true],
  [9000, 'gte', '10.000', false],
  ['51-200', 'gte', '50', true],
  // A time belongs to its day: a month's last day counts in the month.
  [evening, 'lte', '2026-12-31', true],
  [evening, 'gt', '12/31/2026', false],
  [evening, 'eq', '2026-12-31', true],
  [evening, 'ne', '2026-12-31', false],
  [evening, 'lte', 'Dec 2026', true],
  [evening, 'lt', 'Dec 2026', false],
  [new Date().toISOString(), 'lt', 'last month', false],
  [new Date().toISOString(), 'gte', 'this month', true],
  ['2026-12-31T10:00:00Z', 'gt', '2026-12-31T09:00:00Z', true],
])('%j %s %j', (held, op, value, passes) => expect(_queryOne({ Held: held }, { field: 'held', op, value })).toBe(passes));

test.each([
  [{ tags: ['VIP', 'Fish'] }, 'tags', 'eq', 'vip', true],
  [{ tags: 'meat, VIP' }, 'tags', 'ne', 'vip', false],
  [{ tags: ['VIP lounge'] }, 'tags', 'eq', 'vip', false],
  [{ accountTeam: [{ name: 'Ann Lee' }, { name: 'Bo Orr' }] }, 'accountTeam', 'in', 'Bo Orr, Cy', true],
  [{ personState: 'OR' }, 'personState', 'eq', 'Oregon', true],
  [{ personState: 'OR' }, 'personState', 'in', 'NY, Oregon', true],
  [{ phone: '(503) 555-0148' }, 'phone', 'eq', '+1 503 555 0148', true],
  [{ companyCountry: 'United States' }, 'companyCountry', 'ne', 'USA', false],
])('%j: %s %s %s', (record, field, op, value, passes) => expect(_queryOne(record, { field, op, value })).toBe(passes));

test.each([
  [{ personState: 'NY' }, 'state', 'new york', true],
  [{ companyState: 'New York' }, 'state', 'ny', true],
  [{ location: 'Albany, NY' }, 'location', 'new york', true],
  [{ location: 'Germany' }, 'location', 'new york', false],
  [{ location: 'Germany' }, 'location', 'ny', false],
  [{ state: 'Arkansas' }, 'state', 'kansas', false],
  [{ city: 'Köln' }, 'city', 'koeln', true],
  [{ name: 'Truck and dock' }, 'name', 'truck & dock', true],
  [{ name: 'Truck & Söhne' }, 'name', 'truck & soehne', true],
  [{ companyUrl: 'https://harlow.test' }, 'url', 'https://www.harlow.test/', true],
  [{ companyCountry: 'DE' }, 'country', 'germany', true],
  [{ companyCountry: 'Österreich' }, 'country', 'austria', true],
  [{ phone: '+49 30 901820' }, 'phone', '030 901820', true],
  [{ name: 'Coldstore' }, 'name', 'co', true],
  [{ isCustomer: 'yes, since 2021' }, 'isCustomer', 'yes', false],
  [{}, 'state', '', false],
])('%j is hit by %s %s: %s', (record, field, value, hits) => {
  expect([_fieldHit(record, { field, value }), _fieldHit(record, { field, value, not: true })]).toEqual([hits, !hits]);
});

test('a person’s own id and name never stand in for those of their company', () => {
  expect(['companyId', 'companyName'].map((field) => _lveVal({ id: 'c', name: 'Ann' }, field))).toEqual([undefined, undefined]);
});

test.each([
  [2, '2..9', true],
  ['9', '2 to 9', true],
  [5, '9-2', true],
  ['$1,200.50', '>=1200.5', true],
  [-3, '<-2', true],
  [5, '<>5', false],
  [4, '!=5', true],
  [5, '5', true],
  [9000, '>10.000', false],
  [1.25, '<1.5', true],
  ['n/a', '>5', undefined],
  ['51-200', '>50', true],
  ['51-200', '<50', false],
  [5, 'five', undefined],
])('%j against %s', (value, filter, holds) => expect(matchNumber(value, filter)).toBe(holds));
