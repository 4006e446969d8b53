import { once } from 'node:events';
import { mkdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { homeFolder } from '#core/server/home-folder.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';

test('an export is put into the folder or the database that the user named, under its own name', async () => {
  const app = await startTestApp(features);
  const got: string[] = [];
  const cloud = createServer(async (req, res) => {
    got.push(`${req.method} ${req.url} ${Buffer.concat(await req.toArray())}`);
    res.writeHead(got.length > 1 ? 401 : 200).end();
  }).listen(0, '127.0.0.1');
  await once(cloud, 'listening');
  onTestFinished(async () => void (cloud.close(), await app.close()));
  const deliver = async (to: string, name: string, body = '[1]'): Promise<unknown> =>
    (await app.request(`/api/export/${to}?name=${encodeURIComponent(name)}`, { method: 'POST', body })).json();

  expect([await deliver('to-folder', 'a.json'), await deliver('to-cloud', 'a.json')]).toMatchObject([{ ok: false }, { ok: false }]);
  const exportFolder = join(app.dataDir, 'mine');
  await app.saveConfig({
    exportFolder,
    exportFirebaseUrl: `http://127.0.0.1:${(cloud.address() as AddressInfo).port}/book/`,
    exportFirebaseAuth: 'key',
  });
  expect(await deliver('to-folder', '../../a.csv')).toEqual({ ok: true, path: join(exportFolder, 'a.csv') });
  expect(readFileSync(join(exportFolder, 'a.csv'), 'utf8')).toBe('[1]');
  // Nothing can be written there, as on a full disk.
  mkdirSync(join(exportFolder, 'a.csv.partial'));
  expect(await deliver('to-folder', 'a.csv', '[2]')).toMatchObject({ ok: false });
  expect(readFileSync(join(exportFolder, 'a.csv'), 'utf8')).toBe('[1]');
  await app.saveConfig({ exportFolder: '~/Exports' });
  expect(await deliver('to-folder', 'a.csv')).toEqual({ ok: true, path: join(homeFolder(app), 'Exports', 'a.csv') });
  expect([await deliver('to-cloud', 'contacts 1.5.json'), await deliver('to-cloud', 'x')]).toMatchObject([{ ok: true }, { ok: false }]);
  expect(got[0]).toBe('PUT /book/contacts%201_5.json?auth=key [1]');
});
