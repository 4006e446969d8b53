import { expect, test } from 'vitest';
import { parseColour } from '../colour.ts';
import { luminance, ownGradient } from './own-colour.ts';

const stops = (colour: string): string[] => ownGradient(colour)?.match(/#[\da-f]{6}/g) ?? [];
const contrast = (colour: string): number => 1.05 / (luminance(parseColour(colour) ?? [255, 255, 255]) + 0.05);

test('a colour is darkened just enough for white type', () => {
  for (const colour of ['#ffffff', '#f0e000', '#7dd3fc']) {
    const [first = ''] = stops(colour);
    expect(contrast(first), colour).toBeGreaterThanOrEqual(4.45);
    expect(contrast(first), colour).toBeLessThan(5.4);
  }
  expect(stops('#1F3A5F')).toEqual(['#1f3a5f', '#162a44']);
  expect(ownGradient('blue')).toBeUndefined();
});
