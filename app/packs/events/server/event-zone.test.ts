import { afterEach, expect, test, vi } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { timeWithZone } from '#day/calendar/shared/event-time.ts';
import { features } from '#features.server.ts';
import { keepOlderZones } from './upkeep.ts';

afterEach(() => vi.unstubAllEnvs());

test('an event stays at its hour when its host travels, and moves to the zone that is written behind its time', async () => {
  vi.stubEnv('TZ', 'Pacific/Auckland');
  const app = await startTestApp(features);
  const table = tableName('marketing_event');
  await app.store.put(table, { id: 'Event-1', name: 'Gate day', date: '2027-01-14', time: '9:00 AM' } as object & { id: string });
  vi.stubEnv('TZ', 'Asia/Singapore');
  const told = (): [string, string] => {
    const event = app.store.get(table, 'Event-1')!;
    return [timeWithZone(event), new Date(_evWindowMs(event).startsAt).toISOString()];
  };
  expect(told()).toEqual(['9:00 AM GMT+13', '2027-01-13T20:00:00.000Z']);
  await app.store.patch(table, 'Event-1', { time: '10:00 AM' } as object);
  expect(told()).toEqual(['10:00 AM GMT+13', '2027-01-13T21:00:00.000Z']);
  await app.store.patch(table, 'Event-1', { time: '9:00 AM CET' } as object);
  expect(told()).toEqual(['9:00 AM CET', '2027-01-14T08:00:00.000Z']);
  await app.close();
});

test('an event from before, whose time names no zone, is given that of the computer; one that is over or names its own is left', async () => {
  vi.stubEnv('TZ', 'Pacific/Auckland');
  const app = await startTestApp(features);
  const table = tableName('marketing_event');
  for (const [id, date, time] of [
    ['old', '2040-01-14', '9:00 AM'],
    ['named', '2040-01-14', '9:00 AM CET'],
    ['over', '2021-01-14', '9:00 AM'],
  ] as const) {
    // As it was stored then.
    await app.store.put(table, { id, date, time } as { id: string }, { actor: 'sync' });
  }
  await keepOlderZones(app);
  expect(['old', 'named', 'over'].map((id) => app.store.get(table, id)?.['timeZone'])).toEqual(['Pacific/Auckland', undefined, undefined]);
  await app.close();
});
