import { afterEach, expect, test, vi } from 'vitest';
import { offeredTime } from '#day/calendar/shared/slot.ts';
import { whenWords } from '../matching.ts';
import { whenText } from './render.ts';

afterEach(() => vi.unstubAllEnvs());

test('after a flight a meeting is written with the time of the new place and its zone', () => {
  const start = '2027-04-05T16:30:00Z';
  const told = ['Europe/Paris', 'Asia/Tokyo'].map((zone) => {
    vi.stubEnv('TZ', zone);
    return [whenText(start, '2027-04-05T17:00:00Z'), whenWords(start, Date.parse('2027-04-01T09:00:00Z')), offeredTime(start)];
  });
  expect(told).toEqual([
    ['Mon, Apr 5, 6:30 PM – 7:00 PM GMT+2', 'Monday, Apr 5 at 6:30 PM', 'Monday, April 5 at 6:30 PM GMT+2'],
    ['Tue, Apr 6, 1:30 AM – 2:00 AM GMT+9', 'Tuesday, Apr 6 at 1:30 AM', 'Tuesday, April 6 at 1:30 AM GMT+9'],
  ]);
});
