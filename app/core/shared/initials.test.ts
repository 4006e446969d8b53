import { expect, test } from 'vitest';
import { initials } from './initials.ts';

test('the titles of a person are none of their initials', () => {
  const names = ['Frau Dr. Anna', 'Herr Prof. Dr. Jens Möller', 'Dr. med. Ann Lee', 'Dr. Oetker', 'Franz Frau', 'Frau'];
  expect(names.map(initials)).toEqual(['A', 'JM', 'AL', 'DO', 'FF', 'F']);
});
