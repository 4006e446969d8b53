import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { pageText } from '../shared/page-text.ts';
import { grab } from './page-text.ts';

test('a page reads as its title, its description and its words', () => {
  const page = `<!doctype html><head><title>Harlow &amp; Sons</title><META charset=utf-8>
    <meta name='description' content="Ice, since 1911"><style>a{}</style></head>
    <body onload="x"><!-- <p>old</p> --><script>if (1 < 2) "</p>"</script ><h1>Cold</h1>that&nbsp;lasts</body>`;
  expect(pageText(page)).toBe('Title: Harlow &amp; Sons\nMeta: Ice, since 1911\nHarlow Sons Cold that lasts');
  expect(pageText('<p>Bare<script>never closed')).toBe('Title: \nBare');
  expect(pageText('M&uuml;hlstra&szlig;e 5, M&#252;nchen &ndash; 12 rue de l&rsquo;&Eacute;glise&nbsp;&#60;p')).toBe(
    'Title: \nMühlstraße 5, München 12 rue de l’Église &#60;p',
  );
  for (const part of ['<script', '<meta', '<title', '<!--', '&a', '<'])
    expect(pageText(part.repeat(200_000)).length).toBeLessThan(2_000_000);
});

test('only a page that answers well is read', async () => {
  const site = createServer((asked, answer) => {
    const type = asked.url === '/brochure' ? 'application/pdf' : 'text/html';
    if (asked.url === '/old') return answer.end(Buffer.from('<meta charset="iso-8859-1"><title>Müller Kältetechnik</title>', 'latin1'));
    if (asked.url === '/long') return answer.end(`<title>Kälte</title>${'ü'.repeat(3 * 1024 ** 2)}`);
    answer.writeHead(asked.url === '/gone' ? 404 : 200, { 'content-type': type }).end(`<title>${asked.headers['user-agent']}</title>`);
  });
  site.listen(0, '127.0.0.1');
  const app = await startTestApp([], { mayReach: () => true });
  onTestFinished(async () => {
    site.close();
    await app.close();
  });
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  expect(await grab(app, address, 18)).toBe('Title: Mozilla/5.0');
  expect(await grab(app, `${address}/old`, 26)).toBe('Title: Müller Kältetechnik');
  expect(await grab(app, `${address}/long`, 12)).toBe('Title: Kälte');
  expect(await grab(app, `${address}/gone`, 99)).toBe('');
  expect(await grab(app, `${address}/brochure`, 99)).toBe('');
  expect(await grab(app, 'no address', 99)).toBe('');
});
