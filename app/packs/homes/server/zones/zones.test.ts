import { expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { _sdBankFor, _sdNormalizeQuestions } from '#packs/showings/shared/questions.ts';
import { createBuyerZone, publishBuyerZone } from '../../shared/buyer-zone.ts';
import { buyerPages, listings, personKeys } from '../door.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { _bzDocPrivate } from './documents.ts';
import { _bzFits, _bzListings } from './fits.ts';
import { _bzHistory } from './history.ts';

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  await app.saveConfig({ userName: 'Ida Berg', userEmail: 'ida@homes.example' });
  await app.api(installPack, { id: 'real_estate', sample: true });
  return app;
}

test('a page shows the agent’s own homes and those that fit, each once, and what people said counts a third', async () => {
  const app = await start();
  const config = app.loadConfig();
  const [ana] = await app.store.find('contact', { firstName: 'Ana' });
  const me = await app.use(listings)._bzMe();
  const mine = await _bzListings(app, config, me);
  expect(mine.map(({ label }) => label)).toEqual(['18 Juniper Lane', '402 River Road', '7 Mill Court', '1260 Alder Street']);
  expect(mine[0]).toMatchObject({
    price: '$438,000',
    town: 'Cedar Bend',
    sub: '3 bd · 2 ba · 1,720 sq ft · Single Family',
    annualTax: 4620,
  });

  // She wants it: the best answer to every question.
  const bank = _sdBankFor(config);
  const answers = Object.fromEntries(bank.flatMap(({ key, options }) => (options ? [[key, options[0]!.v]] : [])));
  const { _zevirPersonKey } = app.use(personKeys);
  await app.store.put('showing', { id: 's1', listingId: mine[3]!.id, buyerKey: _zevirPersonKey(ana!.id), answers });
  const fits = await _bzFits(app, config, [{ id: ana!.id, name: 'Ana Whitfield' }], new Map(), mine);
  expect(fits.map(({ id }) => id)).not.toContain(mine[0]!.id);
  expect(mine[0]).toMatchObject({ fit: 'high', forWho: ['Ana'] });
  expect(mine[3]).toMatchObject({ ratedScore: 1, ratedBy: 1, why: expect.arrayContaining(['you rated it 100%']) });
  expect(fits.map(({ score = 0 }) => score)).toEqual(fits.map(({ score = 0 }) => score).toSorted((a, b) => b - a));
  expect(await _bzListings(app, config, undefined)).toEqual([]);

  // Somebody else's words of the same home stay out.
  const questions = [{ key: 'like', label: 'Interested?', kind: 'chips', options: [{ v: 'y', l: 'Want it' }] }];
  await app.store.put('showing_day', { id: 'day', date: '2030-01-04', stops: [{ id: 'one', address: '1 Elm St' }] });
  const said = { showingDayId: 'day', stopId: 'one', answers: { like: 'y' }, questions };
  await app.store.put('showing', { id: 's2', buyerKey: _zevirPersonKey(ana!.id), feedback: 'Bright', ...said });
  await app.store.put('showing', { id: 's3', buyerKey: 'other', feedback: 'Dark', ...said });
  const [day] = await _bzHistory(app, [{ id: ana!.id, name: 'Ana Whitfield' }]);
  expect(day).toMatchObject({ date: '2030-01-04', stops: [{ label: '1 Elm St' }] });
  expect(day?.stops[0]?.said).toEqual([{ who: 'Ana', answers: [['Interested?', 'Want it']], note: 'Bright' }]);

  // Showings outside of any day keep their own dates, and one that is only booked is none behind her.
  const buyerRef = `contact:${ana!.id}`;
  await app.store.put('showing', { id: 's4', buyerRef, property: '2 Oak St', showingDate: '2030-01-02', feedback: 'Small' });
  await app.store.put('showing', { id: 's5', buyerRef, property: '3 Fir St', showingDate: '2030-01-03', feedback: 'Loud' });
  await app.store.put('showing', { id: 's6', buyerRef, property: '4 Ash St', showingDate: '2031-01-01' });
  const past = await _bzHistory(app, [{ id: ana!.id, name: 'Ana Whitfield' }]);
  expect(past.slice(0, 3).map(({ date, stops }) => [date, ...stops.map(({ label }) => label)])).toEqual([
    ['2030-01-04', '1 Elm St'],
    ['2030-01-03', '3 Fir St'],
    ['2030-01-02', '2 Oak St'],
  ]);
  await app.close();
});

test('an agent who is not among their contacts becomes one with their first buyer’s page, which shows the listings that name them', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ userName: 'Ida Berg', userEmail: 'ida@homes.example' });
  await app.api(installPack, { id: 'real_estate', sample: false });
  await app.store.put('on_market', { id: 'mine', property: '1 Elm Street', listingStatus: 'Active', listingAgent: 'Ida Berg' });
  await app.store.put('on_market', { id: 'other', property: '2 Elm Street', listingStatus: 'Active', listingAgent: 'Dana Kessler' });
  for (const id of ['kim', 'tom']) {
    await app.store.put('contact', { id, firstName: id });
    await app.api(createBuyerZone, { contactIds: [id] });
  }
  const me = await app.use(listings)._bzMe();
  expect([me?.email, app.store.count('contact')]).toEqual(['ida@homes.example', 3]);
  expect((await _bzListings(app, app.loadConfig(), me)).map(({ id }) => id)).toEqual(['mine']);
  await app.close();
});

