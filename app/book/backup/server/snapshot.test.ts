import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { openZip } from '#core/server/zip-reader.ts';
import { tableName } from '#core/shared/records.ts';
import { backup } from './index.ts';
import { makeSnapshot, type SnapshotParts } from './snapshot.ts';

const company = tableName('company');
let app: TestApp;
let folder: string;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'snapshots-'));
  app = await startTestApp([backup]);
});
afterEach(async () => {
  await app.close();
  rmSync(folder, { recursive: true });
});

const parts = (more: Partial<SnapshotParts> = {}): SnapshotParts => ({
  db: app.store,
  dbPath: app.store.path,
  configPath: app.config.path,
  keyPath: app.config.keyPath,
  synced: () => true,
  syncTables: ['team_feed'],
  ownRows: [['account_brief', 'brief_*']],
  cfgStrip: (stored) => stored,
  tmpDir: join(app.dataDir, 'tmp'),
  useWorker: true,
  ...more,
});

async function databaseIn(zipPath: string): Promise<string> {
  const zip = await openZip(zipPath);
  await zip.extract(
    zip.entries.find((entry) => entry.name === 'zovira.db')!,
    join(folder, 'back.db'),
  );
  await zip.close();
  return join(folder, 'back.db');
}

test('a snapshot keeps each record once, so that an erase after its restore leaves nothing', async () => {
  const note = tableName('note');
  for (let i = 0; i < 60; i += 1) await app.store.put(note, { id: `note-${i}`, text: 'She called'.padEnd(300, '.') });
  const path = join(folder, 'whole.zip');
  for (const synced of [true, false]) {
    await makeSnapshot(parts({ synced: () => synced })).write({}, path);
    const copy = await databaseIn(path);
    const inRows = new Database(copy, { readonly: true }).prepare("SELECT count(*) FROM note WHERE data LIKE '%She called%'").pluck().get();
    expect([inRows, readFileSync(copy, 'latin1').split('"text":"She called').length - 1]).toEqual([60, 60]);
  }
});

test("a member's snapshot holds nothing of what colleagues shared, not even a fragment", async () => {
  const shared = { companyName: 'Their Secret Account', syncedFromInstall: 'other' };
  for (let i = 0; i < 50; i += 1) await app.store.put(company, { id: `Comp-${i}`, ...shared }, { actor: 'sync' });
  await app.store.put(company, { id: 'Comp-own', companyName: 'Harlow' });
  await app.store.put(tableName('account_brief'), { id: 'brief_Comp-1', summary: 'Their Secret Account grows' });
  await app.store.put(tableName('team_feed'), { id: 'Feed-1', text: 'Their Secret Account called' });
  for (const id of ['recsync_cursor', 'mail_inbox']) await app.store.put(tableName('sync_state'), { id });
  const audit = (id: string, entityId: string, actor: string, action: string, to = 'Their Secret Account'): unknown =>
    app.store.rawRun('INSERT INTO audit_log (id, data) VALUES (?, ?)', [
      id,
      JSON.stringify({ id, entityType: 'company', entityId, actor, action, changes: [{ k: 'companyName', to }] }),
    ]);
  audit('aud_1', 'Comp-1', 'user', 'update');
  audit('aud_2', 'Comp-deleted', 'sync', 'create');
  audit('aud_3', 'Comp-deleted', 'user', 'delete');
  audit('aud_4', 'Comp-own', 'user', 'update', 'Harlow');
  app.store.rawExec(`CREATE VIRTUAL TABLE search_fts USING fts5 (title); INSERT INTO search_fts VALUES ('Their Secret Account');
    CREATE TABLE _fts_rows (row, text); INSERT INTO _fts_rows VALUES (1, 'Their Secret Account')`);

  for (const useWorker of [true, false]) {
    const path = join(folder, 'member.zip');
    const written = await makeSnapshot(parts({ synced: () => false, useWorker })).write({}, path);
    expect(written.removed).toMatchObject({ company: 50, team_feed: 1, sync_state: 1 });
    const copy = await databaseIn(path);
    expect(readFileSync(copy).includes('Secret')).toBe(false);
    const db = new Database(copy);
    expect(db.prepare('SELECT id FROM company UNION SELECT id FROM sync_state').pluck().all()).toEqual(['Comp-own', 'mail_inbox']);
    expect(db.prepare('SELECT id FROM audit_log').pluck().all()).toContain('aud_4');
    db.close();
    rmSync(copy);
  }
});

test('a snapshot is one moment of a database that goes on being written', async () => {
  app.store.ensureTable(company);
  const snapshots = makeSnapshot(parts());
  const writing = snapshots.write({}, join(folder, snapshots.nameFor(new Date())));
  expect(snapshots.isRunning()).toBe(true);
  for (let i = 0; snapshots.isRunning(); i += 1) await app.store.put(company, { id: `Comp-${i}` }).then(() => new Promise(setImmediate));
  const { how, fname } = await writing;
  const db = new Database(await databaseIn(join(folder, fname)));
  const ids = db.prepare<[], string>('SELECT id FROM company ORDER BY rowid').pluck().all();
  expect(ids).toEqual(ids.map((_, i) => `Comp-${i}`));
  expect(how).toContain('worker');
  expect((await makeSnapshot(parts({ useWorker: false })).write({}, join(folder, 'b.zip'))).how).toContain('online backup');
});

test('a failed snapshot says why and leaves no file behind', async () => {
  await app.saveConfig({ backupDir: folder });
  const path = join(folder, 'zovira-snapshot-a.zip');
  const failing = makeSnapshot(parts({ dbPath: join(folder, 'missing.db') }));
  await expect(failing.write({}, path)).rejects.toThrow(/could not be saved/);
  expect(failing.isRunning()).toBe(false);
  await expect(
    makeSnapshot(
      parts({
        cfgStrip: () => {
          throw new Error('no settings');
        },
      }),
    ).write({}, path),
  ).rejects.toThrow('no settings');
  expect(readdirSync(folder)).toEqual([]);
  expect(readdirSync(join(app.dataDir, 'tmp'))).toEqual([]);
});
