import { expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { _bnCriteria } from '../../shared/criteria.ts';
import type { BuyerNeed } from '../../shared/home-records.ts';
import { propertyIdOf } from '../../shared/listing.ts';
import { createNeed } from '../../shared/matches-routes.ts';
import { _bnPhraseHit, _bnTypeHit } from '../../shared/phrases.ts';
import { _bnScore } from '../../shared/score.ts';
import { buyerPages } from '../door.ts';
import { searches } from './searches.ts';

test('wishes are found in a home’s text by their words, whole, in one or many, and by what means the same', () => {
  const hay = 'a ranch with a fenced yard, a gas range and a wood stove; two-car garage';
  const asked = ['fenced yard', 'gas range', 'fireplace', 'big yards', 'garden', 'boat dock', 'pool', 'a', ''];
  expect(asked.map((wish) => _bnPhraseHit(wish, hay))).toEqual([true, true, true, true, true, false, false, undefined, undefined]);
  const garages = ['2 car garage', '2+ car garage', 'one-car garage', 'three car garage', '3-car garage'];
  expect(garages.map((wish) => _bnPhraseHit(wish, hay))).toEqual([true, true, true, false, false]);
  const near = 'a fixer two minutes from the lake';
  expect([
    _bnPhraseHit('Waterfront', near),
    _bnPhraseHit('Waterfront', 'lakefront cabin'),
    _bnPhraseHit('Fixer-upper', near, true),
  ]).toEqual([false, true, true]);
  const remarks = 'updated craftsman w/ hdwd flrs, full bsmt, 2-car gar, a/c, gas frplc, mtn vus. walk to shops.';
  const wanted = ['garage', 'basement', 'hardwood floors', 'central air', 'walkable', 'fireplace', 'a view', 'mountain view'];
  expect(['single story', 'one-level', 'modern kitchen'].map((wish) => _bnPhraseHit(wish, 'a ranch with an updated kitchen'))).toEqual([
    true,
    true,
    true,
  ]);
  expect(wanted.filter((wish) => !_bnPhraseHit(wish, remarks))).toEqual([]);
  expect(['RV parking', 'Ocean view'].map((wish) => _bnPhraseHit(wish, remarks))).toEqual([false, false]);
  const types: [string, string, boolean][] = [
    ['Single Family Residence', 'Detached', true],
    ['Condo', 'Townhouse', false],
    ['Townhome', 'Row House', true],
    ['', 'Condo', false],
    ['Lot', 'Vacant land', true],
    ['House', 'Single Family Residence', true],
    ['House', 'Condo', false],
  ];
  for (const [want, have, hit] of types) expect([want, have, _bnTypeHit(want, have)]).toEqual([want, have, hit]);
});

test('a home is judged by what was asked for, and says why', () => {
  const wants = _bnCriteria({ budget: '500k', bedsMin: 3, areas: 'Cedar Bend', mustHaves: 'no HOA, workshop', dealBreakers: 'pool' });
  const home = { address: '1 Elm St', city: 'Cedar Bend', beds: 3, hoaFee: 0 };
  const judge = (listing: object, property: object = home): unknown[] => {
    const { fit, score, why } = _bnScore(wants, listing, property);
    return [fit, score, why.at(-1)];
  };
  expect(judge({ listPrice: 480_000, description: 'A workshop behind the house.' })).toEqual(['high', 100, 'has: workshop']);
  expect(judge({ listPrice: 480_000 })).toEqual(['high', 94, 'not seen: workshop']);
  expect(judge({ listPrice: 650_000 })).toEqual(['out', 0, '30% over budget']);
  expect(judge({ listPrice: 2400 })).toEqual(['out', 0, 'for rent, by its price']);
  expect(judge({ listPrice: 480_000, description: 'Pool and spa.' })).toEqual(['low', 35, 'deal-breaker: pool']);
  expect(judge({ listPrice: 480_000 }, { ...home, hoaFee: 200 })).toMatchObject(['low', 49, 'not without HOA']);
  expect(judge({ listPrice: 480_000 }, { ...home, city: 'Mill Lake' })).toMatchObject(['low', 49, 'not in Cedar Bend']);
  expect(judge({ listPrice: 480_000 }, { ...home, beds: 1 })).toEqual(['out', 0, '2 beds short']);
  // A home that was only typed into a showing day is no find for everybody who looks in that town.
  const typed = { address: '77 Main St', city: 'Cedar Bend' };
  const inTown = (property: object): string => _bnScore(_bnCriteria({ budget: '500k', areas: 'Cedar Bend' }), {}, property).fit;
  expect([inTown(typed), inTown({ ...typed, beds: 3 })]).toEqual(['out', 'mid']);
});

test('wishes are read as people write them', () => {
  const home = { city: 'St. Helens', state: 'OR', zip: '97051', county: 'Columbia', beds: 3, propertyType: 'Single Family' };
  const fits = (wishes: object): string => _bnScore(_bnCriteria({ priceMax: '450k', ...wishes }), { listPrice: 438_000 }, home).fit;
  const towns = [
    'Saint Helens or Scappoose',
    'near St Helens, OR',
    'Scappoose / St. Helens',
    'the St. Helens area',
    'Columbia County',
    'anywhere',
    'Open to anything',
    'We love the St. Helens area (near the river)',
    'Mostly Scappoose but St. Helens is ok',
    'within 20 minutes of downtown St. Helens',
    'anywhere but Scappoose',
    'Oregon',
    'St. Helens schools',
    'St Helens Oregon',
    'St. Helens only',
    'City of St. Helens - Scappoose',
    'west of St. Helens',
    'somewhere quiet',
  ];
  for (const areas of towns) expect([areas, fits({ areas })]).toEqual([areas, 'high']);
  for (const areas of ['Scappoose', 'Helens Bay', 'Idaho', 'Oregon, Scappoose']) expect([areas, fits({ areas })]).toEqual([areas, 'low']);
  for (const priceMax of ['400-450k', 'up to $450,000', '450', 450_000]) expect([priceMax, fits({ priceMax })]).toEqual([priceMax, 'high']);
  for (const propertyTypes of ['house', 'condo or house', 'Home', 'not sure']) expect(fits({ propertyTypes, bedsMin: '3+' })).toBe('high');
  expect(fits({ propertyTypes: 'Condo' })).toBe('low');
  for (const propertyTypes of ['a house with a big yard', 'SFH', 'no condos or townhouses', 'anything but a condo', 'doesn’t matter'])
    expect([propertyTypes, fits({ propertyTypes })]).toEqual([propertyTypes, 'high']);
  for (const propertyTypes of ['no single family homes', 'mobile home'])
    expect([propertyTypes, fits({ propertyTypes })]).toEqual([propertyTypes, 'low']);
  const ruled = (dealBreakers: string): string =>
    _bnScore(_bnCriteria({ priceMax: '450k', dealBreakers }), { listPrice: 438_000 }, { ...home, garage: '2 car', hoaFee: 200 }).fit;
  expect([ruled('no garage'), ruled('No HOA'), ruled('HOA')]).toEqual(['high', 'low', 'low']);
  expect(['We don’t want an HOA', 'stairs or HOA', 'high taxes'].map(ruled)).toEqual(['low', 'low', 'high']);
  const seen = (mustHaves: string, description: string): string | undefined =>
    _bnScore(_bnCriteria({ mustHaves }), { description }, { propertyType: 'Single Family' }).why[0];
  for (const wish of ['one story', 'single-level', 'all on 1 level'])
    expect([seen(wish, 'Two-story home, yard on the lower level'), seen(wish, 'A single level home')]).toEqual([
      `not seen: ${wish}`,
      `has: ${wish}`,
    ]);
  const offered = (propertyType: string, dealBreakers: string): string =>
    _bnScore(_bnCriteria({ priceMax: '450k', dealBreakers }), { listPrice: 438_000 }, { propertyType }).fit;
  expect([offered('Townhome', 'Townhouse'), offered('Mobile Home', 'Manufactured'), offered('Single Family', 'ranch')]).toEqual([
    'low',
    'low',
    'high',
  ]);
  // A home with a garage has none that is shared, nor its parking on the street.
  expect(['shared garage', 'street parking', 'garages', 'parking'].map(ruled)).toEqual(['high', 'high', 'low', 'low']);
  // A quarter is told by the street.
  const inTown = (address: string, areas: string): string =>
    _bnScore(_bnCriteria({ areas, priceMax: '450k' }), { listPrice: 438_000 }, { address, city: 'Portland' }).fit;
  const streets = ['1423 NE Alder St', '1423 Northeast Alder St', '1423 SE Alder St', '1423 Alder St'];
  expect(streets.map((address) => inTown(address, 'NE Portland'))).toEqual(['high', 'high', 'low', 'low']);
  expect([inTown('12 N Elm St', 'North Portland'), inTown('12 N Elm St', 'North Bend')]).toEqual(['high', 'low']);
});

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  await app.saveConfig({ userEmail: 'ida@homes.example' });
  await app.api(installPack, { id: 'real_estate', sample: true });
  return app;
}
const only = async (app: TestApp, name: string): Promise<BuyerNeed> => (await app.store.find('buyer_need', { name }))[0]!;

