import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { openTestStore } from '../store/testing.ts';
import { makeMemGuard } from './mem-guard.ts';
import { memoUsage } from './memo-usage.ts';
import { makeRespCache } from './resp-cache.ts';

const deal = tableName('deal');
const minute = 60_000;
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T23:50:00Z') }));
afterEach(() => void vi.useRealTimers());

test('kept copies go when idle, and all at once when memory runs high', () => {
  const lines: string[] = [];
  const dropped: unknown[] = [];
  let used = 59;
  const MB = 1024 * 1024;
  const guard = makeMemGuard({ mem: () => used * MB, limit: 100 * MB, log: (line) => lines.push(line) });
  guard.register('broken', 5, () => {
    throw new Error('stuck');
  });
  guard.register('own age', 5000, (age) => dropped.push(age));
  guard.register('usual age', undefined, (age) => dropped.push(age));
  expect(guard.tick()).toEqual({ used: 59 * MB, press: false });
  expect(dropped.splice(0)).toEqual([5000, 180_000]);
  used = 61;
  for (const ms of [0, minute, 1]) {
    vi.setSystemTime(Date.now() + ms);
    guard.tick();
  }
  expect(dropped).toEqual([0, 0, 0, 0, 0, 0]);
  expect(guard.stats().presses).toBe(3);
  expect(lines.filter((line) => !line.includes('stuck'))).toEqual(Array(2).fill('[memory] 61 MB of 100 MB in use: kept copies let go'));
});

test('an answer is kept until what it was made of changes, and built again while somebody uses it', async () => {
  const store = openTestStore();
  let saves = 0;
  const built: string[] = [];
  const cache = makeRespCache<string>({
    db: store,
    tables: [deal],
    config: { version: () => saves },
    warm: (key) => void (built.push(key), cache.set(key, 'rebuilt')),
  });
  const refresh = async (): Promise<string[]> => {
    cache.refresh();
    await Promise.resolve();
    return built.splice(0);
  };
  expect(cache.get('a')).toBeUndefined();
  cache.set('a', 'first');
  expect([cache.get('a'), cache.get('a', true)]).toEqual(['first', undefined]);
  expect(await refresh()).toEqual([]);

  const stamp = cache.stampNow();
  await store.put(deal, { id: 'x' });
  cache.set('a', 'built before the write', stamp);
  expect(cache.get('a')).toBeUndefined();
  expect(await refresh()).toEqual(['a']);
  saves += 1;
  expect(cache.get('a')).toBeUndefined();
  await refresh();
  vi.setSystemTime(Date.now() + 4.6 * minute);
  expect(cache.get('a')).toBe('rebuilt');
  cache.prime('inbox');
  expect(await refresh()).toEqual(['a', 'inbox']);
  vi.setSystemTime(Date.now() + 31 * minute);
  expect(await refresh()).toEqual([]);

  for (let key = 0; key <= 40; key += 1) cache.set(`k${key}`, 'x');
  expect([cache.size(), cache.get('k0'), cache.get('k1')]).toEqual([40, undefined, 'x']);
});

test('the usage report is computed again only when something it counts changed, or the day did', async () => {
  const store = openTestStore();
  let computed = 0;
  const usage = memoUsage(() => ({ computed: (computed += 1), lastActive: 'now' }), { db: store, tables: [deal] });
  const first = await usage({});
  first.computed = 99;
  expect(await usage({})).toEqual({ computed: 1, lastActive: '2026-03-01T23:50:00.000Z' });
  await store.put(deal, { id: 'x' });
  expect((await usage({})).computed).toBe(2);
  expect((await usage({ userName: 'Ann' })).computed).toBe(3);
  vi.setSystemTime(Date.now() + 9.9 * minute);
  expect((await usage({ userName: 'Ann' })).computed).toBe(3);
  vi.setSystemTime(Date.now() + 0.1 * minute);
  expect((await usage({ userName: 'Ann' })).computed).toBe(4);
});
