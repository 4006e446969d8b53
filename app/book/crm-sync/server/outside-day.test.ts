import { afterEach, beforeEach, expect, test } from 'vitest';
import { dayFromOutside } from '#book/records/shared/calendar-day.ts';

const zone = process.env['TZ'];
beforeEach(() => void (process.env['TZ'] = 'America/New_York'));
afterEach(() => void (process.env['TZ'] = zone));

test('what another system closed on the last evening of the year is of that year, and a bare day stays the day that it is', () => {
  const told = ['2027-01-01T00:15:00.000Z', '2027-01-01T00:00:00Z', '2027-01-01'];
  expect(told.map(dayFromOutside)).toEqual(['2026-12-31', '2027-01-01', '2027-01-01']);
});
