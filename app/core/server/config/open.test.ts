import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { credentialMask } from '#core/shared/config.ts';
import type { ConfigRules } from '../feature.ts';
import { openConfig } from './open.ts';

interface Account {
  email: string;
  password?: string;
  label?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    testNumbers: Record<string, number>;
    testName: string;
    testKey: string;
    testAccounts: Account[];
    testSignIn: { account: string; refreshToken: string; expiresAt: number };
    testService: { clientId: string; clientSecret?: string; accessToken?: string };
    testServers: { name: string; headers: Record<string, string> }[];
    testMinted: string;
  }
}
const rules: ConfigRules[] = [
  {
    secrets: [
      'testKey',
      'testAccounts[].password',
      'testService.clientSecret',
      'testService.accessToken',
      'testServers[].headers',
      'testMinted',
    ],
    withheld: ['testSignIn'],
    mintedOnce: ['testMinted'],
    defaults: (config) => ({ testName: config.testName || 'nobody' }),
    forPage: (config) => ({ testName: config.testSignIn?.account ?? '' }),
  },
];

let folder: string;
const open = () => openConfig(folder, rules, () => {});
const onDisk = (name = 'zovira.config.json'): string => readFileSync(join(folder, name), 'utf8');
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'zovira-config-'))));
afterEach(() => rmSync(folder, { recursive: true }));

test('thirty partial saves at once all survive, in memory and on disk', async () => {
  const config = open();
  const keys = Array.from({ length: 30 }, (_, at) => `n${at}`);
  await Promise.all(keys.map((key, at) => config.save((now) => ({ testNumbers: { ...now.testNumbers, [key]: at } }))));
  await Promise.all([config.save({ testName: 'Ann' }), config.save({ testKey: 'k-1' })]);
  const expected = { testNumbers: Object.fromEntries(keys.map((key, at) => [key, at])), testName: 'Ann', testKey: 'k-1' };
  expect(config.load()).toEqual(expected);
  expect(open().load()).toEqual(expected);
});

test('credentials are sealed in every file, whatever their depth, and only their owner can read them', async () => {
  writeFileSync(join(folder, 'zovira.config.json'), '{"testKey":"secret-0"}');
  const config = open();
  expect(config.load().testKey).toBe('secret-0');
  await config.save({
    testAccounts: [{ email: 'a@x.example', password: 'secret-1' }],
    testSignIn: { account: 'ann@x.example', refreshToken: 'secret-2', expiresAt: 5 },
    testServers: [{ name: 'tools', headers: { authorization: 'secret-3' } }],
  });
  const texts = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  expect(texts.length).toBeGreaterThan(4);
  for (const file of texts) {
    expect(readFileSync(file, 'utf8')).not.toContain('secret-');
    expect(statSync(file).mode & 0o777).toBe(0o600);
  }
  expect(open().load().testSignIn).toEqual({ account: 'ann@x.example', refreshToken: 'secret-2', expiresAt: 5 });
});

test('a broken file is restored from its backup', async () => {
  await open().save({ testName: 'Ann' });
  writeFileSync(join(folder, 'zovira.config.json'), '{"testName":');
  expect(open().load().testName).toBe('Ann');
  expect(JSON.parse(onDisk())).toEqual({ testName: 'Ann' });
});

test.skipIf(process.platform === 'win32')('a file that can not be read for now is not taken for an empty one', async () => {
  await open().save({ testName: 'Ann' });
  const path = join(folder, 'zovira.config.json');
  renameSync(path, `${path}.away`);
  rmSync(join(folder, 'zovira.config.backup.json'));
  // A socket is there and refuses to be read, as a file does when too many are open.
  const socket = createServer().listen(path);
  await once(socket, 'listening');
  const config = open();
  await expect(config.save({ testNumbers: { a: 1 } })).rejects.toThrow();
  await new Promise((closed) => socket.close(closed));
  renameSync(`${path}.away`, path);
  await open().save({ testNumbers: { a: 1 } });
  expect(open().load()).toEqual({ testName: 'Ann', testNumbers: { a: 1 } });
});

