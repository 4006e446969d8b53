import { expect, test } from 'vitest';
import { _enrichFocus } from './document-focus.ts';

const prose = (length: number): string => 'Nothing of note.\n'.repeat(length).slice(0, length);
const factsOf = (...lines: string[]): string[] =>
  _enrichFocus([prose(20_000), ...lines, prose(20_000)].join('\n'))
    .split('contact pages) ===\n')[1]
    ?.split('\n') ?? [];

test('a document is read whole up to the cap, and beyond it by its beginning and its end', () => {
  expect(_enrichFocus(prose(12_000))).toBe(prose(12_000));
  expect(_enrichFocus(`${prose(12_000)}!`)).toMatch(
    /^Nothing[^=]{9513}\n\n=== END OF THE DOCUMENT \(its last 2400 characters\) ===\n[^=]{2399}!$/,
  );
  expect(_enrichFocus(prose(30_000), 20_000)).toContain('its last 2500 characters');
});

test('the lines that name a fact come from anywhere in it, each once and within their budget', () => {
  const lines = [
    '(503) 555-0142',
    '+1 (503) 555-0142',
    'see harlow.io',
    '12 Pier Head Road',
    'Astoria, OR 97103',
    'HQ – upstairs',
    'a@b.test',
  ];
  expect(factsOf(...lines, 'SEE HARLOW.IO', 'order 12345678901234', `www.${'x'.repeat(237)}`)).toEqual(lines);
  expect(factsOf(...Array.from({ length: 90 }, (_, at) => `www.${String(at).padEnd(95, 'x')}`))).toHaveLength(31);
});
