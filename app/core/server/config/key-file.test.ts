import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openKeyFile } from './key-file.ts';

let path: string;
const lines: string[] = [];
const open = () => openKeyFile(path, (line) => lines.push(line));
const write = (suffix: string, text: string): void => writeFileSync(path + suffix, text);
const plain = (digit: string): string => `plain:v1:${digit.repeat(64)}`;
beforeEach(() => void (path = join(mkdtempSync(join(tmpdir(), 'zovira-key-')), 'secret.key')));
afterEach(() => rmSync(join(path, '..'), { recursive: true }));

test.each<[string, Record<string, string>, string | undefined]>([
  ['the key file rules, and its copy follows', { '': plain('a'), '.bak': plain('b') }, 'a'],
  ['a missing key file comes back from its copy', { '.bak': plain('b') }, 'b'],
  ['a damaged one too', { '': 'plain:v1:aa', '.bak': plain('b') }, 'b'],
  ['a staged restore goes before both', { '': plain('a'), '.bak': plain('b'), '.restore': plain('c') }, 'c'],
  ['an unknown form without a copy opens nothing and is left as it is', { '': 'something else' }, undefined],
])('%s', (_name, files, digit) => {
  for (const [suffix, text] of Object.entries(files)) write(suffix, text);
  const key = open().key();
  expect(key?.toString('hex')).toBe(digit?.repeat(64));
  expect(readFileSync(path, 'utf8')).toBe(digit ? plain(digit) : files['']);
  if (digit) expect(readFileSync(`${path}.bak`, 'utf8')).toBe(plain(digit));
  expect(existsSync(`${path}.restore`)).toBe(false);
});

test('a copy that can’t be renewed leaves the key in use', () => {
  write('', plain('a'));
  mkdirSync(`${path}.bak.new`);
  const file = open();
  expect([file.key()?.toString('hex'), file.hasPassphrase()]).toEqual(['a'.repeat(64), false]);
  expect(lines.at(-1)).toContain('could not renew secret.key.bak');
});

test('a passphrase wraps the key in both files, is asked at the next start, and goes only with itself', async () => {
  const setAside = ['.pre-restore', '.pre-restore-1'];
  for (const copy of setAside) write(copy, plain('d'));
  const first = open();
  const key = first.key();
  expect(key).toHaveLength(32);
  expect(first.lock()).toBe(false);
  expect(await first.setPassphrase('short')).toEqual({ ok: false, error: 'Passphrase must be at least 6 characters' });
  expect(await first.setPassphrase('correct horse')).toEqual({ ok: true });
  for (const copy of ['', '.bak', ...setAside]) expect(readFileSync(path + copy, 'utf8')).toMatch(/^wrapped:v1:/);

  const second = open();
  expect([second.key(), second.hasPassphrase()]).toEqual([undefined, true]);
  expect(await second.setPassphrase('battery staple', 'wrong')).toEqual({ ok: false, error: 'Current passphrase is wrong' });
  expect(await second.unlock('wrong')).toBe(false);
  expect(await second.unlock('correct horse')).toBe(true);
  expect(await second.setPassphrase('battery staple')).toEqual({ ok: false, error: 'Current passphrase is wrong' });
  expect(await second.removePassphrase('wrong')).toEqual({ ok: false, error: 'Passphrase is wrong' });
  expect(second.key()).toEqual(key);
  expect(await second.removePassphrase('correct horse')).toEqual({ ok: true });
  expect(open().key()).toEqual(key);
});
