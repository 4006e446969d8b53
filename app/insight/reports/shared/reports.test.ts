import { expect, test } from 'vitest';
import { onTheClock } from '#book/records/shared/calendar-day.ts';
import { dataReportPage } from './report-document.ts';
import { _rptMarkdown } from './report-markdown.ts';
import { _repFilterPass, readSpec } from './report-spec.ts';
import { _keysOf, filterTest, readFilter, type ReportFilter } from './report-values.ts';

test('a row passes a filter by its text, its day or its number', () => {
  const cases: [value: unknown, filter: ReportFilter, passes: boolean][] = [
    ['WON', 'Won', true],
    ['Zürich', 'zurich', true],
    ['Won back', 'Won', false],
    ['2026-09-12', { op: 'gt', value: '2026-10-01' }, false],
    ['2026-10-01T08:00:00Z', { op: 'lte', value: '2026-10-01' }, true],
    ['abc', { op: 'gt', value: 5 }, false],
    ['$1,200', { op: 'gt', value: '1,000' }, true],
    [48_000, { op: 'gt', value: '50.000' }, false],
    [50_000, { op: 'eq', value: '50.000' }, true],
    [1.3, { op: 'gt', value: 1.125 }, true],
    ['12 seats', { op: 'gte', value: '12' }, true],
    [[{ name: 'Ana' }], { op: 'contains', value: 'AN' }, true],
    ['Proposal', { op: 'in', value: ['Proposal', 'Negotiation'] }, true],
    ['Proposal', { op: 'in', value: 'Negotiation, Closed Won' }, false],
    ['Harlow, Inc.', { op: 'in', value: 'Marsvik, Harlow, Inc.' }, true],
    ['', { op: 'in', value: 'Marsvik,, Harlow' }, false],
    ['Harlow', { op: 'in', value: 'Harlow Foods, Marsvik' }, false],
    // As their lists find them.
    ['Müller GmbH', { op: 'contains', value: 'Mueller ' }, true],
    [12_500, { op: 'contains', value: '12,500' }, true],
    ['2027-03-14', { op: 'contains', value: '3/14/2027' }, true],
    ['Harlow', { op: 'eq', value: 'harlow ' }, true],
    ['2027-03-31', { op: 'eq', value: '2027-01-01..2027-03-31' }, true],
    ['2027-04-01', { op: 'eq', value: '2027-01-01..2027-03-31' }, false],
    [3000, { op: 'eq', value: '1000..5000' }, true],
    [6000, { op: 'eq', value: '1000..5000' }, false],
    [null, { op: 'empty' }, true],
    [' ', { op: 'exists' }, false],
    ['x', { op: 'constructor', value: 'y' }, true],
  ];
  for (const [value, filter, passes] of cases) {
    expect(filterTest(filter)(value), `${value} by ${JSON.stringify(filter)}`).toBe(passes);
    const { op, value: wanted } = filter && typeof filter === 'object' ? filter : { op: 'eq', value: filter };
    if (op !== 'exists') expect(_repFilterPass(value, op, wanted), `${value} described by ${JSON.stringify(filter)}`).toBe(passes);
  }
});

test('the tests of a filter are known by the names that models give them', () => {
  const written = [{ op: '>=', value: 5 }, { op: 'Greater Than', value: 5 }, { $lt: 5 }, '> 5', 'Won', 5, { op: 'is not empty' }];
  const quarter = ['2027-01-01', '2027-03-31'];
  for (const range of [{ op: 'between', value: quarter }, { between: quarter }, { $gte: quarter[0], $lte: quarter[1] }])
    expect(readFilter(range)).toEqual({ op: 'eq', value: '2027-01-01..2027-03-31' });
  expect(written.map(readFilter)).toEqual([
    { op: 'gte', value: 5 },
    { op: 'gt', value: 5 },
    { op: 'lt', value: 5 },
    { op: 'gt', value: '5' },
    'Won',
    5,
    { op: 'exists' },
  ]);
  expect(
    readSpec({
      filters: [
        { field: 'amount', op: '>', value: 5 },
        { field: 'stage', op: 'not in', value: 'Won' },
        { field: 'amount', op: 'between', value: [5, 9] },
      ],
    }).filters,
  ).toEqual([
    { field: 'amount', op: 'gt', value: 5 },
    { field: 'stage', op: 'notin', value: 'Won' },
    { field: 'amount', op: 'eq', value: '5..9' },
  ]);
});

