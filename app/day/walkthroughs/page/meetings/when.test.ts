import { expect, test } from 'vitest';
import { meetingWhen } from './when.ts';

test.each([
  ['2026-03-10T14:30', 'Today · 2:30 PM'],
  ['2026-03-11T09:00', 'Tomorrow · 9:00 AM'],
  ['2026-03-11', 'Wed, Mar 11'],
  ['', ''],
])('"%s" reads "%s"', (startsAt, words) => {
  expect(meetingWhen(startsAt, new Date('2026-03-10T09:00')).replaceAll('\u202f', ' ')).toBe(words);
});
