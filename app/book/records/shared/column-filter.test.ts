import { expect, test } from 'vitest';
import { localDay } from './calendar-day.ts';
import { withQuarters } from './quarter-filter.ts';
import { daysMeant } from './typed-day.ts';
import { clockText } from './time-of-day.ts';
import { _etRowVal } from './cell-value.ts';
import { _cfActive, _cfMatch, cellTest, type ColumnFilter } from './column-filter.ts';

const afternoon = new Date(2026, 7, 14, 15, 30).toISOString();
const justBeforeMidnight = new Date(2026, 7, 14, 23, 59).toISOString();

test('a cell passes a filter as the person who set it means it', () => {
  const cases: [cell: unknown, filter: ColumnFilter, passes: boolean][] = [
    ['', { vals: ['Open'], blanks: true }, true],
    [null, { vals: ['Open', ''] }, false],
    ['Open', { vals: ['Open'], blanks: true }, true],
    ['open', { vals: ['Open'], blanks: true }, false],
    ['Open', { vals: [] }, false],
    [justBeforeMidnight, { vals: ['2026-08-14'] }, true],

    ['anything', { op: 'ne', val: '' }, true],
    ['Berlin', { op: 'starts', val: 'be' }, true],
    ['Berlin', 'LIN', true],
    ['Berlin', { value: 'Paris' } as ColumnFilter, true],
    ['  ', { op: 'empty' }, true],
    [0, { op: 'notempty' }, true],
    [[{ name: 'Ana' }, { email: 'ben@x.example' }], { op: 'eq', val: 'Ana, ben@x.example' }, true],

    ['14:00', { op: 'has', val: clockText('14:00').replace(/\s/g, ' ') }, true],
    ['14:00', { op: 'has', val: clockText('15:00') }, false],

    ['$1,250.50', { op: 'gt', val: '1,250' }, true],
    [-3, { op: 'lt', val: '-2' }, true],
    [60_000_000, { op: 'gte', val: '$50m' }, true],
    [48_000, { op: 'gt', val: '50.000' }, false],
    [50_000, { op: 'eq', val: '50.000 €' }, true],
    [1.3, { op: 'gt', val: '1.125' }, true],
    ['n/a', { op: 'lte', val: '100' }, false],
    [85, { op: 'gte', val: 'soon' }, false],
    [85, { op: 'gt', val: '2026-01-01' }, false],
    ['51-200', { op: 'gte', val: '50' }, true],
    ['11–50', { op: 'gte', val: '50' }, false],
    ['1,001 to 5,000', { op: 'gt', val: '1k' }, true],
    ['$10M+', { op: 'lt', val: '$5m' }, false],
    ['<10', { op: 'lt', val: '5' }, true],
    ['555-0100', { op: 'gte', val: '1' }, false],

    [48_000, { op: 'eq', val: '$48k' }, true],
    ['2134', { op: 'eq', val: '02134' }, false],
    [48_000, { op: 'gte', val: '< 50k' }, true],
    [52_000, '<50,000', false],
    ['Profit >5', '>5 a', false],

    ['Müller & Söhne', 'muller', true],
    ['Müller & Söhne', { op: 'starts', val: 'Mueller ' }, true],
    ['O’Brien', { op: 'eq', val: 'obrien' }, true],

    ['2026-08-14', { op: 'gte', val: '8/14/2026' }, true],
    ['2026-08-14', { op: 'gt', val: '8/14/2026' }, false],
    ['2026-08-14', { op: 'lt', val: '2026-08-15' }, true],
    ['8/14/2026', { op: 'gt', val: 'Aug 1, 2026' }, true],
    ['2026-08-14', { op: 'gte', val: '2026' }, true],
    ['2026-08-14', { op: 'gt', val: 'next we' }, false],
    ['2026-01-15', { op: 'lt', val: '1.2.2026 14:30' }, true],
    ['2026-02-01', '1.2.2026', true],
    [afternoon, '14.08.26', true],
    ['2026-01-02', { op: 'eq', val: '1.2.2026' }, false],
    ['2020-08-14', { op: 'gte', val: 'Aug 14' }, false],
    [new Date().toISOString(), { op: 'gte', val: 'today' }, true],
    [afternoon, { op: 'eq', val: '2026-08-14' }, true],
    [afternoon, { op: 'eq', val: '8/14/2026' }, true],
    [afternoon, { op: 'ne', val: '8/14/2026' }, false],
    [afternoon, { op: 'eq', val: '08/14/2026' }, true],
    ['2026-08-05', { op: 'starts', val: '08/05' }, true],
    ['2026-08-14', { op: 'eq', val: '8/14/26' }, true],

    ['2026-08-31', { op: 'lte', val: 'Aug 2026' }, true],
    ['2026-08-31', { op: 'gt', val: '8/2026' }, false],
    ['2026-12-31', '<= 2026', true],
    ['2026-08-14', { op: 'ne', val: '2026-08' }, false],
    [2026, { op: 'gt', val: '2025' }, true],

    ['(503) 555-0148', '503.555.0148', true],
    ['5035550148', { op: 'eq', val: '+1 (503) 555-0148' }, true],
    [1_500_000, { op: 'eq', val: '500000' }, false],
    [12_500, '$12,500', true],
    [false, { op: 'eq', val: 'no' }, true],
    [true, { op: 'ne', val: 'Yes' }, false],

    ['https://www.harlow.example/', { op: 'eq', val: 'harlow.example' }, true],
    ['https://harlow.example', { op: 'starts', val: 'harl' }, true],
    ['harlow.example', 'https://www.harlow.example/about', true],
    ['https://harlow.example/offers/4', 'https://harlow.example/offers/5', false],
  ];
  for (const [cell, filter, passes] of cases)
    expect(_cfMatch(cell, filter), `${JSON.stringify(cell)} by ${JSON.stringify(filter)}`).toBe(passes);
});

