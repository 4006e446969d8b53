import { expect, test } from 'vitest';
import { isProtected } from './columns.ts';
import { fieldKey } from './field-key.ts';

test('no field that somebody names gets a key of the app’s own, which nothing would show', () => {
  const keys = ['# of trucks', '% owned', 'Größe (m²)', '#'].map(fieldKey);
  expect(keys).toEqual(['of_trucks', 'owned', 'größe_m²', '']);
  expect(keys.filter(isProtected)).toEqual([]);
});
