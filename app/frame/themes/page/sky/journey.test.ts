import { expect, test } from 'vitest';
import { camAt, DWELL, TRAVEL } from './journey.ts';
import { shoot } from './shots.ts';
import { seedStars } from './stars.ts';

const places = [
  { x: 0, y: 0 },
  { x: 1000, y: 500 },
];
const leg = DWELL + TRAVEL;

test.each([
  ['before the start', -0.01, places[0]],
  ['without a clock', Number.NaN, places[0]],
  ['at rest', DWELL - 1, places[0]],
  ['half-way', DWELL + TRAVEL / 2, { x: 500, y: 250 }],
  ['at the next place', leg, places[1]],
  ['at the first again', 2 * leg, places[0]],
])('the view %s', (_, time, { x, y } = { x: 0, y: 0 }) => {
  const view = camAt(time, places);
  expect(Math.abs(view.x - x)).toBeLessThanOrEqual(26);
  expect(Math.abs(view.y - y)).toBeLessThanOrEqual(16);
});

test('the same stars shine at every start, in three depths', () => {
  const stars = seedStars();
  expect(stars).toEqual(seedStars());
  expect([0.16, 0.3, 0.5].map((depth) => stars.filter((star) => star.depth === depth).length)).toEqual([240, 125, 55]);
});

test('a shooting star falls, whichever side it comes from', () => {
  const shots = Array.from({ length: 60 }, () => shoot(0, 1000, 800));
  expect(shots.every(({ speedY }) => speedY >= 60)).toBe(true);
  expect(new Set(shots.map(({ speedX }) => Math.sign(speedX)))).toEqual(new Set([1, -1]));
});