test('a search keeps what fits it, and an edit made meanwhile stands', async () => {
  const app = await start();
  const need = await only(app, 'Ana Whitfield — search');
  await app.store.patch('buyer_need', need.id, { notes: 'Called today' });
  const { rows, counts, considered } = await app.use(searches)._bnMatches(need, { bake: true });
  expect(rows[0]).toMatchObject({
    address: '18 Juniper Lane',
    fit: 'high',
    mine: true,
    town: 'Cedar Bend, OR',
    why: expect.arrayContaining(['has: fenced yard']),
  });
  // The sold one is neither scored nor counted.
  expect([considered, counts.high + counts.mid + counts.low]).toEqual([7, rows.length]);
  expect(await only(app, need.name ?? '')).toMatchObject({ notes: 'Called today', matches: { considered: 7 } });

  // A home lies in each of the agent's areas that names its zip, whatever the town is called.
  await app.store.put('area', { id: 'harbor', name: 'Harbor District', areaKind: 'Neighborhood', zips: '97103' });
  const inArea = await app.use(searches)._bnMatches({ ...need, areas: 'Harbor District' });
  expect(inArea.rows[0]).toMatchObject({ address: '18 Juniper Lane', fit: 'high', why: expect.arrayContaining(['in Harbor District']) });

  const { _bpMarkSeen, _bnNeedsForContact, _bnCreateFor } = app.use(searches);
  await _bpMarkSeen(need, { rows });
  expect(Object.keys((await only(app, need.name ?? '')).matchSeen ?? {})).toContain(rows[0]?.id);
  const contactId = need.buyerRef!.replace('contact:', '');
  await app.store.link(contactId, need.id);
  const second = await _bnCreateFor({ id: contactId, email: 'ana@whitfield.example' }, { priceMax: 500_000, areas: '', password: 'x' });
  expect(second).toMatchObject({ name: 'ana@whitfield.example — search', priceMax: 500_000, searchStatus: 'Active' });
  expect(second).not.toHaveProperty('password');
  expect((await _bnNeedsForContact(contactId)).map(({ id }) => id)).toEqual([second.id, need.id]);
  // A double press begins one.
  const [pressed, again] = await Promise.all([app.api(createNeed, { contactId }), app.api(createNeed, { contactId })]);
  expect(pressed).toMatchObject({ ok: true });
  expect(again).toEqual(pressed);
  // She marries.
  await app.store.patch('contact', contactId, { lastName: 'Roe' });
  await expect.poll(() => app.store.get('buyer_need', need.id)?.name).toBe('Ana Roe — search');
  await app.close();
});