test('what was read while locked and saved after the unlock blanks no credential', async () => {
  const config = open();
  await config.save({
    testKey: 'k-1',
    testAccounts: [
      { email: 'a@x.example', password: 'p-1' },
      { email: 'b@x.example', password: 'p-2' },
    ],
  });
  await config.setPassphrase('correct horse');
  expect(config.lock()).toBe(true);
  const locked = config.load();
  expect(locked).toMatchObject({ testKey: '', testAccounts: [{ password: '' }, { password: '' }] });
  await config.save({ testKey: 'written while locked', testName: 'Ann' });
  expect(onDisk()).not.toContain('written while locked');

  expect(await config.unlock('correct horse')).toBe(true);
  const [, second] = locked.testAccounts ?? [];
  await config.save({ ...locked, testName: 'Ann', testAccounts: [{ ...second!, label: 'Work' }] });
  expect(config.load()).toMatchObject({
    testKey: 'k-1',
    testName: 'Ann',
    testAccounts: [{ email: 'b@x.example', password: 'p-2', label: 'Work' }],
  });
});

test('a sealed value that does not open stays on disk until a new one is given', async () => {
  const damaged = `enc:v1:${'0'.repeat(24)}:${'0'.repeat(32)}:00`;
  writeFileSync(join(folder, 'zovira.config.json'), JSON.stringify({ testKey: damaged }));
  const config = open();
  await config.save({ ...config.load(), testName: 'Ann' });
  await config.saveFromPage({ testKey: '' });
  expect(config.load().testKey).toBe('');
  expect(JSON.parse(onDisk()).testKey).toBe(damaged);
  await config.save({ testKey: 'new' });
  expect(open().load().testKey).toBe('new');
});

test('a window sees masks, and what it sends back changes only what the user typed', async () => {
  const config = open();
  const accounts = [{ email: 'a@x.example', password: 'p-1' }, { email: 'b@x.example', password: 'p-2' }, { email: 'c@x.example' }];
  await config.save({
    testKey: 'k-1',
    testAccounts: accounts,
    testSignIn: { account: 'ann@x.example', refreshToken: 'r-1', expiresAt: 5 },
    testService: { clientId: 'id', clientSecret: 's-1' },
  });
  const seen = config.forPage();
  expect(seen).toEqual({
    testKey: credentialMask,
    testAccounts: [
      { email: 'a@x.example', password: credentialMask },
      { email: 'b@x.example', password: credentialMask },
      { email: 'c@x.example' },
    ],
    testService: { clientId: 'id', clientSecret: credentialMask, accessToken: '' },
    testName: 'ann@x.example',
  });

  const [first, second] = seen.testAccounts ?? [];
  await config.saveFromPage({ testKey: '', testAccounts: [second!, { ...first!, password: 'typed' }], testService: { clientId: 'other' } });
  expect(config.load()).toMatchObject({
    testKey: 'k-1',
    testAccounts: [
      { email: 'b@x.example', password: 'p-2' },
      { email: 'a@x.example', password: 'typed' },
    ],
    testSignIn: { refreshToken: 'r-1' },
    testService: { clientId: 'other', clientSecret: 's-1' },
  });

  await config.saveFromPage({ testKey: null, testAccounts: [{ email: 'b@x.example', password: null }] });
  expect(config.load().testKey).toBeUndefined();
  expect(config.load().testAccounts).toEqual([{ email: 'b@x.example' }]);
});

test('no save drops what the install made for itself once', async () => {
  const config = open();
  await config.save({ testMinted: 'm-1' });
  await config.save({ testMinted: undefined });
  await config.save({ testMinted: '' });
  expect(config.load().testMinted).toBe('m-1');
  await config.save({ testMinted: 'm-2' });
  expect(config.load().testMinted).toBe('m-2');
});

test('older copies that hold a credential in the clear are sealed', async () => {
  const config = open();
  writeFileSync(join(folder, 'zovira.config.json.pre-restore'), '{"testKey":"old","testName":"Ann"}');
  writeFileSync(join(folder, 'zovira.config.old.json'), '{"testName":"Ann"}');
  expect(config.sealBackups()).toBe(1);
  expect(JSON.parse(onDisk('zovira.config.json.pre-restore'))).toEqual({ testKey: expect.stringMatching(/^enc:v1:/), testName: 'Ann' });
  expect(config.sealBackups()).toBe(0);
});
