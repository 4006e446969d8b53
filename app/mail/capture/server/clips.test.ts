import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { _clipMatchCompany } from './clip-company.ts';
import { _clipPersonIntel } from './clip-intel.ts';
import { landClip } from './clip-reading.ts';

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test('a clipped page is filed under the account whose site or whole name its address has', async () => {
  const app = await start();
  const names = { dots: '...', al: 'Al', link: 'Link', orme: 'Orme Marine, Inc.', harlow: 'Harlow' };
  for (const [id, companyName] of Object.entries(names)) await app.store.put('company', { id, companyName });
  await app.store.patch('company', 'harlow', { companyUrl: 'https://www.bakers.example/' });
  const expected = {
    'https://blog.bakers.example/news/1': 'harlow',
    'https://ormemarine.example': 'orme',
    'https://orme.example/a': 'orme',
    'https://shop.ormemarine.co.uk/a': 'orme',
    'https://alder.example': undefined,
    'https://www.linkedin.com/in/dana': undefined,
    'no address': undefined,
  };
  for (const [url, id] of Object.entries(expected)) expect(await _clipMatchCompany(app, url), url).toBe(id);
});

test('a clipped profile is nobody’s who has another profile, however alike their names', async () => {
  const app = await start();
  await app.store.put('contact', {
    id: 'dana',
    firstName: 'Dana',
    lastName: 'Whitfield',
    linkedIn: 'https://www.linkedin.com/in/dana-w-1/',
  });
  const clip = async (slug: string): Promise<unknown> => {
    const page = { url: `https://www.linkedin.com/in/${slug}`, title: 'Dana Whitfield - Buyer | LinkedIn', text: 'Buyer' };
    const { id } = await landClip(app, page);
    await expect.poll(() => app.store.get('clip', id)?.companyFacts).toBeDefined();
    await expect.poll(() => app.store.get('clip', id)?.personEnrich?.contactId).toBe(slug === 'dana-w-1' ? 'dana' : undefined);
    return app.store.get('contact', 'dana')?.jobTitle;
  };
  expect([await clip('dana-w-2'), await clip('dana-w-1')]).toEqual([undefined, 'Buyer']);
});

test('a clipped profile leaves one note on its contact, and rewrites it only with news', async () => {
  const app = await start();
  const { store } = app;
  await store.put('contact', { id: 'dana', firstName: 'Dana' });
  const clip = { id: 'c1', url: 'https://www.linkedin.com/in/dana', capturedAt: '2026-09-02T10:00:00Z', signals: ['Hiring'] };
  await store.put('clip', clip);
  const read = async (facts: string[]): Promise<string | null> => _clipPersonIntel(app, await store.patch('clip', 'c1', { facts }), 'dana');
  expect(await read([''])).toBeNull();
  const id = await read(['Buys fish', '']);
  expect(store.get('note', id!)).toMatchObject({
    text: 'From their LinkedIn profile (clipped 2026-09-02)\n\n• Buys fish\n\nSignals:\n• Hiring',
    noteType: 'intel',
    clipId: 'c1',
  });
  expect([await read(['Buys eels']), store.get('note', id!)?.text]).toEqual([id, expect.stringContaining('eels')]);
  await store.remove('note', id!);
  expect([await read(['Buys eels']), store.count('note')]).toEqual([id, 0]);
  expect(await read(['Sells eels'])).not.toBe(id);
  expect(store.count('note')).toBe(1);
});
