import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import type { Config } from '#core/shared/config.ts';
import { backupSettings, saveBackupSettings, snapshotNow } from '../shared/routes.ts';
import { backup } from './index.ts';
import { _maybeAutoBackup } from './schedule.ts';
import { withoutOrgKey } from './shared-data.ts';

test('a snapshot is written when one is due; the newest few stay, and files that are none', async () => {
  const app = await startTestApp([backup]);
  const backupDir = join(app.dataDir, 'kept');
  const written = (): string[] => (existsSync(backupDir) ? readdirSync(backupDir).filter((name) => name !== 'notes.zip') : []);
  let hours = 0;
  const start = Date.now();
  app.now = () => start + hours * 3_600_000;
  await app.saveConfig({ backupDir, backupKeep: 2 });
  const after = async (more: number): Promise<string[]> => {
    hours += more;
    await _maybeAutoBackup(app);
    return written();
  };
  expect(await after(0)).toEqual([]);
  await app.saveConfig({ backupSchedule: 'daily' });
  const [first = ''] = await after(0);
  writeFileSync(join(backupDir, 'notes.zip'), '');
  // Of a snapshot that a shutdown cut off.
  writeFileSync(join(backupDir, `${first}.partial`), '');
  // Settings that were written back from an older copy don't bring a second one.
  await app.saveConfig({ backupLastAt: '' });
  expect(await after(23)).toEqual([first, `${first}.partial`]);
  expect((await after(2)).filter((name) => name.endsWith('.zip'))).toHaveLength(2);
  const third = await after(25);
  expect([third.length, third.includes(first), existsSync(join(backupDir, 'notes.zip'))]).toEqual([2, false, true]);
  expect(await app.api(backupSettings, {})).toMatchObject({
    backupSchedule: 'daily',
    backupKeep: 2,
    backupLastPath: join(backupDir, third[1]!),
  });
  await app.close();
});

test('a clock that was a year ahead costs no snapshot once it is right', async () => {
  const app = await startTestApp([backup]);
  const backupDir = join(app.dataDir, 'kept');
  await app.saveConfig({ backupDir, backupKeep: 1, backupSchedule: 'daily' });
  const at = async (time: number): Promise<string> => {
    app.now = () => time;
    await _maybeAutoBackup(app);
    return readdirSync(backupDir).join();
  };
  const now = Date.now();
  const ahead = await at(now + 365 * 86_400_000);
  const right = await at(now);
  expect(right).not.toBe(ahead);
  expect(await at(now + 3_600_000)).toBe(right);
  await app.close();
});

test('a computer that got its settings from another one makes a snapshot of its own at once', async () => {
  const app = await startTestApp([backup]);
  const backupDir = join(app.dataDir, 'kept');
  const [madeThere, movedHere] = [2, 1].map((hours) => new Date(Date.now() - hours * 3_600_000).toISOString());
  const brought = { backupDir, backupSchedule: 'weekly', backupLastAt: madeThere, backupLastPath: '/there.zip', restoredAt: movedHere };
  await app.saveConfig(brought as Config);
  expect(await app.api(backupSettings, {})).toMatchObject({ backupLastAt: '', backupLastPath: '' });
  await _maybeAutoBackup(app);
  expect(readdirSync(backupDir)).toHaveLength(1);
  await _maybeAutoBackup(app);
  expect(await app.api(backupSettings, {})).toMatchObject({ backupLastPath: join(backupDir, readdirSync(backupDir).join()) });
  await app.close();
});

test('a backup that failed says why, and is tried anew in an hour, or at once when the schedule is saved', async () => {
  const app = await startTestApp([backup]);
  const backupDir = join(app.dataDir, 'stick');
  const trouble = async (): Promise<unknown> => ((await app.api(backupSettings, {})) as { trouble?: string }).trouble;
  writeFileSync(backupDir, 'no folder');
  await app.saveConfig({ backupDir, backupSchedule: 'daily' });
  await _maybeAutoBackup(app);
  expect(await trouble()).toMatch(/\w/);
  rmSync(backupDir);
  await _maybeAutoBackup(app);
  expect(existsSync(backupDir)).toBe(false);
  await app.api(saveBackupSettings, { schedule: 'daily', everyDays: 3, keep: 10 });
  await expect.poll(trouble).toBe('');
  await expect.poll(() => existsSync(backupDir) && readdirSync(backupDir).filter((name) => name.endsWith('.zip')).length).toBe(1);
  await app.close();
});

test('a snapshot that the user makes after a failure leaves no trouble to tell', async () => {
  const app = await startTestApp([backup]);
  const backupDir = join(app.dataDir, 'stick');
  writeFileSync(backupDir, 'no folder');
  await app.saveConfig({ backupDir, backupSchedule: 'daily' });
  await _maybeAutoBackup(app);
  rmSync(backupDir);
  expect(await app.api(snapshotNow, { dest: 'folder' })).toMatchObject({ ok: true });
  expect(await app.api(backupSettings, {})).toMatchObject({ trouble: '' });
  await app.close();
});

test('turning the schedule on brings the first snapshot at once; a number that makes no sense is refused', async () => {
  const app = await startTestApp([backup]);
  expect(await app.api(saveBackupSettings, { schedule: 'daily', everyDays: 0, keep: 10 })).toMatchObject({ ok: false });
  expect(await app.api(saveBackupSettings, { schedule: 'weekly', everyDays: 3, keep: 5 })).toMatchObject({
    ok: true,
    backupSchedule: 'weekly',
  });
  await expect.poll(() => app.loadConfig().backupLastPath).toMatch(/zovira-snapshot-.*\.zip$/);
  await app.close();
});

test('a snapshot from elsewhere is staged from its own bytes, and nothing of it is left lying about', async () => {
  const app = await startTestApp([backup]);
  const snapshot = await app.api(snapshotNow, { dest: 'folder' });
  if (!snapshot.ok) throw new Error(snapshot.error);
  const upload = async (body: Uint8Array<ArrayBuffer>): Promise<unknown> =>
    (await app.request('/api/backup/restore?includeConfig=false', { method: 'POST', body })).json();
  expect(await upload(new Uint8Array([1, 2, 3]))).toMatchObject({ ok: false });
  expect(existsSync(`${app.store.path}.restore`)).toBe(false);
  expect(await upload(new Uint8Array(readFileSync(snapshot.path)))).toMatchObject({ ok: true, staged: true, configRestored: false });
  expect(readdirSync(app.store.folder).filter((name) => name.startsWith('snapshot-upload'))).toEqual([]);
  await app.close();
});

test('a member’s snapshot carries shared data only when both sides say so, and none is written where the organization forbids it', async () => {
  const member = { orgSyncKey: 'k', orgSyncOrgId: 'o' };
  const allowed = { ...member, recSync: { backupPolicy: 'include' } };
  const installs: object[] = [
    {},
    member,
    { ...member, orgSyncHub: true },
    { ...member, backupIncludeSynced: true },
    allowed,
    { ...allowed, backupIncludeSynced: true },
  ];
  expect(installs.map((config) => 'orgSyncKey' in withoutOrgKey({ orgSyncKey: 'sealed' }, config))).toEqual([
    true,
    false,
    true,
    false,
    false,
    true,
  ]);

  const app = await startTestApp([backup]);
  await app.saveConfig({ backupSchedule: 'daily', ...({ orgVault: { publicKey: 'p', localBackups: 'block' } } as object) });
  await _maybeAutoBackup(app);
  expect([app.loadConfig().backupLastAt, (await app.api(snapshotNow, { dest: 'folder' })).ok]).toEqual([undefined, false]);
  await app.close();
});
