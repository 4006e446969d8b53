import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { listings, surroundings } from '#packs/homes/server/door.ts';
import type { LocalInsights } from '#packs/homes/shared/home-records.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startSurroundings, type SurroundingServices } from '../../../../services/stand-ins/surroundings.ts';
import { surroundingsFeature } from './index.ts';
import { makeReadQueue } from './queue.ts';
import { _liFor } from './reading.ts';
import { localInsights, localInsightsHtml, localInsightsSection, saveCrimeKey } from '../shared/surroundings.ts';

const offer = { type: 'on_market', id: 'offer' };
let app: TestApp;
let services: SurroundingServices;
beforeAll(async () => {
  [services, app] = [await startSurroundings(), await startTestApp(features)];
  await app.saveConfig(services.config);
  await app.api(installPack, { id: 'real_estate', sample: false });
  await app.store.put('property', { id: 'home', address: '1 Elm Street', city: 'Astoria', state: 'OR' });
  await app.store.put('on_market', { id: 'offer', propertyRef: 'property:home', listingStatus: 'Active', listPrice: 400_000 });
});
afterAll(async () => {
  await app.close();
  await services.close();
});
async function read(asked: object = {}): Promise<LocalInsights & { cached: boolean }> {
  const answer = await app.api(localInsights, { ...offer, force: false, ...asked });
  if (!answer.ok) throw new Error(answer.error);
  return { ...answer.insights, cached: (answer as unknown as { cached: boolean }).cached };
}

test('with one service down, a home’s surroundings keep that section’s old answer, marked with its time', async () => {
  const first = await read();
  expect(first).toMatchObject({
    cached: false,
    errors: {},
    where: { source: 'census', place: 'Astoria', countyName: 'Clatsop County', state: 'OR' },
    schools: [{ name: 'Astor Elementary', grades: 'PK–5', ratio: 17.3, dist: 0.7 }, { name: 'Lewis and Clark Elementary' }],
    nearby: {
      counts: { grocery: 2, park: 1, gym: 0 },
      within1: { grocery: 1 },
      nearest: { grocery: { name: 'Safeway', dist: 0.3 }, cafe: { name: 'Coffee Girl', dist: 0.3 } },
    },
    air: { aqi: 151, band: 'Unhealthy', pm25: 55.5 },
    crime: { none: expect.stringContaining('key') },
  });
  expect(first.air).not.toHaveProperty('ozone');
  expect(await read()).toMatchObject({ cached: true, at: first.at });

  services.down.add('air');
  for (const _ of [1, 2]) {
    const later = await read({ force: true });
    expect(later).toMatchObject({ air: first.air, errors: { air: 'was busy (503)' }, stale: { air: first.at } });
    expect(later.at > first.at).toBe(true);
  }
  expect(await app.api(localInsightsHtml, { ...offer, mode: 'rich', theme: 'app' })).toMatchObject({
    subject: 'Around 1 Elm Street',
    html: expect.stringMatching(/Air as of .*Astor Elementary/s),
  });

  services.down.add('schools');
  await read({ force: true });
  expect(await app.api(localInsightsSection, { ...offer, section: 'schools' })).toMatchObject({
    insights: { errors: { air: 'was busy (503)', schools: 'was busy (503)' } },
  });
  services.down.clear();
  await app.api(localInsightsSection, { ...offer, section: 'schools' });
  const asked = services.received.length;
  const one = await app.api(localInsightsSection, { ...offer, section: 'air' });
  expect(one).toMatchObject({ insights: { stale: {}, errors: {}, schools: first.schools } });
  expect(services.received).toHaveLength(asked + 1);
  expect(await app.api(localInsightsSection, { ...offer, section: 'x' })).toMatchObject({ ok: false, error: 'No such section.' });
});

test('two sections that are read again at once both keep their answer', async () => {
  for (const down of ['air', 'schools'] as const) services.down.add(down);
  expect(Object.keys((await read({ force: true })).errors ?? {})).toHaveLength(2);
  services.down.clear();
  await Promise.all(['air', 'schools'].map((section) => _liFor(app, 'property', 'home', true, section)));
  const { errors, stale } = await read();
  expect({ errors, stale }).toEqual({ errors: {}, stale: {} });
});

test('once an address is corrected, what was read around the wrong one reaches no buyer and is read anew', async () => {
  const card = () => surroundingsFeature.homeCard!(app.use(listings)._bzFindListing('offer')!, app.store.get('property', 'home'), app);
  await app.store.patch('property', 'home', { address: '1 Elm St.', zip: '97103' });
  expect([(await read()).cached, card()]).toEqual([true, { insights: expect.any(String) }]);
  await app.store.patch('property', 'home', { address: '10 Elm Street' });
  expect(card()).toEqual({});
  expect(await app.api(localInsightsHtml, offer)).toMatchObject({ ok: false, error: expect.stringContaining('another address') });
  expect([(await read()).cached, card()]).toEqual([false, { insights: expect.any(String) }]);

  // One section is asked for, and a service fails: nothing of the place before stays beside it.
  await app.store.patch('property', 'home', { address: '12 Elm Street' });
  services.down.add('air');
  const moved = await app.api(localInsightsSection, { ...offer, section: 'schools' });
  services.down.clear();
  expect(moved).toMatchObject({
    insights: { air: null, errors: { air: 'was busy (503)' }, stale: {}, nearby: { counts: { grocery: 2 } } },
  });
});

