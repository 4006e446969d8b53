import { afterEach, expect, test, vi } from 'vitest';
import { nearDay } from './near-day.ts';
import { _clock } from './time-of-day.ts';

afterEach(() => vi.unstubAllEnvs());

test('after a flight day and time are those of the new place', () => {
  const start = new Date('2027-04-05T16:30:00Z');
  const told = ['Europe/Paris', 'Asia/Tokyo'].map((zone) => {
    vi.stubEnv('TZ', zone);
    return `${nearDay(start, start)}, ${_clock(start)}`;
  });
  expect(told).toEqual(['Apr 5, 6:30 PM', 'Apr 6, 1:30 AM']);
});
