import { EventEmitter } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { make, openCmd, revealCmd } from './os-open.ts';
import { _freshInstallStorageType } from './storage-type.ts';

test.each([
  ['darwin', ['open', '/a b/c.pdf'], ['open', '-R', '/a b/c.pdf']],
  ['win32', ['explorer.exe', '\\a b\\c.pdf'], ['explorer.exe', '/select,"\\a b\\c.pdf"']],
  ['linux', ['xdg-open', '/a b/c.pdf'], ['xdg-open', '/a b']],
])('%s opens a file and shows it in its folder', (platform, opened, revealed) => {
  const words = (command = openCmd('', platform)): string[] => (command ? [command.program, ...command.args] : []);
  expect(words(openCmd('/a b/c.pdf', platform))).toEqual(opened);
  expect(words(revealCmd('/a b/c.pdf', platform))).toEqual(revealed);
});

test('nothing to open, or a program that will not start, is told and does no harm', () => {
  const started: string[] = [];
  const child = Object.assign(new EventEmitter(), { unref: () => {} });
  const system = make(((program: string) => (started.push(program), child)) as never);
  expect([system.open(''), system.reveal('')]).toEqual([false, false]);
  expect(system.open('/tmp')).toBe(true);
  child.emit('error', new Error('no such program'));
  expect(started).toHaveLength(1);
  expect(make(() => { throw new Error('not allowed'); }).open('/tmp')).toBe(false);
});

test('only record files of the older form keep an install on them', () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-'));
  expect(_freshInstallStorageType(join(folder, 'missing'))).toBe('sqlite');
  writeFileSync(join(folder, 'config.json'), '{}');
  expect(_freshInstallStorageType(folder)).toBe('sqlite');
  writeFileSync(join(folder, 'company.JSON'), '[]');
  expect(_freshInstallStorageType(folder)).toBe('json');
  expect(_freshInstallStorageType(join(folder, 'company.JSON'))).toBe('json');
  rmSync(folder, { recursive: true });
});
