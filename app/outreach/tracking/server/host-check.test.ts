import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { features } from '#features.server.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { trackHostCheck } from '../shared/hosted.ts';
import { trackedSends } from './door.ts';

/** A host of the user's own that passes some paths on to the cloud. */
async function startHost(cloud: string, paths: { [path: string]: string }): Promise<string> {
  const server = createServer(async (asked, answer) => {
    const { pathname, search } = new URL(asked.url!, 'http://host');
    const [path, body] = [paths[pathname], await text(asked)];
    const { method = 'GET' } = asked;
    const init = { method, redirect: 'manual', headers: { 'content-type': 'application/json' }, ...(body && { body }) } as const;
    const passed = path ? await fetch(cloud + path + search, init) : new Response(null, { status: 404 });
    answer.writeHead(passed.status, Object.fromEntries(passed.headers)).end(await passed.text());
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await new Promise((done) => server.once('listening', done));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('a tracking host passes only when it serves the pixel and the links, which then lead through it', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  const { address } = world.cloud;
  const { trackPixelBase: usual = '', trackClickBase } = app.loadConfig();
  expect(await app.api(trackHostCheck, { base: usual })).toEqual({ ok: true, clicks: trackClickBase });
  expect(await app.api(trackHostCheck, { base: address })).toMatchObject({ error: 'That host serves no open pixel.' });
  const half = await startHost(address, { '/px': '/tracking/open' });
  expect(await app.api(trackHostCheck, { base: `${half}/px` })).toMatchObject({ error: expect.stringContaining('no click redirect') });

  const own = await startHost(address, { '/px': '/tracking/open', '/cl': '/tracking/click' });
  const tested = await app.api(trackHostCheck, { base: `${own}/px` });
  expect(tested).toEqual({ ok: true, clicks: `${own}/cl` });
  await app.saveConfig({ trackPixelBase: `${own}/px`, trackClickBase: `${own}/cl` });
  const { html } = await app.use(trackedSends)._trackPrepare(app.loadConfig(), '<a href="https://quill.example/">Quill</a>');
  const [, link = ''] = /href="([^"]+)"/.exec(html) ?? [];
  expect(link.startsWith(`${own}/cl?`)).toBe(true);
  const followed = await fetch(link.replaceAll('&amp;', '&'), { redirect: 'manual' });
  expect(followed.headers.get('location')).toBe('https://quill.example/');
});