test('crime figures need the user’s own key, which no window sees again', async () => {
  // One that is refused leaves the place to type another.
  await app.api(saveCrimeKey, { key: 'mistyped' });
  const refused = await app.api(localInsightsSection, { ...offer, section: 'crime' });
  expect(refused).toMatchObject({ insights: { crime: { none: expect.stringContaining('did not accept your key') } } });

  await app.api(saveCrimeKey, { key: services.crimeKey });
  expect(JSON.stringify(app.config.forPage())).not.toContain(services.crimeKey);
  const answer = await app.api(localInsightsSection, { ...offer, section: 'crime' });
  expect(answer).toMatchObject({
    insights: { crime: { agency: 'Astoria Police Department', violent: 240, usViolent: 360, property: 1800 } },
  });
});

test('a flat is placed by its house, and an address in one line by the town in it', async () => {
  for (const home of [{ address: '1 Elm Street Apt 4', zip: '97103' }, { address: '1 Elm Street, Astoria, OR 97103' }]) {
    await app.store.put('property', { id: 'flat', ...home });
    expect(await app.api(localInsights, { type: 'property', id: 'flat', force: true })).toMatchObject({
      insights: { where: { source: 'census' } },
    });
  }
});

test('a home that can’t be placed is told in a sentence, and stores nothing', async () => {
  await app.store.put('property', { id: 'lost', address: 'Nowhere Road' });
  await app.store.put('property', { id: 'bare' });
  await app.store.put('on_market', { id: 'loose', listingStatus: 'Active' });
  const error = async (type: string, id: string): Promise<unknown> => Object(await app.api(localInsights, { type, id, force: true })).error;
  expect(await error('property', 'lost')).toMatch(/the Census Geocoder could not place this address/);
  await app.store.put('property', { id: 'lost', address: 'Nowhere Road', zip: '97103' });
  expect(await error('property', 'lost')).toMatch(/the Census Geocoder could not place this address/);
  services.down.add('geocoder');
  expect(await error('property', 'lost')).toBe('This home could not be placed: the Census Geocoder was busy (503).');
  services.down.clear();
  expect(await error('property', 'bare')).toMatch(/no address on this record/);
  expect(await error('on_market', 'loose')).toMatch(/not attached to a home on file/);
  expect(await error('property', 'gone')).toBe('No such record.');
  expect(app.store.get('property', 'lost')?.localInsights).toBeUndefined();
});

test('a home that was read without a network is no home that was read', async () => {
  const own = { id: 'offline', address: '6 Elm Street', lat: 46.19, lon: -123.83 };
  await app.store.put('property', own);
  const ask = () => app.api(localInsights, { type: 'property', id: 'offline', force: false });
  for (const one of ['geocoder', 'schools', 'map', 'air'] as const) services.down.add(one);
  expect(await ask()).toMatchObject({ cached: false, insights: { schools: null, nearby: null, air: null } });
  services.down.clear();
  expect(await ask()).toMatchObject({ cached: false, insights: { errors: {}, air: { aqi: 151 } } });
  expect(await ask()).toMatchObject({ cached: true });
});

test('a home whose address is corrected while others still wait is read once more', async () => {
  const due: (() => unknown)[] = [];
  const queue = makeReadQueue({ ...app, after: (_, __, work) => void due.push(work) });
  for (const [id, address] of [['early', '3 Elm Street'] as const, ['late', '4 Elm Street'] as const]) {
    await app.store.put('property', { id, address, city: 'Astoria', state: 'OR' });
    queue._liEnqueue(id);
  }
  await due.shift()!();
  await app.store.patch('property', 'early', { address: '5 Elm Street' });
  queue._liEnqueue('early');
  for (let work = due.shift(); work; work = due.shift()) await work();
  const read = ['early', 'late'].map((id) => app.store.get('property', id)?.localInsights?.of?.address);
  expect(read).toEqual(['5 Elm Street', '4 Elm Street']);
});

test('the home of a new listing is read by itself, once, and then its price', async () => {
  await app.store.put('property', { id: 'fresh', address: '2 Elm Street', lat: 46.19, lon: -123.83 });
  services.down.add('geocoder');
  for (const _ of [1, 2, 3]) app.use(surroundings)._liEnqueue('fresh', 'on_market', 'x');
  await expect
    .poll(() => app.store.get('property', 'fresh')?.localInsights)
    .toMatchObject({ where: { source: 'county', place: '' }, errors: {} });
  await expect.poll(() => app.lines.filter((line) => line.startsWith('[insights] read 2 Elm Street'))).toHaveLength(1);
});
