import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { browserPicture } from './browser-print.ts';

async function serveAt(host: string, page: (path: string) => string): Promise<{ address: string; asked: string[] }> {
  const asked: string[] = [];
  const server = createServer(({ url = '' }, answer) => {
    asked.push(url);
    answer.writeHead(200, { 'content-type': 'text/html' }).end(page(url));
  }).listen(0, host);
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return { address: `http://${host}:${(server.address() as AddressInfo).port}`, asked };
}

test('a page is pictured as it looks, and reaches nothing that is not public', async () => {
  const inner = await serveAt('127.0.0.2', () => 'secret');
  const site = await serveAt(
    '127.0.0.1',
    () => `<style>body { background: #00ff00 }</style><iframe src="${inner.address}/router"></iframe>`,
  );
  const picture = await browserPicture(site.address, { width: 400, height: 300 }, (address) => address === '127.0.0.1');
  const { default: sharp } = await import('sharp');
  expect(await sharp(picture).metadata()).toMatchObject({ width: 400, height: 300 });
  expect((await sharp(picture).extract({ left: 1, top: 1, width: 1, height: 1 }).removeAlpha().raw().toBuffer()).toString('hex')).toBe(
    '00ff00',
  );
  expect(inner.asked).toEqual([]);
  await expect(browserPicture('file:///etc/hosts', { width: 400, height: 300 })).rejects.toThrow('no web address');
});
