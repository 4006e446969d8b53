import { afterAll, beforeAll, expect, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { askSelf } from '#core/server/own-route.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { startStandIn, type Given, type StandIn } from '../../../../../services/stand-ins/stand-in.ts';
import { addPages, lookAtPage, refreshPages } from '../../shared/web-resources.ts';
import { linksOf, readPage, scopeOf } from './read-page.ts';
import { robotsAllows, robotsRules } from './robots.ts';
import { guard, isOpen as isOpenNow, makeWebReader, webReader } from './web-reader.ts';

const filler = 'We keep fish cold from the quay to the counter. '.repeat(4);
const page = (body: string, type = 'text/html; charset=iso-8859-1'): Given => ({
  bytes: Buffer.from(body, 'latin1'),
  headers: { 'content-type': type },
});
const pages: { [path: string]: Given } = {
  '/robots.txt': page('User-agent: *\nDisallow: /docs/private', 'text/plain'),
  '/docs/': page(`<h1>K\xfchlung</h1>${filler}<a href="a#top">A</a><a href="private">P</a><a href="/blog">B</a><a href="x.pdf">X</a>`),
  '/docs/a': page(`<h1>A</h1>${filler}`),
  '/inward': { status: 302, headers: { location: 'http://10.0.0.5/admin' } },
  '/loop': { status: 302, headers: { location: '/loop' } },
  '/file': page('%PDF', 'application/pdf'),
};
let app: TestApp;
let site: StandIn;
let isOpen = true;
beforeAll(async () => {
  site = await startStandIn([[/^GET (.*)/, (_, path) => pages[path]]]);
  // The site stands for a public one; any other address is judged as always.
  const reach = {
    outside: false,
    guard: async (url: URL) => (url.origin === site.url ? undefined : guard(url)),
    isOpen: async () => isOpen,
  };
  app = await startTestApp([...features, { services: [provide(webReader, (own) => makeWebReader(own, reach))] }]);
});
afterAll(() => Promise.all([app.close(), site.close()]));

test.each([
  ['/inward', 'That address is on this computer or a private network. zovira only reads public web pages.'],
  ['/loop', 'The address redirects too many times.'],
  ['/docs/private', 'The site asks programs not to read this page (robots.txt).'],
  ['/file', 'That address is a file (application/pdf), not a page. Download it and add it as a file.'],
])('%s is refused', async (path, error) => {
  expect(await app.api(lookAtPage, { url: site.url + path })).toEqual({ ok: false, error });
});

test('pages are filed once, and rewritten only when they changed', async () => {
  const url = `${site.url}/docs/`;
  expect(await app.api(lookAtPage, { url, links: true })).toMatchObject({
    page: { title: 'Kühlung' },
    links: [{ url: `${url}a`, blocked: false }, { blocked: true }],
  });
  const add = () => askSelf(app, addPages, { url, pages: [`${url}a`, `${url}gone`], mode: 'one' });
  const first = await add();
  const { id } = first.added[0]!;
  expect([first, await add()]).toMatchObject([
    { added: [{ filename: 'Kühlung.md', pages: 2, isNew: true }], failed: [{ url: `${url}gone` }] },
    { added: [{ id, isNew: false }] },
  ]);

  const before = app.store.get('document', id)!;
  expect(await app.api(refreshPages, { id })).toMatchObject({ changed: false });
  expect(app.store.get('document', id)).toEqual({
    ...before,
    updatedAt: expect.any(String),
    web: { ...before.web, checkedAt: expect.any(String) },
  });
  pages['/docs/a'] = page(`<h1>A</h1>${filler} Now with ice.`);
  expect(await app.api(refreshPages, { all: true })).toEqual({ ok: true, changed: 1, same: 0, failed: 0 });
  delete pages['/docs/a'];
  expect(await app.api(refreshPages, { id })).toMatchObject({
    error: '1 of 2 pages could not be read, so the resource was left as it was.',
  });
  expect(app.store.get('document', id)?.extractedText).toContain('Now with ice.');
});

test('the sign-in page of a hotel’s network takes the place of no page on file', async () => {
  const url = `${site.url}/docs/a`;
  pages['/docs/a'] = page(`<h1>A</h1>${filler}`);
  const { id } = (await askSelf(app, addPages, { url })).added[0]!;
  pages['/docs/a'] = page(`<h1>Welcome to Hotel Krone</h1>${filler}`);
  isOpen = false;
  expect(await app.api(refreshPages, { id })).toMatchObject({ error: expect.stringContaining('sign-in page of the network') });
  expect(app.store.get('document', id)?.extractedText).not.toContain('Krone');
  isOpen = true;
});

test('a network that answers with its own page for everything lets nobody through', async () => {
  const portal = await startStandIn([[/./, () => page(`<!doctype html><h1>Welcome</h1>`)]]);
  await app.saveConfig({ transportProxyUrl: `${portal.url}/transport` });
  expect(await isOpenNow(app)).toBe(false);
  await app.saveConfig({ transportProxyUrl: '' });
  expect(await isOpenNow(app)).toBe(true);
  await portal.close();
});

test('a network is open though the service restarts, in whose place its web server answers', async () => {
  const webServer = await startStandIn([[/./, () => ({ ...page('<html>502 Bad Gateway</html>'), status: 502 })]]);
  await app.saveConfig({ transportProxyUrl: `${webServer.url}/transport` });
  expect(await isOpenNow(app)).toBe(true);
  await app.saveConfig({ transportProxyUrl: '' });
  await webServer.close();
});

test('a page is read without its frame', () => {
  const html =
    '<title>Prices | Varden</title><header>Menu</header><main><nav>Back</nav><h2>Plans</h2><ul><li><p>One</p></li><li></li><li>Two &amp; more</li></ul></main>';
  expect(readPage(html)).toEqual({ title: 'Prices', text: '## Plans\n\n- One\n- Two & more' });
});

test('links and cells that touch in the source are words of their own, a mark within a word is not', () => {
  const html =
    '<main><h2><span></span></h2><p><a href="a">Prices</a><a href="b">News</a></p><p><span>Pro</span><span>€ 12</span><b>m</b>onth</p></main>';
  expect(readPage(html).text).toBe('Prices News\nPro € 12month');
});

test('a page within one form is read, its words are whole, and its links start where it says', () => {
  const html =
    '<head><base href="/"></head><body><form id="aspnetForm"><nav>Menu</nav><h1>K\u00fchl&shy;hallen</h1><p>Bis&shy;her <b>12</b></p><a href="de/preise">Preise</a></form>';
  expect(readPage(html)).toEqual({ title: 'K\u00fchlhallen', text: '# K\u00fchlhallen\n\nBisher 12\nPreise' });
  const url = 'https://varden.example/de/';
  expect(linksOf(html, url, scopeOf(url))).toEqual([{ url: `${url}preise`, title: 'Preise' }]);
});

test('the longest rule for every program decides', () => {
  const rules = robotsRules(
    'User-agent: other\nDisallow: /\n\nUser-agent: *\nUser-agent: more\nDisallow: /private # why\nAllow: /private/open\nDisallow: /*.pdf$',
  );
  const paths = ['/public', '/private/x', '/private/open/page', '/files/a.pdf', '/files/a.pdf?x=1'];
  expect(paths.map((path) => robotsAllows(rules, path))).toEqual([true, false, true, false, true]);
});
