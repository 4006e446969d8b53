import { afterEach, expect, test, vi } from 'vitest';
import { _cfDayOf } from './calendar-day.ts';
import { localFormat } from './local-format.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test('who flies with the app open reads days and times by the clock of where they land', () => {
  vi.useFakeTimers({ now: new Date('2027-01-05T18:00Z') });
  vi.stubEnv('TZ', 'Pacific/Auckland');
  const form = localFormat('en-GB', { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit', second: '2-digit' });
  const read = (): string[] => [_cfDayOf('2027-01-05T12:00:07Z'), form.format(Date.parse('2027-01-05T12:00:07Z'))];
  expect(read()).toEqual(['2027-01-06', '6 Jan, 01:00:07']);
  vi.stubEnv('TZ', 'Asia/Singapore');
  expect(read()).toEqual(['2027-01-05', '5 Jan, 20:00:07']);
});
