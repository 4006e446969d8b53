import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { keepWorkZonesFresh } from './timers.ts';

test('work zones are swept at once, and refreshed once after a write', async () => {
  const app = await startTestApp([]);
  const asked: unknown[] = [];
  const timers = new Map<number, () => unknown>();
  const api = async (_: unknown, sent: unknown): Promise<never> => void asked.push(sent) as never;
  await keepWorkZonesFresh({ store: app.store, api, every: (_, ms, work) => void timers.set(ms, work) });
  const look = timers.get(120_000)!;
  await look();
  await app.store.put('note', { id: 'n' });
  await look();
  await look();
  expect(asked).toEqual([{ why: 'sweep' }, { why: 'record changed' }]);
  await app.close();
});
