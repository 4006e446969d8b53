import { expect, test } from 'vitest';
import { accentStops, parseColour, themeStops, toHex, toHsl } from './colour.ts';

test.each([
  ['#abc', [170, 187, 204]],
  ['#abcd', [170, 187, 204]],
  [' #9333EAff ', [147, 51, 234]],
  ['rgba(10, 20, 30, 0.5)', [10, 20, 30]],
  ['rgb(10 20 30)', [10, 20, 30]],
  ['#12345', undefined],
  ['#1234567', undefined],
  ['blue', undefined],
])('%s is read as a colour, or as none', (text, rgb) => {
  expect(parseColour(text)).toEqual(rgb);
});

test.each(['#9333ea', '#0d9488', '#808080', '#000000', '#ffcc00'])('%s comes back from hue, saturation and lightness', (colour) => {
  expect(toHex(toHsl(parseColour(colour)!))).toBe(colour);
});

test.each([
  ['#9333ea', '#06b6d4'],
  ['#2563eb', '#0891b2'],
  ['#0d9488', '#4f46e5'],
  ['#ea580c', '#db2777'],
  ['#dc2626', '#c026d3'],
  ['#64748b', '#0891b2'],
  ['#808080', '#64748b'],
  ['no colour', '#06b6d4'],
])('a band that begins with %s runs to %s', (accent, second) => {
  expect(accentStops(accent).b).toBe(second);
});

test('the theme gives both colours of a band, grey ones for a grey theme', () => {
  expect(themeStops('#777')).toEqual({ a: '#334155', b: '#64748b' });
  expect(themeStops('')).toBeUndefined();
  const { a, b } = themeStops('#4d3db8')!;
  expect([toHsl(parseColour(a)!).hue, toHsl(parseColour(b)!).hue].map(Math.round)).toEqual([248, 272]);
});
