import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { installIdentity } from './door.ts';
import { security } from './index.ts';
import { makeKeepId, type KeepId } from './keep-id.ts';

const id = (digit: string): string => `inst_${digit.repeat(16)}`;
let folder: string;
let keepId: KeepId;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zovira-id-'));
  keepId = makeKeepId({ dataDir: join(folder, 'data'), homeDir: join(folder, 'home') });
});
afterEach(() => rmSync(folder, { recursive: true }));

const write = (path: string, installId: string): void => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, JSON.stringify({ installId }));
};

test('an id is found beside the settings, then at home, then in the newest dated copy', () => {
  expect(keepId.recover({})).toBeNull();
  write(join(keepId.files.backups, 'zovira.config.2026-01-01.json'), id('a'));
  write(join(keepId.files.backups, 'zovira.config.2026-01-02.json'), id('b'));
  write(join(keepId.files.backups, 'zovira.config.2026-01-03.json'), 'inst_short');
  expect(keepId.recover({})).toEqual({ id: id('b'), from: 'settings backup zovira.config.2026-01-02.json' });
  write(keepId.files.home, id('c'));
  write(keepId.files.local, `${id('d')}d`);
  expect(keepId.recover({})).toEqual({ id: id('c'), from: 'the copy in ~/.zovira' });
  write(keepId.files.local, id('d'));
  expect(keepId.recover({})).toEqual({ id: id('d'), from: 'install-id.json beside the settings' });
  expect(keepId.recover({ wiped: true })).toBeNull();
});

test('an id is written to both copies when it changes, and never after an erase', () => {
  expect(keepId.remember({ installId: id('a'), wiped: true })).toBe(false);
  expect(existsSync(keepId.files.local)).toBe(false);
  expect([keepId.remember({ installId: id('a') }), keepId.remember({ installId: id('a') })]).toEqual([true, false]);
  for (const path of [keepId.files.local, keepId.files.home])
    expect(JSON.parse(readFileSync(path, 'utf8'))).toMatchObject({ installId: id('a') });
});

test('a data folder has one copy at home, however its path is written', () => {
  const same = makeKeepId({ dataDir: relative('.', join(folder, 'data')), homeDir: join(folder, 'home') });
  expect(same.files.home).toBe(keepId.files.home);
});

test('an install whose settings are lost is still the same install', async () => {
  const settings = { dataDir: join(folder, 'data') };
  const first = await startTestApp([security], settings);
  const made = await first.use(installIdentity)._ensureInstallId();
  await first.close();
  for (const name of ['zovira.config.json', 'zovira.config.backup.json']) rmSync(join(settings.dataDir, name));
  const second = await startTestApp([security], settings);
  expect(await second.use(installIdentity)._ensureInstallId()).toBe(made);
  await second.close();
});
