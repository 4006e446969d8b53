import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { captureSave } from '../shared/capture.ts';
import { addClipPeople, assignClipPerson } from '../shared/clip-routes.ts';
import { _clipsForEntity } from '../shared/clips-for.ts';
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
  const names = {
    dots: '...',
    al: 'Al',
    link: 'Link',
    orme: 'Orme Marine, Inc.',
    harlow: 'Harlow',
    kuhn: 'Kühn Bau GmbH',
    pike: 'Pike & Sons',
  };
  for (const [id, companyName] of Object.entries(names)) await app.store.put('company', { id, companyName });
  await app.store.patch('company', 'harlow', { companyUrl: 'https://www.bakers.example/' });
  await app.store.put('partner', { id: 'orr', name: 'Orr Trading', url: 'orrtrade.example' });
  const expected = {
    'https://blog.orrtrade.example/news': 'orr',
    'https://blog.bakers.example/news/1': 'harlow',
    'https://ormemarine.example': 'orme',
    'https://orme.example/a': 'orme',
    'https://shop.ormemarine.co.uk/a': 'orme',
    'https://www.kuehn-bau.example/presse': 'kuhn',
    'https://pikesons.example': 'pike',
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
  // However the user came to the page, it is the same one.
  const again = { url: 'https://www.linkedin.com/in/dana-w-1?miniProfileUrn=urn%3Ali', title: 'Dana Whitfield | LinkedIn', text: 'Buyer' };
  await landClip(app, again);
  expect(app.store.count('clip')).toBe(2);
});

test('a clipped profile leaves one note on its contact, and rewrites it only with news', async () => {
  const app = await start();
  const { store } = app;
  await store.put('contact', { id: 'dana', firstName: 'Dana' });
  const capturedAt = new Date(2026, 8, 2, 10).toISOString();
  const clip = { id: 'c1', url: 'https://www.linkedin.com/in/dana', capturedAt, signals: ['Hiring'] };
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
  const again = await read(['Sells eels']);
  expect([again === id, store.count('note')]).toEqual([false, 1]);
  // The contact was merged into another one since, and the note went along.
  await store.patch('note', again!, { entityId: 'dana-2' });
  const moved = await store.patch('clip', 'c1', { facts: ['Sells boats'] });
  expect([await _clipPersonIntel(app, moved, 'dana-2'), store.count('note')]).toEqual([again, 1]);
});

test('a clipped profile gives a new contact its address and its intel, and nobody else whom it names', async () => {
  const app = await start();
  const ai = await scriptAi(app);
  ai.say({ json: { summary: 'Buys fish for three plants.', people: [{ name: 'Bo Orr', title: 'Buyer' }] } });
  const url = 'https://www.linkedin.com/in/dana-lee/';
  const { id } = await landClip(app, { url, title: 'Dana Lee - Purchasing lead | LinkedIn', text: 'Purchasing lead' });
  await expect
    .poll(() => app.store.get('clip', id)?.people)
    .toMatchObject([{ name: 'Dana Lee', title: 'Purchasing lead' }, { name: 'Bo Orr' }]);
  await app.store.put('contact', { id: 'bo', firstName: 'Bo', lastName: 'Orr' });
  await app.api(assignClipPerson, { id, index: 1, contactId: 'bo' });
  expect(app.store.count('note')).toBe(0);
  await app.api(addClipPeople, { id });
  const [dana] = await app.store.find('contact', { linkedIn: url });
  expect(dana).toMatchObject({ firstName: 'Dana', jobTitle: 'Purchasing lead' });
  expect(app.store.getAll('note')).toMatchObject([{ entityId: dana!.id, clipId: id }]);
});

test('text that is captured from a clipped page leaves the clip where the user filed it, with the people it knows', async () => {
  const app = await start();
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyUrl: 'harlow.example' });
  await app.store.put('company', { id: 'orme', companyName: 'Orme' });
  const people = [
    { name: 'Dana Lee', title: 'Buyer', contactId: 'dana' },
    { name: 'Cy Dahl', email: '' },
  ];
  await app.store.put('clip', { id: 'c1', url: 'https://harlow.example/team', companyId: 'orme', people });
  const contacts = ['Bo Orr', 'Cy Dahl'].map((name) => ({ name, email: `${name.slice(0, 2).toLowerCase()}@harlow.example` }));
  await app.api(captureSave, { companies: [], contacts, notes: [], events: [], sourceUrl: 'https://harlow.example/team' });
  const [bo] = await app.store.find('contact', { email: 'bo@harlow.example' });
  expect(app.store.get('clip', 'c1')).toMatchObject({
    companyId: 'orme',
    people: [people[0], contacts[1], { name: 'Bo Orr', contactId: bo!.id }],
  });
});

test('a page that was filed under an account since deleted is filed anew once it is clipped again', async () => {
  const app = await start();
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyUrl: 'harlow.example' });
  const page = { url: 'https://harlow.example/team', title: 'Team', text: 'Our team' };
  await app.store.put('clip', { id: 'c1', url: page.url, companyId: 'gone' });
  expect(await landClip(app, page)).toEqual({ id: 'c1', company: 'Harlow' });
});

test('who is on file is known on a page, though it writes a title before the name and other apostrophes', async () => {
  const app = await start();
  const names = { ob: ['Sean', "O'Brien"], jg: ['José', 'García'] };
  for (const [id, [firstName, lastName]] of Object.entries(names))
    await app.store.put('contact', { id, firstName: firstName!, lastName: lastName!, companyId: 'harlow' });
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow' });
  const people = [{ name: 'Dr. Sean O’Brien, MBA' }, { name: 'Jose Garcia' }, { name: 'Ann Lee' }];
  const clip = await app.store.put('clip', { id: 'c1', url: 'https://harlow.example/team', companyId: 'harlow', people });
  expect(['ob', 'jg'].map((id) => _clipsForEntity([clip], 'contact', id, { ...app.store.get('contact', id)! }).length)).toEqual([1, 1]);
  expect(await app.api(addClipPeople, { id: 'c1' })).toMatchObject({ added: ['Ann Lee'] });
});
