import { expect, test } from 'vitest';
import { hm, parseDate } from './dates.ts';
import { nameFit } from './fuzzy.ts';
import { parseListing } from './listing-filter.ts';

test.each([
  ['remind me tomorrow at 9', '2026-03-02', '2026-03-03'],
  ['the meeting yesterday', '2026-03-02', '2026-03-01'],
  ['dec 24', '2026-03-02', '2026-12-24'],
  ['jan 5', '2026-12-20', '2027-01-05'],
  ['oct 30th', '2026-12-20', '2026-10-30'],
  ['feb 30', '2026-01-10', '2026-03-02'],
  ['sept. 3', '2026-03-02', '2026-09-03'],
  ['3/15', '2026-02-20', '2026-03-15'],
  ['1/3', '2026-12-28', '2027-01-03'],
  ['3/15/27', '2026-12-20', '2027-03-15'],
  ['next monday', '2026-03-02', '2026-03-09'],
  ['next monday', '2026-03-01', '2026-03-02'],
  ['friday or tuesday', '2026-03-02', '2026-03-03'],
  ['month end', '2026-03-02', ''],
  ['market 12', '2026-03-02', ''],
  ['decide 3 things', '2026-03-02', ''],
])('“%s”, typed on %s, speaks of %s', (text, today, day) => expect(parseDate(text, today)).toBe(day));

test.each([
  ['9:30', 570],
  ['3pm', 900],
  ['3 p.m.', 900],
  ['12 am', 0],
  ['12:15 pm', 735],
  ['7', undefined],
  ['2026-03-02 09:30', undefined],
])('%s is at minute %s', (text, minutes) => expect(hm(text)).toBe(minutes));

test.each([
  ['homes under 750k in riverton', { max: 750_000, town: 'riverton' }],
  ['between 500 and 700k', { min: 500_000, max: 700_000 }],
  ['from 20k to 50,000 dollars', { min: 20_000, max: 50_000 }],
  ['3-4 beds, 400-600k', { beds: 3, min: 400_000, max: 600_000 }],
  ['from 2024 to 2025', {}],
  ['worth >50k', { min: 50_000 }],
  ['no more than $1.2 million', { max: 1_200_000 }],
  ['over €50.000', { min: 50_000 }],
  ['3+ bedrooms', { beds: 3 }],
  ['3br', { beds: 3 }],
  ['my pending listings', { mine: true, status: 'pending' }],
  ['in st. louis', {}],
  ['in the city of riverton', { town: 'of riverton' }],
  ['in lake forest under 95000', { max: 95_000, town: 'lake forest' }],
  ['in san formosa', { town: 'san formosa' }],
  ['pending in escrow near 90210', { status: 'pending', zip: '90210' }],
])('“%s” asks of homes %o', (text, filter) => expect(parseListing(text)).toEqual(filter));

test.each([
  ['mapel stone', 1],
  ['sto', 0.1],
  ['mpl stone', -1],
  ['stone maple stone', -1],
])('%s is %d away from Maple Stone', (query, score) => expect(nameFit(query, 'Maple Stone')).toBe(score));
