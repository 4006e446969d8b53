import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { mintOpenAddress, version } from '#core/shared/server.ts';
import { startTestApp } from '../testing.ts';

test('a one-time address lets one browser in, and only its own pages', async () => {
  const page = mkdtempSync(join(tmpdir(), 'zovira-page-'));
  onTestFinished(() => rmSync(page, { recursive: true }));
  mkdirSync(join(page, 'assets'));
  writeFileSync(join(page, 'index.html'), '<script>early()</script><script type="module" src="/assets/main.js"></script>');
  writeFileSync(join(page, 'assets/main.js'), 'start()');
  const app = await startTestApp([], { page });
  onTestFinished(() => app.close());
  const here = `http://127.0.0.1:${app.port}`;

  const unknown = await fetch(here, { headers: { accept: 'text/html' } });
  expect([unknown.status, await unknown.text()]).toEqual([403, expect.stringContaining('zovira does not know this window yet')]);
  expect(app.lines).toContainEqual(expect.stringContaining(`open ${here}/open/`));
  const minted = await app.api(mintOpenAddress, {});
  if (!minted.ok) throw new Error(minted.error);
  const opened = await fetch(minted.address, { redirect: 'manual' });
  expect([opened.status, opened.headers.get('location')]).toEqual([303, '/']);
  expect((await fetch(minted.address, { redirect: 'manual' })).status).toBe(403);

  const cookie = opened.headers.get('set-cookie')!.split(';')[0]!;
  const index = await fetch(here, { headers: { cookie } });
  expect(index.headers.get('content-security-policy')).toMatch(/script-src 'self' 'sha256-[^ ]+';/);
  const script = await fetch(`${here}/assets/main.js`, { headers: { cookie } });
  expect([await script.text(), script.headers.get('cache-control')]).toEqual(['start()', 'public, max-age=31536000, immutable']);

  const asked = async (headers: Record<string, string>): Promise<number> => (await fetch(here + version.path, { headers })).status;
  expect(await asked({ cookie, 'sec-fetch-site': 'same-origin' })).toBe(200);
  expect(await asked({ cookie, 'sec-fetch-site': 'same-site' })).toBe(403);
  expect(await asked({ cookie, origin: 'http://127.0.0.1:1' })).toBe(403);
  expect(await asked({ cookie: `${cookie.slice(0, -1)}_` })).toBe(403);

  // The shell adds its key to whatever a window asks of the server, also where a picture from elsewhere redirects to it.
  const redirected = (from: string): Promise<Response> => app.request(version.path, { headers: { 'sec-fetch-site': from } });
  expect([(await redirected('same-origin')).status, (await redirected('cross-site')).status]).toEqual([200, 403]);

  const late = await app.api(mintOpenAddress, {});
  const now = Date.now();
  app.now = () => now + 11 * 60_000;
  expect((await fetch(late.ok ? late.address : '', { redirect: 'manual' })).status).toBe(403);
});