test('a cell is also found by what it says in place of its value', () => {
  const passes = (filter: ColumnFilter): boolean => cellTest(filter)('seq-1', 'Cold rooms');
  expect([{ vals: ['Cold rooms'] }, { vals: ['seq-1'] }, 'cold', { op: 'ne', val: 'cold rooms' }].map(passes)).toEqual([
    true,
    true,
    true,
    false,
  ]);
  expect(cellTest({ op: 'empty' })('', 'Not enrolled')).toBe(true);
});

test('a state is found by its name and by its letters', () => {
  const found = (val: string, op = 'contains'): string[] =>
    ['Oregon', 'OR', 'California', 'Bavaria', ''].filter((state) => cellTest({ op, val }, 'companyState')(state));
  expect([found('or'), found('Oreg'), found('Oregon', 'ne'), found('av'), found('', 'empty')]).toEqual([
    ['Oregon', 'OR'],
    ['Oregon', 'OR'],
    ['California', 'Bavaria', ''],
    ['Bavaria'],
    [''],
  ]);
});

test('each tag of a record counts by itself', () => {
  const passes = (op: string, tags: unknown): boolean => cellTest({ op, val: 'VIP' }, 'tags')(tags);
  expect([['vip', 'golf'], 'golf; vip', ['vipers'], []].map((tags) => [passes('eq', tags), passes('ne', tags)])).toEqual([
    [true, false],
    [true, false],
    [false, true],
    [false, true],
  ]);
});

test('only a filter that narrows counts as one', () => {
  for (const filter of [{ vals: [] }, { op: 'empty' }, { val: 'x' }, 'x']) expect(_cfActive(filter), JSON.stringify(filter)).toBe(true);
  for (const filter of [{ op: 'contains', val: '' }, { value: 'x' }, '', null, undefined])
    expect(_cfActive(filter), JSON.stringify(filter)).toBe(false);
});

