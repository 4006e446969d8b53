import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { pngOf } from './app-icon.ts';
import { commandOf, findApp } from './desktop-apps.ts';
import { iconsOf } from './favicon.ts';
import { navigation } from './index.ts';

let app: TestApp;
afterEach(() => app?.close());

test.runIf(process.platform === 'linux')('brings a program of the desktop to the front and shows its icon', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-apps-'));
  const proof = join(folder, 'a "started" file');
  mkdirSync(join(folder, 'applications'));
  const entry = (name: string, exec: string): void =>
    writeFileSync(
      join(folder, 'applications', `${name}.desktop`),
      `[Desktop Entry]\nName=${name}\nIcon=${folder}/icon.svg\nExec=${exec}\n[Desktop Action new]\nName=Other\nExec=false\n`,
    );
  entry('Ledger', `touch "${proof.replaceAll('"', '\\"')}" %U`);
  entry('Broken', 'false');
  writeFileSync(join(folder, 'icon.svg'), '<svg/>');
  vi.stubEnv('XDG_DATA_HOME', folder);
  app = await startTestApp([navigation]);
  const open = async (name: string): Promise<unknown> =>
    (await app.request('/api/apps/open', { method: 'POST', body: JSON.stringify({ name }) })).json();
  expect(await open('ledger')).toEqual({ ok: true });
  expect(existsSync(proof)).toBe(true);
  expect([await open('Other'), await open('Broken'), await open('')]).toMatchObject([{ ok: false }, { ok: false }, { ok: false }]);
  const icon = await app.request('/api/apps/icon?name=Ledger');
  expect([icon.headers.get('content-type'), await icon.text()]).toEqual(['image/svg+xml', '<svg/>']);
  expect((await app.request('/api/apps/icon?name=Nobody')).status).toBe(204);
  rmSync(folder, { recursive: true });
});

test('finds the icon that a site names, and takes nothing for one that is none', async () => {
  const site = createServer((req, res) => {
    const files: Record<string, [string, string]> = {
      '/': [
        'text/html; charset=utf-8',
        '<link rel="stylesheet" href="/a.css"><LINK href=/missing.png rel=icon><link rel="shortcut icon" href="img/mark.png?a=1&amp;b=2">',
      ],
      '/img/mark.png?a=1&b=2': ['image/png', 'a picture'],
      '/favicon.ico': ['text/html', 'not here'],
    };
    const [type, body] = files[req.url ?? ''] ?? ['text/html', 'not here'];
    res.writeHead(200, { 'content-type': type }).end(body);
  });
  await new Promise<void>((listening) => site.listen(0, '127.0.0.1', listening));
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  app = await startTestApp([navigation], { mayReach: (reached) => reached === '127.0.0.1' });
  const icon = async (of: string): Promise<Response> => app.request(`/api/favicon?u=${encodeURIComponent(of)}`);
  expect(await (await icon(`${address}/deep/page`)).text()).toBe('a picture');
  site.removeAllListeners('request').on('request', (_, res) => res.end('plain'));
  expect((await icon(address)).status).toBe(204);
  expect((await icon('file:///etc/passwd')).status).toBe(204);
  site.close();
});

test('reads what others wrote', async () => {
  expect(commandOf('env A=1 "/opt/My App/run" --new-window %U 100%%')).toEqual({
    program: 'env',
    args: ['A=1', '/opt/My App/run', '--new-window', '100%'],
  });
  expect(commandOf('%U')).toBeUndefined();
  expect(iconsOf('<link rel=icon href="javascript:alert(1)"><link rel="icon">', 'https://a.example')).toEqual([]);
  const picture = (size: number): Buffer => Buffer.concat([Buffer.from([0x89, 0x50, 0x4e, 0x47]), Buffer.alloc(size)]);
  const part = (body: Buffer): Buffer =>
    Buffer.concat([Buffer.from('ic07'), Buffer.from([0, 0, (body.length + 8) >> 8, (body.length + 8) & 255]), body]);
  const icns = Buffer.concat([
    Buffer.from('icns0000'),
    part(Buffer.alloc(20)),
    part(picture(9000)),
    part(picture(5000)),
    part(picture(10)),
  ]);
  expect(pngOf(icns)).toHaveLength(5004);
  expect(pngOf(Buffer.from('icns'))).toBeUndefined();
  expect(await findApp('Nobody', 'win32', { APPDATA: '/nowhere' })).toBeUndefined();
});