test('a list puts its row in the group of each member, a time in that of its day', () => {
  expect([null, '', [], [{ name: '' }]].map(_keysOf)).toEqual([['(empty)'], ['(empty)'], ['(empty)'], ['(empty)']]);
  expect(_keysOf([{ name: 'Ana' }, { email: 'ben@x.example' }, 'Cy'])).toEqual(['Ana', 'ben@x.example', 'Cy']);
  expect(_keysOf(0)).toEqual(['0']);
  const evening = new Date(2026, 11, 31, 23, 30).toISOString();
  expect([_keysOf(evening), onTheClock(evening), onTheClock('2026-12-31')]).toEqual([['2026-12-31'], '2026-12-31 23:30', '2026-12-31']);
  expect(_keysOf(['Ana', { name: 'Ana' }])).toEqual(['Ana']);
});

test('an amount reads as money on a page and on paper, whatever else as it is stored', () => {
  const record = {
    id: 'Opp-1',
    amount: 48_600,
    'company.companyRevenue': '7301000',
    companyEmployees: 1200,
    year: 2027,
    price: 'on request',
  };
  const page = dataReportPage({ title: 'Deals', fields: Object.keys(record).slice(1), records: [record] });
  expect([...page.matchAll(/<td[^>]*>([^<]*)/g)].map(([, text]) => text)).toEqual(['$48,600', '$7,301,000', '1200', '2027', 'on request']);
  // A type of one's own says which of its fields hold money.
  const sale = { id: 't1', commission: 25_400 };
  expect(dataReportPage({ title: 'Sales', fields: ['commission'], records: [sale], money: ['commission'] })).toContain('>$25,400<');
  const groups = ['4200', '(empty)'].map((key) => ({ key, count: 1 }));
  const grouped = dataReportPage({ title: 'Deals', fields: ['name'], records: [], groupBy: 'amount', groups });
  expect(grouped).toContain('<p>$4,200: <b>1</b> &#183; (empty): <b>1</b></p>');
});

test('the chat shows the filled columns and says how many rows are left out', () => {
  const records = Array.from({ length: 45 }, (_, at) => ({ name: `a|b\n${at}`, empty: '', team: at === 44 ? { lead: 'Ana' } : null }));
  const lines = _rptMarkdown({ records, fields: ['name', 'empty', 'team'] }).split('\n');
  expect(lines.slice(0, 3)).toEqual(['| name | team |', '| --- | --- |', '| a\\|b 0 |  |']);
  expect(lines).toHaveLength(43);
  expect(lines.at(-1)).toBe('… 5 more rows in the Reports page.');
  expect(_rptMarkdown({ records: [], fields: ['name'] })).toBe('(no rows)');
  expect(_rptMarkdown({ records: [{ name: `${'x'.repeat(59)}🎉` }], fields: ['name'] }).isWellFormed()).toBe(true);
});

test('a report that is handed on has its figures at the end of their columns, and paper for all of its columns', () => {
  const records = [
    { id: 'c1', companyRevenue: 1_250_000.5, Rooms: 1200, companyZip: '01067', founded: 'in 1998' },
    { id: 'c2', companyRevenue: '', Rooms: 3, companyZip: '8001', founded: '' },
  ];
  const fields = ['companyRevenue', 'Rooms', 'companyZip', 'founded'];
  const page = dataReportPage({ title: 'Kunden', fields, records });
  expect(
    [...page.matchAll(/<td style="([^"]*)">([^<]*)/g)].slice(0, 4).map(([, look = '', text]) => [text, look.includes('right')]),
  ).toEqual([
    ['$1,250,000.50', true],
    ['1200', true],
    ['01067', false],
    ['in 1998', false],
  ]);
  const call = { id: 'c1', phone: '(503) 555-0148', url: 'https://www.marsvik.example/' };
  const phones = dataReportPage({ title: 'Phones', fields: ['phone', 'url'], records: [call] });
  expect(phones).toContain('>marsvik.example<');
  expect(phones).toMatch(/white-space:nowrap">\(503\) 555-0148</);
  expect(page).not.toContain('@page');
  expect(dataReportPage({ title: 'Wide', fields: Array.from({ length: 20 }, (_, at) => `f${at}`), records })).toContain('@page{size:750mm');
});
