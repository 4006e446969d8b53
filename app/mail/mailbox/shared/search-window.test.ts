import { expect, test } from 'vitest';
import { _win, isInWindow } from './search-window.ts';

const monday = new Date(2026, 1, 2, 9);

test.each([
  ['yesterday', '', ['2026-02-01', '2026-02-02']],
  ['week', 'last', ['2026-01-26', '2026-02-02']],
  ['week', 'this', ['2026-02-02', '']],
  ['month', 'last', ['2026-01-01', '2026-02-01']],
  ['february', '', ['2026-02-01', '2026-03-01']],
  ['march', '', ['2025-03-01', '2025-04-01']],
  ['roof', 'last', null],
])('"%s" after "%s", on a Monday in February', (word, before, days) => expect(_win(word, before, monday)).toEqual(days));

test('a window holds the days of the user’s clock', () => {
  const yesterday = _win('yesterday', '', monday)!;
  const times = [new Date(2026, 1, 1, 0, 1), new Date(2026, 1, 1, 23, 59), new Date(2026, 1, 2, 0, 1)];
  expect(times.map((time) => isInWindow(time.toISOString(), yesterday))).toEqual([true, true, false]);
});
