import { expect, test } from 'vitest';
import { lotWords } from './lot-size.ts';

test.each([
  ['7405', '7,405 sq ft'],
  ['0.17', '0.17 ac'],
  ['0.1721763 ac', '0.17 ac'],
  ['0.2300001', '0.23 ac'],
  ['0.003', '0.003 ac'],
  ['1.5 acres', '1.5 acres'],
  ['', ''],
])('a lot of “%s” is told as “%s”', (given, told) => expect(lotWords(given)).toBe(told));
