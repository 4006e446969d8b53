import { expect, test } from 'vitest';
import { _toNumber, _zvRevenueParse } from './typed-number.ts';

test.each([
  ['Over $100 million annually', 100_000_000],
  ['1.5 B', 1_500_000_000],
  ['250k', 250_000],
  ['$1,234.5', 1235],
  ['$40 million in 2025', 40_000_000],
  ['rund 2,5 Mio Euro', 2_500_000],
  ['1.500,00', 1500],
  ...['between 10 and 50 million', '12 months', '$2 trillion', '$312,00O'].map((text): [string, string] => [text, text]),
  [99.6, 100],
  ['n/a', 'n/a'],
  ['', ''],
  [undefined, ''],
])('%s is a revenue of %s', (text, revenue) => {
  expect(_zvRevenueParse(text)).toBe(revenue);
});

test('a plain number is the first figure alone', () => {
  expect(['about 1,200 people', '2 million', '-3', 'none', null].map(_toNumber)).toEqual([1200, 2, -3, undefined, undefined]);
});
