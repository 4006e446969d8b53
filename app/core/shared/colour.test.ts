import { expect, test } from 'vitest';
import { contrast, hex, legible, readableOn, siteColour } from './colour.ts';

test.for([
  ['#ABC', '#aabbcc'],
  ['#aabbccdd', '#aabbcc'],
  ['#12345', ''],
  ['#FFF !important', '#ffffff'],
  ['var(--x)', ''],
  ['currentColor', ''],
  ['rgba(0,0,0,.3)', ''],
  ['rgb(255 0 0 / 60%)', '#ff0000'],
  ['rgb(100%,0%,0%)', ''],
  ['hsla(360deg,100%,50%,.2)', '#ff0000'],
  ['Navy', '#000080'],
])('the colour %s reads as "%s"', ([given, read]) => expect(hex(given)).toBe(read));

test.for([
  ['oklch(1 0 0)', '#ffffff'],
  ['oklch(62.8% 0.2577 29.23)', '#ff0000'],
  ['oklch(0.546 0.245 262.881 / 1)', '#155dfc'],
  ['oklch(0.5 0.1 none / 20%)', ''],
  ['#ABC', '#aabbcc'],
])('the colour %s of a website reads as "%s"', ([given, read]) => expect(siteColour(given)).toBe(read));

test.for(['#ffd400', '#ffb3c7', '#ff6600', '#8a8a8a', '#4f46e5', '#0b1d51', '#ffffff', '#000000'])(
  'words on %s can be read, and so can words in it, on light and dark ground',
  (brand) => {
    const pairs = [
      [readableOn(brand), brand],
      [legible(brand, '#0e1729', '#ffffff'), '#ffffff'],
      [legible(brand, '#ecedf7', '#0d0f1a', '#161929'), '#161929'],
    ] as const;
    for (const [words, ground] of pairs) expect(contrast(words, ground)).toBeGreaterThanOrEqual(4.5);
  },
);

test('a colour that can be read as it is stays so', () => expect(legible('#4f46e5', '#0e1729', '#ffffff')).toBe('#4f46e5'));
