import { expect, test } from 'vitest';
import { firmInitials, initials } from './initials.ts';

test('the titles of a person are none of their initials', () => {
  const names = ['Frau Dr. Anna', 'Herr Prof. Dr. Jens Möller', 'Dr. med. Ann Lee', 'Dr. Oetker', 'Franz Frau', 'Frau'];
  expect(names.map(initials)).toEqual(['A', 'JM', 'AL', 'DO', 'FF', 'F']);
});

test('Japanese firms are told apart by their names, not by what kind of firm they are', () => {
  expect(['株式会社梅田製作所', '有限会社 中之島商店', '髙島屋㈱', 'Harlow Foods'].map(firmInitials)).toEqual(['梅', '中', '髙', 'HF']);
});
