import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, onTestFinished, test, vi } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { eachInSteps } from '../pause.ts';
import { reasonOf } from '../trouble.ts';
import { openStore } from './open.ts';
import { openTestStore } from './testing.ts';

const deal = tableName('deal');

test('a staged database takes the place of the old one, which stands aside with its last writes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-store-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const before = openStore(folder);
  await before.put(deal, { id: 'old' });
  await before.backupTo(`${before.path}.restore`);
  await before.put(deal, { id: 'last write' });
  // What a killed server leaves: the last writes are still in the log beside the database.
  const [killed, log] = [`${before.path}.killed`, `${before.path}-wal`];
  copyFileSync(before.path, killed);
  copyFileSync(log, `${killed}-wal`);
  before.close();
  copyFileSync(killed, before.path);
  copyFileSync(`${killed}-wal`, log);

  const after = openStore(folder);
  onTestFinished(() => after.close());
  expect(after.getAll(deal).map(({ id }) => id)).toEqual(['old']);
  expect(existsSync(`${after.path}.restore`)).toBe(false);
  const aside = new Database(`${after.path}.pre-restore`);
  expect(aside.prepare('SELECT id FROM deal ORDER BY rowid').pluck().all()).toEqual(['old', 'last write']);
  aside.close();
});

test('a database of another program is refused with a sentence, and left as it is', () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-store-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'out', 'storage', 'zovira.db');
  mkdirSync(dirname(path), { recursive: true });
  new Database(path).exec('CREATE TABLE contact (name TEXT)').close();
  const before = readFileSync(path);
  let told = '';
  try {
    openStore(folder).close();
  } catch (error) {
    told = reasonOf(error);
  }
  expect(told).toContain('is another program’s: put your last backup in its place');
  expect(readFileSync(path)).toEqual(before);
});

test('what the log gathers moves into the database while the server runs', async () => {
  const store = openTestStore();
  const before = statSync(store.path).size;
  for (let at = 0; at < 500; at += 1) await store.put(deal, { id: `d${at}`, notes: 'n'.repeat(2000) });
  await vi.waitFor(() => expect(statSync(store.path).size).toBeGreaterThan(before + 500 * 2000), 5000);
});

test('the log begins anew while a long job writes', async () => {
  const store = openTestStore();
  const log = `${store.path}-wal`;
  const timesBegun = (): number => readFileSync(log).readUInt32BE(12);
  await store.put(deal, { id: 'first' });
  const before = timesBegun();
  await eachInSteps(Array(50_000).keys(), (at) => {
    void store.put(deal, { id: `d${at % 1000}`, notes: 'n'.repeat(8000) });
    return at % 1000 > 0 || timesBegun() === before;
  });
  expect(timesBegun()).toBeGreaterThan(before);
});
