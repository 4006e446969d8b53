import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { SiteLook } from '#core/shared/shell.ts';
import { freePort } from './free-port.ts';
import type { ShellWindow } from './platform.ts';
import { takeSiteLook } from './site-look.ts';
import { makeFolder, startTestShell, type TestShell } from './testing.ts';

const site = `<title>Marsvik — fish</title>
  <style>body { margin: 0; background: #fff; color: rgb(20, 30, 40) } section { height: 900px; background: rgb(18, 80, 92) } .btn { display: inline-block; padding: 20px 60px; background: rgb(200, 0, 0); border-radius: 9px }</style>
  <header style="height: 60px; background: rgb(1, 2, 3)"><img class="logo" src="/logo.png"></header>
  <section><h1 style="text-transform: uppercase; font-weight: 700">Cold</h1><a class="btn" href="/next">Next</a></section>
  <script>window.open('/pop'); Notification.requestPermission().then((said) => { document.title += said })</script>`;
const asked: string[] = [];
let server: Server;
let address: string;
let shell: TestShell;
const folder = makeFolder();

beforeAll(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  server = createServer((request, answer) => {
    asked.push(`${request.url} ${request.headers['x-zv-key'] ?? 'no key'}`);
    if (request.url === '/logo.png') return; // A logo that never finishes loading is known by its address all the same.
    if (request.url === '/strict')
      answer.setHeader('content-security-policy', "default-src 'self'; style-src 'self'; require-trusted-types-for 'script'");
    answer.setHeader('content-type', 'text/html').end(site);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  shell = await startTestShell(folder.dataDir, await freePort());
});
afterAll(async () => {
  shell.quit();
  await shell.ended;
  server.closeAllConnections();
  server.close();
  folder[Symbol.dispose]();
});

async function visit(path = ''): Promise<{ window: ShellWindow; look: Promise<SiteLook> }> {
  const look = shell.main.run(`zvSiteLook('${address}${path}')`) as Promise<SiteLook>;
  const window = await vi.waitFor(() => shell.windows().find((each) => each !== shell.main) ?? expect.fail('no window'));
  await vi.waitFor(async () => expect(await window.run(bars)).toBe(1));
  return { window, look };
}
const bars = `document.querySelectorAll('#zv-site-look-bar').length`;
const press = (at: number): string => `document.getElementById('zv-site-look-bar').shadowRoot.querySelectorAll('button')[${at}].click()`;

test('the look is taken from the page that the user walked to', async () => {
  const { window, look } = await visit();
  await window.run(`document.querySelector('.btn').click()`);
  await vi.waitFor(() => expect(window.address()).toBe(`${address}next`));
  await vi.waitFor(async () => expect(await window.run(bars)).toBe(1));
  expect(await window.run('Notification.permission')).toBe('denied');
  await window.run(press(1)).catch(() => {});
  expect(await look).toMatchObject({
    ok: true,
    url: `${address}next`,
    raw: {
      bg: 'rgb(255, 255, 255)',
      text: 'rgb(20, 30, 40)',
      headerBg: 'rgb(1, 2, 3)',
      logo: `${address}logo.png`,
      heading: { upper: true, weight: '700' },
      button: { bg: 'rgb(200, 0, 0)', radius: 9 },
      sections: expect.arrayContaining([['rgb(18, 80, 92)', 900]]),
    },
  });
  expect(shell.windows()).toEqual([shell.main]);
  expect(asked.filter((line) => !line.endsWith('no key') || line.startsWith('/pop'))).toEqual([]);
});

test('cancelling and closing both say so, and no other page may ask', async () => {
  const first = await visit();
  await first.window.run(press(0)).catch(() => {});
  expect(await first.look).toEqual({ ok: false, cancelled: true });
  const second = await visit();
  second.window.close();
  expect(await second.look).toEqual({ ok: false, cancelled: true });
  expect(await shell.main.run(`zvSiteLook('ftp://example.com')`)).toEqual({ ok: false, error: 'That is not a web address.' });
  const stranger = { window: shell.main, address: 'https://example.com/' };
  expect(await takeSiteLook(shell, stranger, address)).toEqual({ ok: false, error: 'Not asked from the app.' });
});

test('a site that allows no styles or markup but its own shows the bar as any other', async () => {
  const { window, look } = await visit('strict');
  const drawn = `(() => {
    const host = document.getElementById('zv-site-look-bar');
    const [bar, use] = ['div', 'button:last-child'].map((part) => getComputedStyle(host.shadowRoot.querySelector(part)));
    return [getComputedStyle(host).position, bar.backgroundColor, use.backgroundColor];
  })()`;
  expect(await window.run(drawn)).toEqual(['fixed', 'rgb(11, 18, 32)', 'rgb(255, 255, 255)']);
  await window.run(press(1)).catch(() => {});
  expect(await look).toMatchObject({ ok: true, url: `${address}strict` });
});
