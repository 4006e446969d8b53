import { expect, test } from 'vitest';
import { signupRoster } from './rosters.ts';

test('a computer on which two addresses were verified counts once, and stands in one row', () => {
  const signups = ['ann@quill.example', 'ann@home.example'].map((email) => ({ email, installIds: ['inst_a', 'inst_b'] }));
  const { roster, pending, tombstoned } = signupRoster(signups, new Set(), new Set(['inst_b']));
  expect(roster).toMatchObject({ count: 2, installsSeen: 2 });
  const email = 'ann@quill.example, ann@home.example';
  expect(pending).toMatchObject([{ installId: 'inst_a', email }]);
  expect(tombstoned).toMatchObject([{ installId: 'inst_b', email }]);
});
