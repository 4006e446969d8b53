import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { makeFolder } from '../testing.ts';
import { judge, main, words } from './shell-current.ts';

afterEach(() => vi.unstubAllEnvs());

const now = Date.parse('2026-12-01');
const daysAgo = (days: number): string => new Date(now - days * 86_400_000).toISOString();
const settled = { '30.1.1': daysAgo(60), '30.1.2': daysAgo(40), '30.2.0-beta.1': daysAgo(39), '31.0.0': daysAgo(30) };

test.each([
  [
    'a patch that came out two days ago',
    { '30.1.3': daysAgo(2) },
    { ok: true, newest: '30.1.2', behind: 0, fresh: ['30.1.3'], unsupported: false },
  ],
  ['two settled patches', { '30.1.10': daysAgo(9), '30.1.9': daysAgo(20) }, { ok: false, newest: '30.1.10', behind: 2, fresh: [] }],
  ['a much newer major', { '33.0.0': daysAgo(10) }, { ok: true, majorsNewer: 3, unsupported: true }],
])('%s is judged', (_, more, verdict) => {
  expect(judge('30.1.2', { ...settled, ...more }, now, 7)).toMatchObject(verdict);
});

test('a pre-release pin is an error, and advice counts its patches', () => {
  expect(words(judge('30.1.2-beta.1', settled, now, 7))).toEqual(['The pinned Electron version is not an exact version: 30.1.2-beta.1']);
  expect(words(judge('30.1.1', settled, now, 7))[0]).toBe('Electron 30.1.1 is 1 patch release behind: 30.1.2 is out.');
});

test('a build stops for a tree that is behind, goes on when told to, and never stops for a silent registry', async () => {
  using folder = makeFolder();
  const { dataDir: tree } = folder;
  mkdirSync(join(tree, 'node_modules/electron'), { recursive: true });
  writeFileSync(join(tree, 'package.json'), '{"devDependencies":{"electron":"^30.1.1"}}');
  writeFileSync(join(tree, 'node_modules/electron/package.json'), '{"version":"30.1.1"}');
  const registry = createServer((_, answer) => answer.end(JSON.stringify({ time: settled }))).listen(0, '127.0.0.1');
  await once(registry, 'listening');
  vi.stubEnv('npm_config_registry', `http://127.0.0.1:${(registry.address() as AddressInfo).port}/`);
  const said: string[] = [];
  const say = (line: string): void => void said.push(line);
  expect(await main([tree], say)).toBe(1);
  expect(said).toContain(`  !   2. cd ${tree} && env -u NODE_ENV npm install --save-dev --save-exact electron@30.1.2`);
  expect(said.join()).not.toContain('is installed');
  vi.stubEnv('SHELL_BEHIND_OK', '1');
  expect(await main([tree], say)).toBe(0);
  registry.close();
  vi.stubEnv('SHELL_BEHIND_OK', '');
  vi.stubEnv('npm_config_registry', 'http://127.0.0.1:1/');
  expect(await main([tree], say)).toBe(0);
  expect(said.at(-1)).toContain('was NOT checked.');
});
