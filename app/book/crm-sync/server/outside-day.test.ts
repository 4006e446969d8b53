import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { dayFromOutside } from '#book/records/shared/calendar-day.ts';

beforeEach(() => void vi.stubEnv('TZ', 'America/New_York'));
afterEach(() => void vi.unstubAllEnvs());

test('what another system closed on the last evening of the year is of that year, and a bare day stays the day that it is', () => {
  // Far from today: the days of instants are kept, and other tests ask for those around it in another zone.
  const told = ['2051-01-01T00:15:00.000Z', '2051-01-01T00:00:00Z', '2051-01-01'];
  expect(told.map(dayFromOutside)).toEqual(['2050-12-31', '2051-01-01', '2051-01-01']);
});