test('what somebody sells or owns is no home for them', async () => {
  const app = await start();
  const need = await only(app, 'Ana Whitfield — search');
  const fitting = async (): Promise<string[]> => (await app.use(searches)._bnMatches(need)).rows.map(({ address }) => address);
  const [first, second] = await fitting();
  const listingAt = async (property?: string) => (await app.store.find('on_market', { property }))[0]!;
  await app.store.patch('on_market', (await listingAt(first)).id, { sellerRef: need.buyerRef });
  await app.store.patch('property', propertyIdOf(await listingAt(second)), { ownerRef: need.buyerRef });
  const left = await fitting();
  expect([left.includes(first!), left.includes(second!)]).toEqual([false, false]);
  await app.close();
});

test('listings carry how many searches fit them, and are written only when that changes', async () => {
  const app = await start();
  const { _bnFitBake, _bnSearchers } = app.use(searches);
  const first = await _bnFitBake();
  expect(first).toMatchObject({ searches: 2, listings: 7 });
  expect(first.wrote).toBeGreaterThan(0);
  const [juniper] = await app.store.find('on_market', { property: '18 Juniper Lane' });
  expect(juniper).toMatchObject({ buyerFits: 1, buyerFitsHigh: 1 });
  expect((await _bnFitBake()).wrote).toBe(0);

  // A couple on one page who both starred a home count as two.
  const [zone] = app.store.getAll('buyer_zone');
  await app.store.patch('buyer_zone', zone!.id, {
    starredHomes: { a: [juniper!.id], b: [juniper!.id] },
    requestedHomes: { a: [{ id: juniper!.id }] },
  });
  await app.store.patch('on_market', juniper!.id, { listPrice: 900_000 });
  expect((await _bnFitBake()).wrote).toBe(1);
  expect(app.store.get('on_market', juniper!.id)).toMatchObject({ buyerFits: 0, favorited: 2, askedToSee: 1 });

  // One that is withdrawn fits nobody any more.
  await app.store.patch('on_market', juniper!.id, { listPrice: 438_000 });
  await _bnFitBake();
  expect(app.store.get('on_market', juniper!.id)).toMatchObject({ buyerFits: 1 });
  await app.store.patch('on_market', juniper!.id, { listingStatus: 'Withdrawn' });
  await _bnFitBake();
  expect(app.store.get('on_market', juniper!.id)).toMatchObject({ buyerFits: 0, favorited: 2 });

  await app.store.patch('buyer_need', (await only(app, 'Ana Whitfield — search')).id, { searchStatus: 'Closed' });
  const [priya] = await app.store.find('contact', { lastName: 'Raman' });
  await app.store.patch('contact', priya!.id, { jobTitle: 'Realtor' });
  expect(await _bnSearchers()).toEqual([]);
  await app.close();
});

