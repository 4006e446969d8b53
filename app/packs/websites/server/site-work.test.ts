import { globSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { provide } from '#core/server/feature.ts';
import { systemPrograms, systemProgramsOver, type Ran } from '#core/server/platform/system-programs.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import type { Refused, Route } from '#core/shared/route.ts';
import { saveEvent } from '#day/calendar/shared/events.ts';
import { features } from '#features.server.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { installPack, packList } from '#packs/registry/shared/pack.ts';
import { startHosting, type Hosting } from '../../../../services/stand-ins/hosting.ts';
import * as routes from '../shared/website-routes.ts';
import type { Website } from '../shared/website.ts';
import { readDoc } from './photos.ts';
import { autoTick, buildSite, publish } from './site-work.ts';

const name = 'hill-riders';

async function ask<Sent, Answer>(app: TestApp, route: Route<Sent, Answer>, sent: Sent): Promise<Exclude<Answer, Refused>> {
  const answer = await app.api(route, sent);
  expect(answer).toMatchObject({ ok: true });
  return answer as Exclude<Answer, Refused>;
}

/** A club with a practice, its site and the hosting that the site publishes to. */
async function start(): Promise<{ app: TestApp; hosting: Hosting; site: Website; live(path: string): Promise<string> }> {
  const hosting = await startHosting(name);
  const app = await startTestApp(features);
  onTestFinished(async () => {
    await app.close();
    await hosting.close();
  });
  await app.saveConfig({ firebaseHostingUrl: hosting.url });
  await ask(app, installPack, { id: 'club' });
  const date = new Date(Date.now() + 3 * 86_400_000).toISOString().slice(0, 10);
  await app.store.put('practice', { id: 'p1', name: 'Hill repeats', practiceDate: date, status: 'Planned' });
  const { site: made } = await ask(app, routes.createWebsite, { kind: 'club', name: 'Hill Riders' });
  const site = { ...made, publish: { autoPublish: true } };
  return { app, hosting, site, live: async (path) => (await fetch(`${hosting.url}/live${path}`)).text() };
}
const sent = (hosting: Hosting): number => hosting.received.filter(({ path }) => path.startsWith('/upload/')).length;

test('a site goes online, and the records reach it by themselves while edits wait to be published', async () => {
  const { app, hosting, site, live } = await start();
  const { id } = site;
  expect(await app.api(routes.publishWebsite, { id })).toMatchObject({ error: expect.stringContaining('Add your Firebase key first') });
  expect(await ask(app, routes.websiteChanges, { id })).toMatchObject({ published: false });
  await ask(app, routes.saveHostingKey, { json: hosting.keyFile });
  const at = (firebaseSite: string): Website => ({ ...site, publish: { ...site.publish, firebaseSite } });
  // Nothing goes to another place than the one that was meant.
  await ask(app, routes.saveWebsite, { site: at('Hill Riders') });
  expect(await app.api(routes.publishWebsite, { id })).toMatchObject({ error: expect.stringContaining('Type the Hosting site name') });
  await ask(app, routes.saveWebsite, { site: at(`https://${name}.web.app/`) });
  expect(await ask(app, routes.publishWebsite, { id })).toMatchObject({ missing: [], live: `https://${name}.web.app` });
  expect(await live('/')).toContain('Hill Riders');
  expect(await live('/sitemap.xml')).toContain(`https://${name}.web.app/schedule/`);
  expect(await ask(app, routes.websiteChanges, { id })).toMatchObject({ count: 0, files: 0 });
  const first = sent(hosting);

  expect(await autoTick(app)).toMatchObject({ sites: [{ changed: false }] });
  await ask(app, routes.saveWebsite, { site: { ...site, name: 'Hill Riders of Tamar' } });
  await app.store.patch('practice', 'p1', { status: 'Canceled' });
  expect(await autoTick(app)).toEqual({ ok: true, sites: [{ id, changed: true, ok: true, error: '' }] });
  expect(sent(hosting) - first).toBeGreaterThan(0);
  expect(sent(hosting) - first).toBeLessThan(first);
  expect(await live('/')).not.toContain('Tamar');
  expect((await ask(app, routes.websiteChanges, { id })) as object).toMatchObject({
    known: true,
    changed: expect.arrayContaining([{ path: '/index.html', title: 'Home' }]),
  });

  await ask(app, routes.publishWebsite, { id });
  expect(await live('/')).toContain('Tamar');
  expect(app.store.get('website', id)?.publish).toMatchObject({ lastBy: 'you', lastError: '', firebaseSite: name });
});

test('the former address of a page leads on to its new one, until another page has it', async () => {
  const { app, hosting, site, live } = await start();
  await ask(app, routes.saveHostingKey, { json: hosting.keyFile });
  const moved = (slug: string, more: object[] = []): Website => ({
    ...site,
    pages: [...site.pages.map((page) => (page.slug === 'schedule' ? { ...page, slug } : page)), ...(more as Website['pages'])],
  });
  const online = async (version: Website): Promise<string> => {
    await ask(app, routes.saveWebsite, { site: version });
    await ask(app, routes.publishWebsite, { id: site.id });
    return live('/schedule/');
  };
  expect(await online(site)).toContain('Hill Riders');
  await ask(app, routes.saveWebsite, { site: moved('only-typed') });
  expect(await online(moved('practices'))).toContain('content="0; url=/practices/"');
  expect(await live('/practices/')).toContain('Hill Riders');
  expect(Object.keys(app.store.get('website', site.id)?.publish.lastPages ?? {})).not.toContain('/only-typed/index.html');
  expect(await online(moved('practices', [{ title: 'Races', slug: 'schedule' }]))).toContain('<title>Races');
});

test('an automatic pass never takes back what was published meanwhile, and a failure is told', async () => {
  const { app, hosting, site, live } = await start();
  const { id } = site;
  await ask(app, routes.saveHostingKey, { json: hosting.keyFile });
  await ask(app, routes.saveWebsite, { site });
  await ask(app, routes.publishWebsite, { id });
  await ask(app, routes.saveWebsite, { site: { ...site, name: 'Newer name' } });
  await app.store.patch('practice', 'p1', { status: 'Canceled' });

  let meanwhile: Promise<unknown> | undefined;
  hosting.refuse = (request) => {
    if (request.startsWith('PATCH') && !meanwhile) meanwhile = publish(app, id);
    return undefined;
  };
  expect(await autoTick(app)).toMatchObject({ sites: [{ ok: false, error: 'The site was published meanwhile.' }] });
  await meanwhile;
  expect(await live('/')).toContain('Newer name');

  hosting.refuse = (request) => (request.startsWith('POST /upload') ? { status: 500 } : undefined);
  await ask(app, routes.saveWebsite, { site: { ...site, name: 'Newest name' } });
  expect(await app.api(routes.publishWebsite, { id })).toMatchObject({ ok: false, error: expect.stringContaining('Nothing went live') });
  expect(app.store.get('website', id)?.publish.lastError).toContain('Nothing went live');
  expect(await live('/')).toContain('Newer name');
});

test('a second site never takes the place of the first, and forms that are turned on reach a site kept up to date', async () => {
  const { app, hosting, site, live } = await start();
  await ask(app, routes.saveHostingKey, { json: hosting.keyFile });
  await ask(app, routes.saveWebsite, { site });
  await ask(app, routes.publishWebsite, { id: site.id });
  const { site: second } = await ask(app, routes.createWebsite, { name: 'Ida Holm' });
  const taken = { ok: false, error: expect.stringContaining('“Hill Riders” is online at') };
  expect(await app.api(routes.testHosting, { siteId: second.id })).toMatchObject({ ...taken, reason: 'site_name' });
  expect(await app.api(routes.publishWebsite, { id: second.id })).toMatchObject(taken);
  expect(await live('/')).toContain('Hill Riders');

  expect(await autoTick(app)).toMatchObject({ sites: [{ changed: false }] });
  await app.saveConfig({ leadFormKey: `lf_${'0a'.repeat(12)}`, leadsPullUrl: 'https://leads.example' });
  expect(await autoTick(app)).toMatchObject({ sites: [{ changed: true, ok: true }] });
  expect(await live('/contact/')).toContain('data-zvform');

  await ask(app, routes.deleteWebsite, { id: site.id });
  await ask(app, routes.publishWebsite, { id: second.id });
  expect(await live('/')).toContain('Ida Holm');
});

test('the preview shows the site as it stands, its photos too, and runs no script but the site’s', async () => {
  const { app, site } = await start();
  const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const { src } = await ask(app, routes.websiteImage, { siteId: site.id, dataB64: pixel, mime: 'image/png' });
  const [home, ...rest] = site.pages;
  const pages = [{ ...home!, blocks: [{ id: 'b-0001', kind: 'hero', image: src }, ...home!.blocks] }, ...rest];
  await ask(app, routes.saveWebsite, { site: { ...site, pages } });

  const root = `/api/website/preview/${site.id}`;
  const page = await app.request(`${root}/`);
  expect(page.headers.get('content-security-policy')).toContain(`script-src http://127.0.0.1:${app.port}${root}/assets/;`);
  const text = await page.text();
  for (const [, path] of text.matchAll(/(?:src|href)="(\/api\/[^"#]+)"/g)) expect((await app.request(path!)).status, path).toBe(200);
  expect((await app.request(`${root}/nowhere/`)).status).toBe(404);
  // Forms that are turned on show as such at once.
  const contact = async (): Promise<string> => (await app.request(`${root}/contact/`)).text();
  expect(await contact()).toContain('once forms are turned on');
  await app.saveConfig({ leadFormKey: `lf_${'0a'.repeat(12)}`, leadsPullUrl: 'https://leads.example' });
  expect(await contact()).not.toContain('once forms are turned on');
  // So does what was changed in the records a moment ago.
  const schedule = async (): Promise<string> => (await app.request(`${root}/schedule/`)).text();
  expect(await schedule()).not.toContain('Cancelled');
  await app.store.patch('practice', 'p1', { status: 'Cancelled' });
  expect(await schedule()).toContain('Cancelled');
  expect((await app.request('/api/website/preview/site-0000/')).status).toBe(404);

  const zip = await app.request(`/api/website/export?id=${site.id}`);
  expect(Buffer.from(await zip.arrayBuffer()).includes('assets/img/')).toBe(true);
  expect(await app.api(routes.websiteImage, { siteId: site.id, dataB64: pixel, mime: 'image/svg+xml' })).toMatchObject({ ok: false });
  await ask(app, routes.deleteWebsite, { id: site.id });
  expect(app.store.count('website_photo')).toBe(0);
});

test('a photo that not every browser shows goes out as a JPEG, and one that can’t be read is told', async () => {
  const { app, site } = await start();
  await ask(app, installPack, { id: 'real_estate' });
  const listing = tableName('on_market');
  await app.store.put(listing, { id: 'home-1', name: '12 Elm', address: '12 Elm St', listingStatus: 'Active' });
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="6"><rect width="8" height="6" fill="red"/></svg>';
  const filed = { entityType: listing, entityId: 'home-1' };
  const files = app.use(documentFiling);
  await files.file({ ...filed, filename: 'a.svg', mimeType: 'image/svg+xml' }, Buffer.from(svg));
  const { id } = await files.file({ ...filed, filename: 'b.heic', mimeType: 'image/heic' }, Buffer.from('no picture'));
  const built = await buildSite(app, { ...site, pages: [{ ...site.pages[0]!, blocks: [{ id: 'b-0001', kind: 'listings' }] }] });
  const [photo, ...more] = Object.entries(built.files).filter(([path]) => path.startsWith('/assets/img/'));
  expect([(photo![1].body as Buffer).subarray(0, 3).toString('hex'), more, built.missing]).toEqual(['ffd8ff', [], [`doc:${id}`]]);
});

test('a camera’s photo goes out as large as a screen can show, upright', async () => {
  const { app } = await start();
  const { default: sharp } = await import('sharp');
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const taken = sharp({ create: { width: 2400, height: 1600, channels: 3, background: 'red', noise } });
  const bytes = await taken.withMetadata({ orientation: 6 }).jpeg({ quality: 90 }).toBuffer();
  const filed = { entityType: 'company', entityId: 'c', filename: 'a.jpg', mimeType: 'image/jpeg' };
  const { id } = await app.use(documentFiling).file(filed, bytes);
  const photo = (await readDoc(app, id))!;
  expect(await sharp(photo).metadata()).toMatchObject({ format: 'jpeg', width: 1200, height: 1800 });
  expect(photo.length).toBeLessThan(bytes.length / 2);
  // The next look finds it as it was made, and another photo in its place is made anew.
  const [kept] = globSync(join(app.dataDir, 'cache/website/*/*.jpg'));
  await writeFile(kept!, 'kept');
  expect(String(await readDoc(app, id))).toBe('kept');
  await writeFile((await app.use(documentFiling).pathOf(id))!, await sharp(bytes).flip().toBuffer());
  expect((await readDoc(app, id))!.length).toBeGreaterThan(1000);
});

test('an iPhone’s photos stand on a site as JPEGs, where the computer can make them', async () => {
  const jpeg = Buffer.from('ffd8ffe0', 'hex');
  const sips = async (_: string, args: readonly string[]): Promise<Ran> => {
    await writeFile(args.at(-1)!, jpeg);
    return { ok: true, stdout: '' };
  };
  for (const platform of ['darwin', 'win32']) {
    const app = await startTestApp([...features, { services: [provide(systemPrograms, () => systemProgramsOver(sips, platform))] }]);
    onTestFinished(() => app.close());
    const { site } = await ask(app, routes.createWebsite, {});
    const taken = await app.api(routes.websiteImage, { siteId: site.id, dataB64: 'AAAA', mime: 'image/heic' });
    expect(taken).toMatchObject(
      platform === 'darwin' ? { src: expect.stringMatching(/\.jpg$/) } : { error: expect.stringContaining('iPhone') },
    );
    const filed = { entityType: 'company', entityId: 'c', filename: 'b.heic', mimeType: 'image/heic' };
    const { id } = await app.use(documentFiling).file(filed, Buffer.from('heic'));
    expect(await readDoc(app, id)).toEqual(platform === 'darwin' ? jpeg : undefined);
  }
});

test('the Website page is there for whoever has a site, until it is switched', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const isOn = async (): Promise<unknown> => (await ask(app, packList, {})).packs.find(({ id }) => id === 'website')?.installed;
  expect(await isOn()).toBe(false);
  await ask(app, routes.createWebsite, {});
  expect(await isOn()).toBe(true);
  await app.saveConfig({ websitePack: false });
  expect(await isOn()).toBe(false);
  expect(await ask(app, installPack, { id: 'website' })).toMatchObject({ feature: 'website', created: [] });
  expect(await isOn()).toBe(true);
});

test('a site claims no sale of another agent, and no event out of a mail that came', async () => {
  const { app, site } = await start();
  await ask(app, installPack, { id: 'real_estate' });
  await app.saveConfig({ userName: 'Ida Holm' });
  const sold = { listingStatus: 'Sold', listPrice: '500000' };
  for (const [id, listingAgent] of Object.entries({ Mine: 'Ida Holm', Theirs: 'Tom Reyes' }))
    await app.store.put(tableName('on_market'), { id, name: `${id} Street`, address: `${id} Street`, listingAgent, ...sold });
  for (const [name, sourceEmailId] of Object.entries({ 'Our race': '', 'Their webinar': 'mail-1' }))
    await ask(app, saveEvent, { action: 'save', event: { name, startsAt: '2039-03-02T10:00', sourceEmailId } });
  const blocks = ['sold_homes', 'events'].map((kind) => ({ id: kind, kind }));
  const { files } = await buildSite(app, { ...site, pages: [{ ...site.pages[0]!, blocks }] });
  const page = String(files['/index.html']?.body);
  expect(['Mine Street', 'Theirs Street', 'Our race', 'Their webinar'].map((words) => page.includes(words))).toEqual([
    true,
    false,
    true,
    false,
  ]);
});
