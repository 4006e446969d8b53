import Database from 'better-sqlite3';
import { copyFileSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { clipperKey } from '#mail/capture/shared/capture.ts';
import { newTemplate, readTemplate } from '#mail/message-files/shared/routes.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { openZip } from '#core/server/zip-reader.ts';
import { writeZip } from '#core/server/zip-writer.ts';
import { features } from '#features.server.ts';
import { mintLanToken, revokeLanToken } from '#team/phone/shared/devices.ts';
import { backupSettings, restoreFile, restorePending, snapshotList, snapshotNow, type SnapshotFile } from '../shared/routes.ts';

const made: string[] = [];
const folder = (): string => made[made.push(mkdtempSync(join(tmpdir(), 'restore-'))) - 1]!;
afterEach(() => made.splice(0).forEach((path) => rmSync(path, { recursive: true })));

async function snapshotOf(app: TestApp): Promise<SnapshotFile> {
  const written = await app.api(snapshotNow, { dest: 'folder' });
  const listed = await app.api(snapshotList, {});
  if (!written.ok || !listed.ok) throw new Error('no snapshot');
  expect(listed.snapshots).toEqual([{ name: basename(written.path), at: expect.closeTo(Date.now(), -5), bytes: written.bytes }]);
  expect(statSync(written.path).mode & 0o777).toBe(0o600);
  return listed.snapshots[0]!;
}

test('a book moves to another computer with its records, settings and credentials', async () => {
  const backupDir = folder();
  const old = await startTestApp(features);
  await old.store.put('company', { id: 'Comp-1', companyName: 'Harlow' });
  await old.saveConfig({ backupDir, gmailAppPassword: 'four secret words' });
  const template = { folder: 'Spring', subject: 'Grüße', htmlBody: '' };
  for (const name of ['Fair', 'Visit']) await old.api(newTemplate, { name, ...template });
  const { name } = await snapshotOf(old);
  expect(await old.api(backupSettings, {})).toMatchObject({ backupLastPath: join(backupDir, name) });
  const clipper = await old.api(clipperKey, {});
  await old.close();

  const settings = { dataDir: folder() };
  const first = await startTestApp(features, settings);
  await first.store.put('company', { id: 'Comp-other', companyName: 'Set aside' });
  await first.saveConfig({ backupDir: settings.dataDir, gmailAppPassword: 'another' });
  copyFileSync(join(backupDir, name), join(settings.dataDir, name));
  await first.api(newTemplate, { name: 'Visit', ...template, subject: 'Written here' });
  expect(await first.api(restoreFile, { name })).toMatchObject({
    ok: true,
    staged: true,
    requiresRestart: true,
    configRestored: true,
    keyStaged: true,
    asksPassphrase: false,
  });
  expect(first.store.get('company', 'Comp-other')).not.toBeNull();
  await first.saveConfig({ backupDir });
  await first.api(clipperKey, {});
  await first.close();

  const next = await startTestApp(features, settings);
  expect(next.store.getAll('company').map(({ id }) => id)).toEqual(['Comp-1']);
  expect(next.loadConfig()).toMatchObject({ backupDir, gmailAppPassword: 'four secret words' });
  expect(await next.api(clipperKey, {})).toEqual(clipper);
  const subjectOf = async (rel: string): Promise<unknown> => next.api(readTemplate, { rel });
  expect(await subjectOf('Spring/Fair.eml')).toMatchObject({ ok: true, subject: 'Grüße' });
  expect(await subjectOf('Spring/Visit.eml')).toMatchObject({ ok: true, subject: 'Written here' });
  expect(existsSync(`${next.store.path}.pre-restore`)).toBe(true);
  await next.close();
});

test('a staged restore is known until the next start, and a second one keeps the book that the first set aside', async () => {
  const settings = { dataDir: folder() };
  let app = await startTestApp(features, settings);
  const { name } = await snapshotOf(app);
  for (const id of ['first', 'second']) {
    await app.store.put('company', { id });
    await app.api(restoreFile, { name });
    expect(await app.api(restorePending, {})).toMatchObject({ staged: true });
    const cutOff = join(app.store.folder, 'snapshot-upload-1.zip');
    writeFileSync(cutOff, 'as much as had come when the server was killed');
    await app.close();
    app = await startTestApp(features, settings);
    await expect.poll(() => existsSync(cutOff)).toBe(false);
    expect(await app.api(restorePending, {})).toMatchObject({ staged: false });
  }
  await app.close();
  const companiesIn = (copy: string): unknown[] => {
    const book = new Database(`${app.store.path}.${copy}`);
    onTestFinished(() => void book.close());
    return book.prepare('SELECT id FROM company').pluck().all();
  };
  expect(['pre-restore-1', 'pre-restore'].map(companiesIn)).toEqual([['first'], ['second']]);
  expect(existsSync(`${app.config.path}.pre-restore-1`)).toBe(true);
});

test('a restore is undone with the book that it set aside; another program’s database is refused', async () => {
  const settings = { dataDir: folder() };
  const first = await startTestApp(features, settings);
  const { name } = await snapshotOf(first);
  await first.store.put('company', { id: 'of-today' });
  await first.api(restoreFile, { name, includeConfig: false });
  await first.close();

  const next = await startTestApp(features, settings);
  expect(next.store.get('company', 'of-today')).toBeNull();
  const restore = async (path: string): Promise<unknown> =>
    (await next.request('/api/backup/restore?includeConfig=false', { method: 'POST', body: readFileSync(path) })).json();
  const foreign = join(settings.dataDir, 'other.db');
  new Database(foreign).exec('CREATE TABLE songs (id)').close();
  expect(await restore(foreign)).toMatchObject({ ok: false, error: expect.stringContaining('Not a zovira snapshot') });
  expect(await restore(`${next.store.path}.pre-restore`)).toMatchObject({ ok: true, staged: true });
  await next.close();
  const last = await startTestApp(features, settings);
  expect(last.store.get('company', 'of-today')).not.toBeNull();
  await last.close();
});

test('after a restore the App Lock opens with the passphrase of today, not with that of the snapshot', async () => {
  const settings = { dataDir: folder() };
  const backupDir = folder();
  const app = await startTestApp(features, settings);
  await app.saveConfig({ backupDir, gmailAppPassword: 'four secret words' });
  await app.config.setPassphrase('of that day');
  const { name } = await snapshotOf(app);
  await app.config.setPassphrase('of today', 'of that day');
  expect(await app.api(restoreFile, { name })).toMatchObject({ configRestored: true, keyStaged: false });
  const elsewhere = await startTestApp(features, { dataDir: folder() });
  await elsewhere.saveConfig({ backupDir });
  expect(await elsewhere.api(restoreFile, { name })).toMatchObject({ keyStaged: true, asksPassphrase: true });
  await Promise.all([app.close(), elsewhere.close()]);

  const next = await startTestApp(features, settings);
  onTestFinished(() => next.close());
  expect([await next.config.unlock('of that day'), await next.config.unlock('of today')]).toEqual([false, true]);
  expect(next.loadConfig().gmailAppPassword).toBe('four secret words');
});

test('a computer that gets its own settings back keeps the organization’s key, which no member’s snapshot holds', async () => {
  const settings = { dataDir: folder() };
  const app = await startTestApp(features, settings);
  const paired = { orgSyncOrgId: 'org-1', orgSyncKey: 'the one key' };
  await app.saveConfig({ ...paired, installId: 'inst_1', backupDir: folder(), gmailAppPassword: 'four secret words' });
  const { name } = await snapshotOf(app);
  await app.saveConfig({ gmailAppPassword: 'another' });
  expect(await app.api(restoreFile, { name })).toMatchObject({ configRestored: true });
  await app.close();
  const next = await startTestApp(features, settings);
  expect(next.loadConfig()).toMatchObject({ ...paired, gmailAppPassword: 'four secret words' });
  await next.close();
});

test('after a restore a phone that was revoked since the backup stays out, and one that was paired since stays in', async () => {
  const settings = { dataDir: folder() };
  const app = await startTestApp(features, settings);
  await app.saveConfig({ installId: 'inst_1', backupDir: folder() });
  const pair = async (): Promise<string> => {
    const minted = await app.api(mintLanToken, {});
    return minted.ok ? minted.id : '';
  };
  const lost = await pair();
  const { name } = await snapshotOf(app);
  await app.api(revokeLanToken, { id: lost });
  const current = await pair();
  expect(await app.api(restoreFile, { name })).toMatchObject({ configRestored: true });
  await app.close();
  const next = await startTestApp(features, settings);
  expect(next.loadConfig().lanSync?.tokens?.map(({ id }) => id)).toEqual([current]);
  await next.close();
});

test('a restore can leave the settings and the key as they are', async () => {
  const app = await startTestApp(features);
  const { name } = await snapshotOf(app);
  const before = readFileSync(app.config.path, 'utf8');
  expect(await app.api(restoreFile, { name, includeConfig: false })).toMatchObject({ ok: true, configRestored: false, keyStaged: false });
  expect(readFileSync(app.config.path, 'utf8')).toBe(before);
  expect(existsSync(`${app.config.keyPath}.restore`)).toBe(false);
  await app.close();
});

test('a snapshot that a browser unpacked is restored once it is packed again, folder and all', async () => {
  const backupDir = folder();
  const app = await startTestApp(features);
  await app.saveConfig({ backupDir, gmailAppPassword: 'four secret words' });
  const { name } = await snapshotOf(app);
  const zip = await openZip(join(backupDir, name));
  const files = zip.entries.map(async (entry) => ({ name: `zovira-snapshot/${entry.name}`, data: (await zip.read(entry))! }));
  const again = [{ name: '__MACOSX/zovira-snapshot/._zovira.db', data: Buffer.from('x') }, ...(await Promise.all(files))];
  await writeZip(join(backupDir, 'zovira-snapshot-again.zip'), again);
  await zip.close();
  const elsewhere = await startTestApp(features);
  await elsewhere.saveConfig({ backupDir });
  expect(await elsewhere.api(restoreFile, { name: 'zovira-snapshot-again.zip' })).toMatchObject({ configRestored: true, keyStaged: true });
  await Promise.all([app.close(), elsewhere.close()]);
});

test('a file that is no snapshot is refused and nothing is staged', async () => {
  const backupDir = folder();
  const app = await startTestApp(features);
  await app.saveConfig({ backupDir });
  writeFileSync(join(backupDir, 'zovira-snapshot-x.zip'), 'not a zip');
  writeFileSync(join(backupDir, 'notes.zip'), '');
  for (const name of [
    'zovira-snapshot-x.zip',
    'notes.zip',
    '../zovira.config.json',
    `../${basename(backupDir)}/zovira-snapshot-x.zip`,
    'zovira-snapshot-gone.zip',
  ]) {
    expect(await app.api(restoreFile, { name })).toMatchObject({ ok: false, error: expect.stringMatching(/snapshot|folder/) });
  }
  expect(readdirSync(app.store.folder).filter((name) => name.includes('restore'))).toEqual([]);
  await app.close();
});

test('a start without the database that the backups are of tells so, and a new book’s own backups do not', async () => {
  const settings = { dataDir: folder() };
  const first = await startTestApp(features, settings);
  await snapshotOf(first);
  expect(await first.api(restorePending, {})).toMatchObject({ missing: false });
  await first.close();
  rmSync(first.store.path);
  const next = await startTestApp(features, settings);
  expect(await next.api(restorePending, {})).toMatchObject({ missing: true });
  await next.close();
});
