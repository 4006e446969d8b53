import { afterEach, beforeEach, expect, test } from 'vitest';
import { dayFromOutside } from '#book/records/shared/calendar-day.ts';

const zone = process.env['TZ'];
beforeEach(() => void (process.env['TZ'] = 'America/New_York'));
afterEach(() => void (process.env['TZ'] = zone));

test('what another system closed on the last evening of the year is of that year, and a bare day stays the day that it is', () => {
  // Far from today: the days of instants are kept, and other tests ask for those around it in another zone.
  const told = ['2051-01-01T00:15:00.000Z', '2051-01-01T00:00:00Z', '2051-01-01'];
  expect(told.map(dayFromOutside)).toEqual(['2050-12-31', '2051-01-01', '2051-01-01']);
});
