import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { provide } from '#core/server/feature.ts';
import { pagePicture } from '#book/documents/server/door.ts';
import { features } from '#features.server.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { exampleCover, listExamples, repairExamples, saveExample } from '../shared/examples.ts';
import { readParty } from '../shared/party.ts';

const pixel = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNk+A8AAQUBAScY42YAAAAASUVORK5CYII=', 'base64');

async function start() {
  const app = await startTestApp([...features, { services: [provide(pagePicture, () => async () => pixel)] }]);
  onTestFinished(() => app.close());
  await app.saveConfig({ userEmail: 'ann@quill.example', companyName: 'Quill' });
  return app;
}

test('an example is linked to its customer, never to the seller’s or a paper’s site', async () => {
  const app = await start();
  await app.store.put('company', { id: 'sea', companyName: 'Marsvik Seafood', companyUrl: 'https://www.marsvik.example' });
  const link = (name: string, url: string) => app.api(saveExample, { name, url, markCustomer: true, headline: `${name} saved a day` });
  expect(await link('Marsvik', 'https://marsvik.example/')).toMatchObject({ companyId: 'sea', created: false, name: 'Marsvik Seafood' });
  expect(app.store.get('company', 'sea')).toMatchObject({ customerOverride: 'on', _customerStory: { headline: 'Marsvik saved a day' } });

  // Named again for another zone, it has no words there yet.
  const again = { name: 'Marsvik', url: 'marsvik.example' };
  for (const sent of [again, { companyId: 'sea', image: 'https://marsvik.example/a.png' }]) await app.api(saveExample, sent);
  expect(app.store.get('company', 'sea')?._customerStory?.headline).toBe('Marsvik saved a day');

  const [first, second] = await Promise.all([
    link('Orlick', 'https://quill.example/stories/orlick'),
    link('Orlick', 'https://daily.example/news/orlick'),
  ]);
  expect([first, second]).toMatchObject([{ created: true }, { created: false }]);
  const orlick = 'companyId' in first ? first.companyId : '';
  expect(app.store.get('company', orlick)?.companyUrl).toBeFalsy();
  expect(await app.api(listExamples, { q: 'örl' })).toMatchObject({ examples: [{ companyId: orlick }] });
  expect(await app.api(readParty, { entityId: '' })).toMatchObject({ name: 'Quill', examples: [{}, {}] });
  // Marsvik's own page tells them of others.
  expect(await app.api(readParty, { entityId: 'sea' })).toMatchObject({ examples: [{ companyId: orlick }] });

  await app.store.patch('company', orlick, { companyUrl: 'https://shop.quill.example' });
  const found = { checked: 1, fixed: [{ name: 'Orlick', domain: 'shop.quill.example' }] };
  expect(await app.api(repairExamples, { dry: true })).toMatchObject(found);
  expect(await app.api(repairExamples, {})).toMatchObject(found);
  expect(await app.api(repairExamples, {})).toMatchObject({ checked: 1, fixed: [] });
  expect(app.store.get('company', orlick)?._customerStory?.headline).toBe('Orlick saved a day');

  // A zone goes on naming an account that was merged.
  await app.store.put('company', { id: 'keeper', companyName: 'Orlick Group' });
  await app.api(dupesMerge, { type: 'company', keepId: 'keeper', mergeIds: [orlick] });
  expect(await app.api(saveExample, { companyId: orlick, headline: 'Two days' })).toMatchObject({ companyId: 'keeper' });
  expect(app.store.get('company', 'keeper')?._customerStory?.headline).toBe('Two days');
});

test('a cover is the page’s own picture, else one taken of it', async () => {
  const app = await start();
  app.fetch = async (_, url) =>
    String(url).endsWith('.png')
      ? new Response(pixel)
      : new Response(String(url).includes('/bare') ? '<p>Hello' : '<meta property="og:image" content="/cover.png">', {
          status: String(url).includes('/gone') ? 404 : 200,
        });
  const coverOf = (url: string) => app.api(exampleCover, { url });
  expect(await coverOf('marsvik.example/story')).toMatchObject({ source: 'og', image: expect.stringMatching(/^data:image\/jpeg/) });
  expect(await coverOf('marsvik.example/bare')).toMatchObject({ source: 'shot', image: expect.stringMatching(/^data:image\/jpeg/) });
  expect(await coverOf('marsvik.example/gone')).toEqual({ ok: true, note: 'Their page did not open (HTTP 404).' });
});
