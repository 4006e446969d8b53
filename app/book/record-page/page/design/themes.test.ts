import { expect, test } from 'vitest';
import { _clThemeBuild } from './themes.ts';

const fields = ['name', 'status', 'kind', 'closeDate', 'feeDate', 'capacity', 'price', 'sku', 'contactEmail', 'who', 'renewal', 'notes'];
const types = { status: 'pill', kind: 'pill', feeDate: 'currency', who: 'email', renewal: 'date' };
const groupsOf = (theme: string): string[] =>
  _clThemeBuild(theme, fields, types).groups.map(({ label, fields: placed }) => `${label}: ${placed.map(([key]) => key).join(' ')}`);

test('a field goes where its type says, else where its name does', () => {
  expect(groupsOf('record')).toEqual([
    'Details: status kind capacity sku',
    'Where: contactEmail who',
    'Money: feeDate price',
    'Dates: closeDate renewal',
    'Notes: notes',
  ]);
  expect(groupsOf('ledger').slice(0, 2)).toEqual(['Amounts: feeDate price', 'Reference: sku status kind capacity']);
});

test.each([
  ['ledger', ['feeDate', 'status', 'closeDate']],
  ['directory', ['status', 'feeDate', 'closeDate']],
  ['compact', []],
  ['unheard of', ['status', 'feeDate', 'closeDate']],
])('the stats of %s are %s', (theme, hero) => {
  expect(_clThemeBuild(theme, fields, types).hero).toEqual(hero);
});

test('a type with a name alone has nothing to place', () => {
  expect([_clThemeBuild('record', ['Name']), _clThemeBuild('compact', ['name'])]).toMatchObject([
    { hero: [], groups: [] },
    { groups: [{ label: '', fields: [] }] },
  ]);
});
