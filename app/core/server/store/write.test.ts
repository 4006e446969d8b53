import { statSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { behindTheScenes } from '../pause.ts';
import type { Write } from '../store.ts';
import { openStore } from './open.ts';
import { openTestStore } from './testing.ts';

const deal = tableName('deal');
const queue = tableName('queue');
const ann = { installId: 'install-ann', name: 'Ann', email: 'ann@harlow.example' };

test('the first write of a type makes its table, and no other name reaches a statement', async () => {
  const store = openTestStore();
  expect(store.get(deal, 'a')).toBeNull();
  expect(store.getAll(deal)).toEqual([]);
  expect(await store.find(deal)).toEqual([]);
  expect(store.rawAll(`SELECT name FROM sqlite_master WHERE name = 'deal'`)).toEqual([]);
  await store.put(deal, { id: 'a', name: 'Harlow' });
  expect(store.get(deal, 'a')).toMatchObject({ id: 'a', name: 'Harlow' });

  for (const name of ['Deal', 'my-deal', 'deal"; DROP TABLE deal; --']) {
    await expect(store.put(name as typeof deal, { id: 'a' })).rejects.toThrow(
      `Invalid entity type name: ${name} (lowercase letters, numbers, underscores only)`,
    );
  }
  for (const record of [{ id: '' }, {}, null, [], 'a'])
    await expect(store.put(deal, record as { id: string })).rejects.toThrow('Record must have an id');
  expect(store.count(deal)).toBe(1);
});

test('who created a record, and when, stays; each write carries its own stamp', async () => {
  const self = { ...ann };
  const store = openTestStore({ self: () => self });
  const first = await store.put(deal, { id: 'a', createdAt: '2020-01-01T00:00:00.000Z' });
  expect(first).toMatchObject({ createdAt: '2020-01-01T00:00:00.000Z', createdBy: 'Ann', createdByInstallId: 'install-ann' });

  Object.assign(self, { installId: 'install-ben', name: 'Ben' });
  const stolen = { createdAt: '2024-01-01T00:00:00.000Z', createdBy: 'Ben', createdByInstallId: 'install-ben' };
  for (const actor of ['user', 'system']) {
    const second = await store.put(deal, { id: 'a', ...stolen }, { actor });
    expect(second).toMatchObject({
      createdAt: first.createdAt,
      createdBy: 'Ann',
      createdByInstallId: 'install-ann',
      updatedByInstallId: 'install-ben',
    });
    expect(second.updatedAt! >= first.updatedAt!).toBe(true);
  }
  await store.put(deal, { id: 'b', syncedFromInstall: 'install-cat' }, { actor: 'sync' });
  expect(await store.put(deal, { id: 'b', SyncedFromInstall: 'x', syncedFromInstall: 'install-ben' })).toMatchObject({
    syncedFromInstall: 'install-cat',
  });
  expect(store.get(deal, 'b')).not.toHaveProperty('SyncedFromInstall');
});

test('a write that asks for changes alone leaves a record that would come out the same', async () => {
  const heard: Write[] = [];
  const store = openTestStore({
    beforeWrite: ({ record }) => void (record['state'] = record['state'] === 'NY' ? 'New York' : record['state']),
    onWrite: (write) => heard.push(write),
  });
  const first = await store.put(deal, { id: 'a', state: 'NY' }, { onlyChanges: true });
  expect(await store.patch(deal, 'a', { state: 'NY' }, { onlyChanges: true })).toEqual(first);
  expect(heard).toHaveLength(1);
  expect(store.count('audit_log')).toBe(1);
  await store.patch(deal, 'a', { state: 'Ohio' }, { onlyChanges: true });
  expect(heard).toHaveLength(2);
  expect(store.shape(deal, { state: 'NY' })).toEqual({ id: '', state: 'New York' });
});

test('thirty partial saves at once all survive', async () => {
  const store = openTestStore();
  await store.put(deal, { id: 'a' });
  const fields = Array.from({ length: 30 }, (_, i) => `field${i}`);
  await Promise.all(fields.map((field) => store.patch(deal, 'a', { [field]: 'kept' })));
  expect(store.get(deal, 'a')).toMatchObject(Object.fromEntries(fields.map((field) => [field, 'kept'])));

  await store.patch(deal, 'a', { field0: undefined });
  expect(store.get(deal, 'a')).not.toHaveProperty('field0');
  expect(await store.patch(deal, 'nobody', { name: 'x' })).toBeNull();
  expect(store.get(deal, 'nobody')).toBeNull();
});

test('features shape what is written and hear of it, except in unaudited tables', async () => {
  const heard: Write[] = [];
  const store = openTestStore({
    unaudited: ['queue'],
    beforeWrite: ({ record, previous }) => void (record.trail = `${previous?.trail ?? ''}+`),
    onWrite: (write) => heard.push(write),
  });
  const sent = { id: 'a', name: 'Harlow' };
  await store.put(deal, sent);
  await store.put(deal, sent, { actor: 'zone' });
  await store.put(queue, { id: 'q' });
  expect(sent).toEqual({ id: 'a', name: 'Harlow' });
  expect(store.get(deal, 'a')?.trail).toBe('++');
  expect(store.get(queue, 'q')?.trail).toBe('+');

  await store.remove(deal, 'a', { actor: 'sync' });
  await store.remove(deal, 'a');
  await store.remove(queue, 'q');
  expect(heard.map(({ action, table, actor, previous }) => [action, table, actor, previous?.trail])).toEqual([
    ['create', 'deal', 'user', undefined],
    ['update', 'deal', 'zone', '+'],
    ['delete', 'deal', 'sync', undefined],
  ]);
  expect(heard.at(-1)?.record).toMatchObject({ id: 'a', trail: '++' });
  expect(store.getAll('audit_log').map((row) => row.entityType)).toEqual(['deal', 'deal', 'deal']);
});

test('a job that writes much leaves others their turn', async () => {
  const store = openTestStore();
  let [isDone, turns] = [false, 0];
  const job = behindTheScenes(async () => {
    for (let at = 0; at < 2000; at += 1) await store.put(deal, { id: `d${at}` });
    isDone = true;
  });
  for (; !isDone; turns += 1) await turn();
  await job;
  expect(turns).toBeGreaterThan(5);
});

test('links run both ways, once, and outlive their records', async () => {
  const store = openTestStore();
  await store.put(deal, { id: 'a' });
  for (const [from, to] of [
    ['a', 'b'],
    ['b', 'a'],
    ['a', 'b'],
  ] as const)
    await store.link(from, to);
  await store.remove(deal, 'a');
  expect([store.getLinked('a'), store.getLinked('b')]).toEqual([['b'], ['a']]);
  await store.unlink('b', 'a');
  expect([store.getLinked('a'), store.getLinked('b')]).toEqual([[], []]);
});

test('what a full disk refuses is told in a sentence and leaves nothing behind; with room again, all is as before', async () => {
  const store = openTestStore();
  await store.put(deal, { id: 'a', text: 'stands' });
  const [{ page_count: pages }] = store.rawAll<{ page_count: number }>('PRAGMA page_count') as [{ page_count: number }];
  store.rawAll(`PRAGMA max_page_count = ${pages + 40}`);
  const kept: string[] = ['a'];
  const refusals = new Set<string>();
  // Now the record and now its audit row is the one that finds no room.
  for (let at = 0; at < 60; at += 1) {
    const id = `b${at}`;
    await store.put(deal, { id, text: 'x'.repeat(500 * (60 - at)) }).then(
      () => kept.push(id),
      (error: Error) => refusals.add(error.message),
    );
  }
  expect([...refusals]).toEqual(['This could not be saved because the disk is full: make some room on it, then try again.']);
  expect(store.getAll(deal).map(({ id }) => id)).toEqual(kept);
  await expect(store.link('a'.repeat(100_000), 'b')).rejects.toThrow('because the disk is full');
  expect(store.count('audit_log')).toBe(kept.length);

  store.rawAll('PRAGMA max_page_count = 1000000');
  await store.put(deal, { id: 'a', text: 'goes on' });
  expect(store.get(deal, 'a')).toMatchObject({ text: 'goes on' });
  expect(store.rawAll('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }]);
});

test('the log of a large import gives its room on the disk back while the app stays open', async () => {
  const store = openTestStore();
  const megabytes = (): number => statSync(`${store.path}-wal`).size / 1024 ** 2;
  store.sideExec('CREATE TABLE large (text TEXT)');
  store.rawRun(
    `WITH RECURSIVE at (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM at WHERE n < 60)
    INSERT INTO large SELECT hex(zeroblob(500000)) FROM at`,
  );
  expect(megabytes()).toBeGreaterThan(50);
  await vi.waitFor(async () => {
    for (let at = 0; at < 500; at += 1) await store.put(deal, { id: 'a', at });
    expect(megabytes()).toBeLessThan(20);
  });
});

test('the stamp of some tables holds after a restart, and moves with whatever writes one of them', async () => {
  const store = openTestStore();
  const stamp = (of = store): string => of.stampOf(['contact', deal]);
  const seen = [stamp(), stamp()];
  await store.put('note', { id: 'n' });
  const again = openStore(join(store.folder, '../..'));
  seen.push(stamp(), stamp(again));
  again.close();
  expect(new Set(seen).size).toBe(1);
  for (const write of [
    () => store.put('contact', { id: 'c' }),
    () => store.patch('contact', 'c', { name: 'Ann' }),
    () => store.rawRun(`UPDATE contact SET data = '{}'`),
    () => store.remove('contact', 'c'),
  ]) {
    await write();
    expect(seen).not.toContain(stamp());
    seen.push(stamp());
  }
});
