import { expect, test } from 'vitest';
import { _jaroWinkler, isOneEditApart, osa } from './similarity.ts';

test.each([
  ['MARTHA', 'MARHTA', 0.961],
  ['DIXON', 'DICKSONX', 0.813],
  ['DWAYNE', 'DUANE', 0.84],
  ['abc', 'ABC ', 1],
  ['abc', 'xyz', 0],
  ['', '', 0],
])('%s and %s are alike by %d', (a, b, similarity) => expect(_jaroWinkler(a, b)).toBeCloseTo(similarity, 3));

test.each([
  ['abcd', 'abxd', true],
  ['abcd', 'abcde', true],
  ['abcd', 'bcd', true],
  ['abcd', 'abdc', false],
  ['abcd', 'abcdef', false],
  ['ab', 'ab', true],
])('%s and %s are one edit apart: %s', (a, b, apart) => expect(isOneEditApart(a, b)).toBe(apart));

test.each([
  ['mapel', 'maple', 1],
  ['', 'abc', 3],
  ['ca', 'abc', 3],
  ['kitten', 'sitting', 3],
])('from %s to %s it takes %d edits', (a, b, edits) => expect([osa(a, b), osa(b, a)]).toEqual([edits, edits]));
