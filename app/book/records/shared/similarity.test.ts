import { expect, test } from 'vitest';
import { _jaroWinkler, isOneEditApart } from './similarity.ts';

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
