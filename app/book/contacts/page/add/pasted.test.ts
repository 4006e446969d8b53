import { expect, test } from 'vitest';
import { namedBy } from './pasted.ts';

test.each([
  [
    ["Siobhán O'Dwyer", '', ''],
    ['Siobhán', "O'Dwyer"],
  ],
  [
    ['Ann', '', 'Ann Lee <ann@lee.example>'],
    ['Ann', ''],
  ],
  [
    ['', 'Lee', 'Ann <ann@lee.example>'],
    ['', 'Lee'],
  ],
  [
    ['', '', '"Lee, Ann" <ann@lee.example>'],
    ['Ann', 'Lee'],
  ],
  [
    ['', '', 'mailto:ann@lee.example'],
    ['', ''],
  ],
] as const)('a form with %j names %j', ([first, last, address], [given, family]) =>
  expect(namedBy(first, last, address)).toEqual({ first: given, last: family }),
);