test('a cell is found under its field however that is written, and an account team reads as one text', () => {
  expect(_etRowVal({ Email: 'a@b.example' }, 'email')).toBe('a@b.example');
  expect(_etRowVal({ email: null, Email: 'a@b.example' }, 'email')).toBeNull();
  expect(_etRowVal({}, 'constructor')).toBeUndefined();
  const accountTeam = [{ email: 'ben@x.example' }, {}, { name: 'Ana', isOwner: true }];
  expect(_etRowVal({ accountTeam }, 'accountteam')).toBe('★ Ana, ben@x.example');
  expect(_etRowVal({ lighthouse: { mobile: { performance: 0.87 }, desktop: { performance: 95 } } }, 'lighthouse')).toBe('M 87 / D 95');
  expect([
    _etRowVal({ lighthouse: { mobile: { performance: 0.4 } }, lighthouseScore: 12 }, 'lighthouseScore'),
    _etRowVal({ lighthouseScore: 12 }, 'lighthouseScore'),
  ]).toEqual(['M 40', 12]);
});

test('a date is found by the days that "last month" or "30 days" mean, and a text by these words', () => {
  const now = new Date();
  const away = (days: number): string => localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days));
  const found = (val: string, op = 'contains'): number[] => [-30, -29, 0, 6, 7].filter((days) => _cfMatch(away(days), { op, val }));
  expect([found('30 days'), found('next 7 days', 'eq'), found('Last 30 days', 'ne'), found('30 days', 'lt')]).toEqual([
    [-29, 0],
    [0, 6],
    [-30, 6, 7],
    [-30],
  ]);
  expect([_cfMatch('Net 30 days', '30 days'), _cfMatch('', '30 days'), _cfMatch('Astoria', 'last month')]).toEqual([true, false, false]);

  const meant = (typed: string, day: string): string[] => Object.values(daysMeant(typed, new Date(`${day}T12:00`)) ?? {});
  expect(meant('last month', '2026-01-15')).toEqual(['2025-12-01', '2025-12-31']);
  expect(meant('this week', '2026-03-01')).toEqual(['2026-02-23', '2026-03-01']);
  expect(meant('next year', '2026-03-01')).toEqual(['2027-01-01', '2027-12-31']);
  expect(meant('March', '2026-12-30')).toEqual(['2027-03-01', '2027-03-31']);
  expect([meant('märz', '2026-04-02'), meant('Dec', '2026-12-30')]).toEqual([
    ['2026-03-01', '2026-03-31'],
    ['2026-12-01', '2026-12-31'],
  ]);
  expect(meant('1 month', '2026-03-31')).toEqual(['2026-03-01', '2026-03-31']);
  expect([meant('month', '2026-03-01'), meant('last quarter', '2026-03-01')]).toEqual([[], []]);
});

test('a quarter is that of the company’s own year, and of the calendar where nobody said when that begins', () => {
  const filters = { closeDate: { op: 'eq', val: 'Last quarter' }, name: 'last' };
  const now = new Date('2026-03-15T12:00');
  const ofTheirs = withQuarters(filters, () => ({ month: 2 }), now);
  expect(ofTheirs).toEqual({ closeDate: { ...filters.closeDate, days: { first: '2025-11-01', last: '2026-01-31' } }, name: 'last' });
  expect(['2025-10-31', '2025-11-01', '2026-01-31', '2026-02-01', ''].map((day) => _cfMatch(day, ofTheirs['closeDate']))).toEqual([
    false,
    true,
    true,
    false,
    false,
  ]);
  const texts = withQuarters({ step: 'next quarter' }, () => ({ month: 1 }), now);
  expect(['Call again next quarter', '2026-05-01', 'Call again'].map((text) => _cfMatch(text, texts['step']))).toEqual([true, true, false]);
  expect(withQuarters(filters, () => undefined, now)['closeDate']).toMatchObject({ days: { first: '2025-10-01', last: '2025-12-31' } });
});
