import { expect, test } from 'vitest';
import { deckNotice, fitDeck, type DrawPages } from './deck.ts';
import { metricsName, metricsSheet } from './metrics-sheet.ts';

const target = Math.floor(2 * 1024 * 1024 * 0.7);
/** Pages whose length follows their width. */
const draw =
  (count: number, perPixel: number, heavy = 0): DrawPages =>
  (most, width) =>
    Promise.resolve({
      pages: Array.from({ length: Math.min(count, most) }, (_, at) => 'x'.repeat(at === heavy - 1 ? width * 400 : width * perPixel)),
      total: count,
    });

test.each<[string, DrawPages, { length: number; shrunk: boolean; trimmed: boolean }]>([
  ['fits at once', draw(12, 100), { length: 12, shrunk: false, trimmed: false }],
  ['fits when smaller', draw(12, 130), { length: 12, shrunk: true, trimmed: false }],
  ['has one heavy page', draw(3, 10, 2), { length: 3, shrunk: true, trimmed: false }],
  ['is too long even then', draw(40, 200), { length: 16, shrunk: true, trimmed: true }],
])('a deck that %s', async (_, pages, { length, ...rest }) => {
  const deck = await fitDeck(pages);
  expect(deck).toMatchObject(rest);
  expect(deck?.pages).toHaveLength(length);
  expect(deck?.sum).toBeLessThanOrEqual(target);
});

test('the notice names both counts where pages are missing', async () => {
  expect(deckNotice((await fitDeck(draw(55, 10)))!).title).toMatch(/^40 of 55 pages ready · \d+ KB$/);
  expect(await fitDeck(() => Promise.resolve({ pages: [''], total: 1 }))).toBeUndefined();
});

test('the sheet for the customer has each number under its section', () => {
  const { text, count } = metricsSheet(['## Size', 'Seats "now"', ' ', '## Usage', 'Calls']);
  expect([text, count]).toEqual(['\uFEFFSection,Metric,Value\r\n"Size","Seats ""now""",""\r\n"Usage","Calls",""', 2]);
  expect([metricsName('North & Sons, Ltd.'), metricsName()]).toEqual(['North-Sons-Ltd-quote-metrics.csv', 'quote-metrics.csv']);
});
