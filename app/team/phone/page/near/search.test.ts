import { expect, test } from 'vitest';
import { searchIn } from './search.ts';

test.each(['jose', 'obrien', 'José O’Brien', 'JOSÉ', 'obrien  jose'])('a phone finds José O’Brien by %s', (typed) => {
  const contacts = [{ i: 'Cont-1', n: "José O'Brien", e: 'jb@harlow.example' }];
  expect(searchIn({ at: '', companies: [], contacts })(typed)).toHaveLength(1);
});
