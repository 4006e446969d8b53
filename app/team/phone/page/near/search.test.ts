import { expect, test } from 'vitest';
import { ago, searchIn } from './search.ts';

test.each(['jose', 'obrien', 'José O’Brien', 'JOSÉ', 'obrien  jose'])('a phone finds José O’Brien by %s', (typed) => {
  const contacts = [{ i: 'Cont-1', n: "José O'Brien", e: 'jb@harlow.example' }];
  expect(searchIn({ at: '', companies: [], contacts })(typed)).toHaveLength(1);
});

test('a phone finds an account before the many whose address bears its name', () => {
  const contacts = Array.from({ length: 70 }, (_, at) => ({ i: `Cont-${at}`, n: `Person ${at}`, e: `p${at}@harlow.example` }));
  const found = searchIn({ at: '', companies: [{ i: 'Comp-1', n: 'Harlow', d: 'https://harlow.example' }], contacts })('harlow');
  expect(found.slice(0, 2).map(({ title }) => title)).toEqual(['Harlow', 'Person 0']);
});

test('a note of another year tells which', () => {
  const now = Date.parse('2026-12-31T12:00');
  expect([ago('2026-03-04T12:00', now), ago('2024-03-04T12:00', now)]).toEqual(['Mar 4', 'Mar 4, 2024']);
});
