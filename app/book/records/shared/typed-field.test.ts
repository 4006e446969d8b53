import { expect, test } from 'vitest';
import { dayOrMoment, nearDay } from './near-day.ts';
import { fullMoney, shortMoney } from './short-money.ts';
import { comparePlaces, placeOf } from './cell-order.ts';
import { readValue, sizeIn, valueKindOf } from './typed-field.ts';

test.each<[string, string, unknown]>([
  ['amount', '1.500,00', 1500],
  ['amount', '1.500', undefined],
  ['amount', '50-100', undefined],
  ['companyEmployees', '51-200', '51-200'],
  ['companyEmployees', '51-200 employees', '51-200'],
  ['companyEmployees', 'ca. 1.200', 1200],
  ['companyEmployees', 'about 45 people', 45],
  ['companyEmployees', '１２０名', 120],
  ['companyEmployees', '45 here, 12 abroad', undefined],
  ['companyRevenue', 'about $40 million a year', 40_000_000],
  ['companyRevenue', '12 months', undefined],
  ['winPercent', '12,5 %', 12.5],
  ['probability', '50%', 50],
  ['probability', 'likely', undefined],
  ['termMonths', '18', 18],
  ['termMonths', '12 months', 12],
  ['termMonths', '2 Jahre', 24],
  ['termMonths', '1.5 years', 18],
  ['termMonths', 'a year or two', undefined],
  ['closeDate', '3/4/2027', '2027-03-04'],
  ['closeDate', '31/01/2027', '2027-01-31'],
  ['closeDate', '03.04.27', '2027-04-03'],
  ['closeDate', 'Fri, Sept 3rd, 2027', '2027-09-03'],
  ['closeDate', '3-Apr-27', '2027-04-03'],
  ['closeDate', '２０２７年４月３日', '2027-04-03'],
  ['closeDate', 'Mittwoch, 3. März 2027', '2027-03-03'],
  ['closeDate', '15. Mrz 27', '2027-03-15'],
  ['closeDate', '5 de mayo de 2027', '2027-05-05'],
  ['Start date', '1/31/2027 12:05 AM', '2027-01-31 00:05'],
  ['date', '2027-01-31T09:00:00.000Z', '2027-01-31T09:00:00.000Z'],
  ['closeDate', '2027-02-30', undefined],
  ['closeDate', '3 Foo 2027', undefined],
  ['closeDate', 'soon 5', undefined],
])('in %s, %j stands for %j', (field, text, value) => expect(readValue(field, valueKindOf(field)!, text)).toBe(value));

test('a size that is only known roughly stands among the figures, and a number of a house or a phone stays a text', () => {
  const sorted = (field: string, cells: unknown[]): unknown[] =>
    cells.toSorted((a, b) => comparePlaces(placeOf(sizeIn(field, a)), placeOf(sizeIn(field, b))));
  expect(sorted('companyEmployees', ['51-200', 720, '1,001-5,000', 40, 'many'])).toEqual([40, '51-200', 720, '1,001-5,000', 'many']);
  expect(sorted('phone', ['51-200', 720])).toEqual([720, '51-200']);
});

test('a field that is declared as something else, or only ends like a date, is not read', () => {
  expect([valueKindOf('budget', 'select'), valueKindOf('candidate'), valueKindOf('lastUpdate')]).toEqual([undefined, undefined, undefined]);
});

test('amounts and days are written as people write them', () => {
  expect([-300, 1.5, 1200].map(fullMoney)).toEqual(['-$300', '$1.50', '$1,200']);
  expect([12.5, -184_600, 38e6].map(shortMoney)).toEqual(['$12.50', '-$184.6K', '$38M']);
  expect(['2026-08-01', '2027-08-01'].map((day) => nearDay(day, new Date(2026, 11, 26)))).toEqual(['Aug 1', 'Aug 1, 2027']);
});

test('a bare day has no hour to tell, and is no evening of the day before', () => {
  const form = new Intl.DateTimeFormat('en-US', { dateStyle: 'medium', timeStyle: 'short', timeZone: 'America/Los_Angeles' });
  expect(['2051-12-20', '2051-12-20T20:00:00Z', ''].map((date) => dayOrMoment(date, form).replace(/\s/g, ' '))).toEqual([
    'Dec 20, 2051',
    'Dec 20, 2051, 12:00 PM',
    '',
  ]);
});
