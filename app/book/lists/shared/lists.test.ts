import { expect, test } from 'vitest';
import { _evalListRules, _listCondMatch, _recLite } from './list-rules.ts';
import { listTypeAmong } from './list-type.ts';
import { _listParseText } from './pasted-links.ts';

test('each site of a pasted text becomes an item, mail addresses do not', () => {
  const text = `Mara Okafor\r\nmara.okafor@firm.example, sales@harlow-sons.co.uk
    www.harlow-sons.co.uk/catalog/
    • corvane.example — Cold storage in Savannah.
    https://harlow-sons.co.uk/catalog and (see medium.example/@mara).
    ${'long words '.repeat(9)} brightwater.example.
    Åse Østby <ase@blåbær.example>, blåbær.example
    fjord-kraft.example, tindegaard.example`;
  expect(_listParseText(text).map(({ name, url }) => [name, url])).toEqual([
    ['Harlow Sons', 'https://www.harlow-sons.co.uk/catalog/'],
    ['Cold storage in Savannah.', 'https://corvane.example'],
    ['Brightwater', 'https://brightwater.example'],
    ['Åse Østby', 'https://blåbær.example'],
    ['Fjord Kraft', 'https://fjord-kraft.example'],
    ['Tindegaard', 'https://tindegaard.example'],
  ]);
  expect(_listParseText(Array.from({ length: 301 }, (_, at) => `firm${at}.example`).join(' '))).toHaveLength(300);
  for (const slow of ['a-', 'a.', 'a.b/']) expect(_listParseText(slow.repeat(50_000))).toEqual([]);
  expect(_listParseText(`firm.example${'/'.repeat(100_000)}x`)).toHaveLength(1);
});

test.each([
  ['2. Harlow & Sons: harlow.example', 'Harlow & Sons'],
  ['Harlow – harlow.example.', 'Harlow'],
  ['[Harlow](https://harlow.example?from=mail)', 'Harlow'],
  ['Harlow (harlow.example)', 'Harlow'],
  ['Harlow\thttps://harlow.example/\tAstoria', 'Harlow Astoria'],
  ['https://harlow.example?from=mail&id=2', 'Harlow'],
  ['Harlow Inc., harlow.example, Astoria', 'Harlow Inc. Astoria'],
  ['3M harlow.example', '3M'],
  ['"harlow.example","Harlow, Inc."', 'Harlow, Inc.'],
  ['https://harlow.example/wiki/Cold_(rooms)', 'Harlow'],
  ['✅ harlow.example', 'Harlow'],
  ['Harlow GmbH & Co.KG, St.Gallen, Offer.pdf: harlow.example', 'Harlow GmbH & Co.KG, St.Gallen, Offer.pdf'],
  ['https://harlow.example/Offer.pdf – The offer', 'The offer'],
])('the site in "%s" is named %s', (line, name) => expect(_listParseText(line).map((item) => item.name)).toEqual([name]));

test('a condition reads texts without their capitals, money as numbers and dates as days', () => {
  const record = {
    Revenue: '$1,200.50',
    closeDate: '2026-09-12',
    renewedAt: new Date(2026, 5, 15, 23, 30).toISOString(),
    city: null,
    City: 'Astoria',
    place: 'Zürich',
    metAt: new Date().toISOString(),
    price: 12_500,
    turnover: '$10M+',
    postcode: '02134',
    attended: true,
    companyState: 'Oregon',
  };
  const cases: [field: string, op: string | undefined, value: unknown, holds: boolean][] = [
    ['revenue', 'gt', '1200', true],
    ['revenue', 'lte', 'many', false],
    ['closeDate', 'gt', '2026-10-01', false],
    ['closeDate', 'gte', '2026-09-12', true],
    ['renewedAt', 'lte', '2026-06-15', true],
    ['renewedAt', 'eq', '2026-06-15', true],
    // As lists show them, and as people elsewhere write them.
    ['closeDate', 'eq', '9/12/2026', true],
    ['closeDate', 'gt', '1er février 2026', true],
    ['closeDate', 'gt', 'soon', false],
    ['metAt', 'eq', 'today', true],
    ['metAt', 'eq', 'this month', true],
    ['metAt', 'lt', 'this month', false],
    ['price', 'eq', '$12,500', true],
    ['price', 'ne', '12,500', false],
    ['turnover', 'gt', '5M', true],
    ['postcode', 'eq', '2134', false],
    ['companyState', 'eq', 'OR', true],
    ['companyState', 'contains', 'or', true],
    ['attended', 'eq', 'Yes', true],
    ['attended', 'ne', 'no', true],
    ['city', undefined, 'ASTORIA', true],
    ['city', 'contains', '', false],
    ['place', 'contains', 'zurich', true],
    ['city', 'ncontains', '', true],
    ['zip', 'nempty', '', false],
    ['city', 'constructor', '', false],
    ['', 'empty', '', false],
  ];
  for (const [field, op, value, holds] of cases)
    expect(_listCondMatch(record, { field, op, value }), `${field} ${op} ${value}`).toBe(holds);
});

test('rules that say nothing match nothing; any or all of them must hold', () => {
  const records = [{ id: 'a', city: 'Astoria', stage: 'Won' }, { id: 'b', city: 'Astoria' }, { id: 'c' }];
  const conditions = [
    { field: 'city', op: 'eq', value: 'astoria' },
    { field: 'stage', op: 'nempty' },
    { field: '', op: 'empty' },
  ];
  const ids = (match?: string): string[] => _evalListRules({ match, conditions }, records).map(({ id }) => id);
  expect([ids(), ids('any')]).toEqual([['a'], ['a', 'b']]);
  expect(_evalListRules({ conditions: [{ field: 'city' }] }, records)).toEqual([]);
  expect(_recLite({ id: 'c', firstName: 'Ana', lastName: 'Berg', email: 'ana@x.example' }, 'contact')).toEqual({
    id: 'c',
    name: 'Ana Berg',
    sub: 'ana@x.example',
    entityType: 'contact',
  });
});

test('new lists go into the type that is named for them, by its label before its key', () => {
  const types = [
    { type: 'checklists', label: 'Checks' },
    { type: 'my_lists', label: 'Target Accounts' },
    { type: 'mailing', label: 'Mailing lists' },
    { type: 'bag', labelSingular: 'List ' },
  ];
  expect([4, 3, 2, 1].map((count) => listTypeAmong(types.slice(0, count))?.type)).toEqual(['bag', 'mailing', 'my_lists', undefined]);
});
