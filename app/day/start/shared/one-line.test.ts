import { expect, test } from 'vitest';
import type { CountBox } from './day.ts';
import { _zvStartOneLine } from './one-line.ts';

test('the day in one line: one figure for what is held and done, and what is overdue apart', () => {
  const emails: CountBox = { go: 'emails', label: 'Emails sent today', value: '5' };
  const other: CountBox = { label: 'New leads', value: '4' };
  const counts: CountBox[] = [
    { go: 'meetings', label: 'Meetings today', value: '2' },
    { go: 'events', label: 'Events today', value: '0' },
    other,
    { go: 'tasks', label: 'Tasks due today', value: '1', note: '3 overdue', warn: true },
    emails,
  ];
  expect(_zvStartOneLine(counts)).toEqual([
    { label: 'Events today', value: '3', note: '2 meetings and calls, 1 task due' },
    { go: 'tasks', label: 'Overdue tasks', value: '3', note: '', warn: true },
    other,
  ]);
  expect(_zvStartOneLine([other, emails])).toEqual([other]);
  expect(_zvStartOneLine(counts.slice(1, 2))).toMatchObject([{ value: '0', note: 'Nothing on the calendar' }]);
});
