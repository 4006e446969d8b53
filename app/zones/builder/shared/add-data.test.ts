import { expect, test } from 'vitest';
import { _qfMerge } from '#zones/hub/shared/quote-fields.ts';
import { _adImportDetect, _adImportMap, dataOf, emptyForms, formsOf } from './add-data.ts';
import { newInspections } from './buyers.ts';

test('typed figures are saved as numbers where they are numbers, and shown back as they were typed', () => {
  const forms = emptyForms();
  forms.scorecard[0]!.metrics = ['', '80', 'good', '87,5 %', '97.125'].map((score) => ({ label: 'a', value: '', score, var: '' }));
  forms.listing[0]!.meta = 'two beds, , sea view ';
  expect(dataOf('scorecard', forms).groups?.[0]?.metrics.map(({ score }) => score)).toEqual([null, 80, null, 87.5, 97.125]);
  const data = dataOf('listing', forms);
  expect(data.items?.[0]?.meta).toEqual(['two beds', 'sea view']);
  expect(formsOf({ kind: 'listing', data, summary: '' }).listing[0]?.meta).toBe('two beds, sea view');
  expect(formsOf({ kind: 'table', data: { columns: ['a', 'b'], rows: [] }, summary: '' }).table.rows).toEqual([['', '']]);
});

test.each([
  [
    { groups: [{ label: 'Speed', metrics: [{ label: 'Mobile', value: 40, score: 40 }] }] },
    'scorecard',
    { scorecard: [{ metrics: [{ score: '40' }] }] },
  ],
  [{ categories: { seo: { title: 'SEO', score: 0.92 } } }, 'scorecard', { scorecard: [{ metrics: [{ label: 'SEO', value: '92' }] }] }],
  [{ Visits: 1200, note: 'x' }, 'scorecard', { scorecard: [{ metrics: [{ label: 'Visits', value: '1200' }] }] }],
  [
    [
      ['Site', 'Seats'],
      ['Bergen', 4],
    ],
    'table',
    { table: { columns: ['Site', 'Seats'], rows: [['Bergen', '4']] } },
  ],
  [
    [{ site: 'Bergen' }, { seats: 4 }],
    'table',
    {
      table: {
        columns: ['site', 'seats'],
        rows: [
          ['Bergen', ''],
          ['', '4'],
        ],
      },
    },
  ],
  [{ data: [{ name: 'Quay 4', url: 'https://a.example' }] }, 'listing', { listing: [{ title: 'Quay 4' }] }],
  [{ total: 1, records: [{ Site: 'Bergen', Seats: 4 }] }, 'table', { table: { columns: ['Site', 'Seats'], rows: [['Bergen', '4']] } }],
  [{ columns: [{ name: 'Site' }, 'Seats'], rows: [{ Seats: 4, Site: 'Bergen' }] }, 'table', { table: { rows: [['Bergen', '4']] } }],
  ['Hello', 'summary', { summary: 'Hello' }],
])('%j is read as a %s', (document, shape, values) => {
  expect(_adImportDetect(document).shape).toBe(shape);
  expect(_adImportMap(document, shape as 'table')).toMatchObject(values);
});

test('a document without data says why it can’t be read', () => {
  for (const document of [[], 4, null, {}, { a: 'b' }])
    expect(_adImportDetect(document)).toMatchObject({ shape: '', note: expect.stringMatching(/\w/) });
});

test('headings stand before their fields, and outlive a list that was shortened', () => {
  const groups = [
    { label: 'Later', at: 5 },
    { label: 'Size', at: 0 },
    { label: ' ', at: 1 },
    { label: 'Lost', at: -1 },
  ];
  expect(_qfMerge(['Seats', 'Sites'], groups)).toEqual(['## Size', 'Seats', 'Sites', '## Later']);
});

test('a report comes into the block once, also one that does not say what was inspected', () => {
  const reports = [
    { home: 'listing:1', when: '2026-02-03' },
    { home: 'listing:1', item: 'general HOME', when: '2026-02-03' },
    { home: 'listing:1', item: 'Roof' },
  ];
  const added = newInspections([], reports);
  expect(added).toMatchObject([{ item: 'General home', items: [] }, { item: 'Roof' }]);
  expect(newInspections(added, reports)).toEqual([]);
});