test('a new search shows what fits, and one whose wishes change shows what fits these', async () => {
  const app = await start();
  const { _bnCreateFor } = app.use(searches);
  const contact = await app.store.put('contact', { id: 'Contact-1', firstName: 'Noor' });
  const { id } = await _bnCreateFor(contact, { areas: 'Cedar Bend', priceMax: 420_000 });
  const best = async (): Promise<unknown> => {
    await app.use(buyerPages).settle();
    return app.store
      .get('buyer_need', id)
      ?.matches?.rows.filter(({ fit }) => fit === 'high')
      .map(({ address }) => address);
  };
  const cheap = await best();
  expect(cheap).toContain('1260 Alder Street');
  expect(cheap).not.toContain('55 Harbor View');
  await app.store.patch('buyer_need', id, { priceMin: 600_000, priceMax: 700_000 });
  const dear = await best();
  expect(dear).toContain('55 Harbor View');
  expect(dear).not.toContain('1260 Alder Street');
  await app.close();
});

test('of a buyer’s two searches, the one that was changed last stays the first when the market moves', async () => {
  const app = await start();
  const { _bnCreateFor, _bnNeedsForContact } = app.use(searches);
  const contact = await app.store.put('contact', { id: 'Contact-1', firstName: 'Noor' });
  const cabin = await _bnCreateFor(contact, { areas: 'Mill Lake' });
  await _bnCreateFor(contact, { areas: 'Cedar Bend' });
  // Times are kept to the millisecond.
  await new Promise((next) => setTimeout(next, 5));
  await app.store.patch('buyer_need', cabin.id, { bedsMin: '2' });
  const first = async (): Promise<unknown> => (await _bnNeedsForContact(contact.id))[0]?.areas;
  await app.store.put('on_market', { id: 'new', name: 'New', listingStatus: 'Active', listPrice: 300_000 });
  await app.use(buyerPages).settle();
  expect([app.store.get('buyer_need', cabin.id)?.matches?.rows.length, await first()]).toEqual([expect.any(Number), 'Mill Lake']);
  await app.close();
});
