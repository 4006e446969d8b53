import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { probePageRoutes } from './page-routes.ts';

test('once the site names its pages, the links that records hold lead to the named ones', async () => {
  const site = createServer((request, response) => {
    response.writeHead(200, request.url?.startsWith('/z?') ? { 'x-zv-zone-page': '1' } : {}).end('<meta property="og:title">');
  });
  await new Promise<void>((listening) => void site.listen(0, '127.0.0.1', listening));
  const siteBaseUrl = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  const app = await startTestApp(features);
  onTestFinished(async () => {
    await app.close();
    site.close();
  });
  await app.saveConfig({ siteBaseUrl });
  await app.store.put('buyer_zone', {
    id: 'Z',
    zoneUrl: `${siteBaseUrl}/buyer.html?r=1`,
    zoneLinks: { ana: `${siteBaseUrl}/buyer.html?r=2` },
  });
  await app.store.put('showing_day', { id: 'D', zevirPreviewUrl: `${siteBaseUrl}/zevir.html?t=1` });
  await probePageRoutes(app);
  expect(app.store.get('buyer_zone', 'Z')).toMatchObject({ zoneUrl: `${siteBaseUrl}/z?r=1`, zoneLinks: { ana: `${siteBaseUrl}/z?r=2` } });
  expect(app.store.get('showing_day', 'D')).toMatchObject({ zevirPreviewUrl: `${siteBaseUrl}/vc?t=1` });
});