test('of a listing’s files, buyers see only what is meant for them', () => {
  const names = [
    'Seller disclosure.pdf',
    'Floor plan.pdf',
    'Listing agreement.pdf',
    'Offer Raman - floor plan.pdf',
    'scan0042.pdf',
    'CC&Rs.pdf',
  ];
  expect(names.filter((filename) => !_bzDocPrivate({ filename }))).toEqual(['Seller disclosure.pdf', 'Floor plan.pdf', 'CC&Rs.pdf']);
});

test('questions keep their keys and values through any change of words', () => {
  const options = ['Yes', 'Yes', { v: 'old', l: 'New words' }, ''];
  const asked = [
    { label: 'Like it?', options },
    { key: 'like_it', label: 'Like it?', kind: 'scale', max: 7.4 },
    { label: 'Empty', options: [''] },
  ];
  const questions = _sdNormalizeQuestions(asked);
  expect(questions).toEqual([
    {
      key: 'like_it',
      label: 'Like it?',
      kind: 'chips',
      options: [
        { v: 'yes', l: 'Yes' },
        { v: 'o1', l: 'Yes' },
        { v: 'old', l: 'New words' },
      ],
    },
    { key: 'like_it1', label: 'Like it?', kind: 'scale', max: 7 },
  ]);
  expect(_sdNormalizeQuestions(questions)).toEqual(questions);
  expect(_sdNormalizeQuestions([{ label: 'Empty' }]).length).toBeGreaterThan(2);
});

test('a page that could not be reached follows later by itself, and its new homes are told then', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const pages = ida.use(buyerPages);
  const [ana] = await ida.store.find('contact', { firstName: 'Ana' });
  const made = await ida.api(createBuyerZone, { contactIds: [ana!.id] });
  const id = made.ok ? made.id : '';
  expect(await ida.api(publishBuyerZone, { id })).toMatchObject({ ok: true });
  await pages.settle();
  const [juniper] = await ida.store.find('on_market', { property: '18 Juniper Lane' });

  const later: (() => unknown)[] = [];
  const after = ida.after;
  ida.after = (name, ms, work) => (name.endsWith('missed a change') ? later.push(work) : after(name, ms, work));
  await world.restartCloud(async () => {
    await ida.store.patch('on_market', juniper!.id, { listPrice: 429_000 });
    const { propertyRef, property } = juniper!;
    await ida.store.put('on_market', { id: 'twin', name: 'Twin', propertyRef, property, listPrice: 420_000, listingStatus: 'Active' });
    await pages.settle();
    // However often it fails meanwhile, one try waits.
    pages._bzSoon('something else');
    await pages.settle();
  });
  expect(later).toHaveLength(1);
  later[0]!();
  await pages.settle();
  const [room] = await ida.store.find('prospect_room', { entityId: id });
  expect(room!.content!.listings!.find((home) => home.id === juniper!.id)?.price).toBe('$429,000');
  expect(room!.content!.fits!.find((home) => home.id === 'twin')?.newAt).toBeTruthy();
  // The morning brief has it as long as it can be bought.
  const told = async (): Promise<string[]> => (await pages._bpBriefRows()).flatMap(({ top }) => top.map((home) => home.id));
  const seen: boolean[] = [];
  for (const listingStatus of ['Active', 'Expired', 'Active']) {
    await ida.store.patch('on_market', 'twin', { listingStatus });
    seen.push((await told()).includes('twin'));
  }
  expect(seen).toEqual([true, false, true]);

  // What buyers may read of a home reaches the page as it is filed, and an offer wakes nothing.
  const filed = { entityType: 'on_market', entityId: juniper!.id, mimeType: 'application/pdf' };
  const files = async (): Promise<(string | undefined)[] | undefined> => {
    await pages.settle();
    const page = ida.store.get('prospect_room', room!.id);
    return page?.content?.listings?.find((home) => home.id === juniper!.id)?.docRows.map(({ label }) => label);
  };
  await ida.store.put('document', { id: 'offer', filename: 'Offer.pdf', ...filed });
  await ida.store.put('document', { id: 'disclosure', filename: 'Seller disclosure.pdf', ...filed });
  expect(await files()).toEqual(['Seller disclosure']);
  await ida.store.remove('document', 'disclosure');
  expect(await files()).toEqual([]);

  // One of the agent's own stands there at once, and a home that its buyers can't pay any more goes.
  const shown = async (list: 'listings' | 'fits'): Promise<string[]> => {
    await pages.settle();
    return (ida.store.get('prospect_room', room!.id)?.content?.[list] ?? []).map(({ label }) => label);
  };
  const { listingAgentRef } = juniper!;
  await ida.store.put('on_market', { id: 'own', property: '9 New Street', listPrice: 440_000, listingStatus: 'Active', listingAgentRef });
  expect(await shown('listings')).toContain('9 New Street');
  expect(await shown('fits')).toContain('88 Orchard Way');
  const [need] = await ida.store.find('buyer_need', { buyerRef: `contact:${ana!.id}` });
  await ida.store.patch('buyer_need', need!.id, { priceMax: 300_000 });
  expect(await shown('fits')).not.toContain('88 Orchard Way');
});
