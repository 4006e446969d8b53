import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { notes } from '#book/notes/server/door.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startCensus, type Census } from '../../../../services/stand-ins/census.ts';
import { startCounties, type Attributes, type Counties, type MapLayer, type Parcel } from '../../../../services/stand-ins/counties.ts';
import * as routes from '../shared/county.ts';
import { neighbourhoodOf, readMarket, refreshMarket, rereadNeighbourhood } from '../shared/neighbourhood.ts';
import { countyOwners } from './pull/owners.ts';
import { countyPull } from './pull/pull.ts';

let app: TestApp;
let counties: Counties;
let census: Census;
beforeAll(async () => {
  [app, counties, census] = await Promise.all([
    startTestApp(features, { mayReach: () => true }),
    startCounties(),
    startCensus({ zip: '97103' }),
  ]);
  Object.assign(counties.layers[0]!.parcels[1]!.attributes, { SITUS_ADDR: '402 RIVER RD', MAIL_ADDR_1: '402 RIVER ROAD' });
  await app.saveConfig({ ...counties.config, censusUrl: census.url, censusApiKey: census.key, userEmail: 'ida@homes.example' });
  await app.api(installPack, { id: 'real_estate', sample: true });
});
afterAll(() => Promise.all([app.close(), counties.close(), census.close()]));

const done = async (isRunning: () => boolean): Promise<void> => {
  await expect.poll(isRunning).toBe(false);
};

test('an unknown county is found, checked on real rows, and read: its sales become homes on file', async () => {
  // These homes lie in Oregon, of which no county is known.
  expect(await app.api(routes.countyOptions, {})).toMatchObject({ near: '' });
  const search = await app.api(routes.searchCounty, { q: 'Clatsop County, OR' });
  const asked = counties.received.filter(({ path }) => path === '/search').map(({ query }) => query.get('q'));
  expect(asked).toContain('Clatsop County parcels AND type:"Feature Service"');
  const taxlots = counties.layerUrl(counties.layers[0]!);
  expect(search).toMatchObject({ ok: true, candidates: [{ title: 'Clatsop Taxlots', url: taxlots, dates: expect.any(Array) }] });
  expect(search.ok && search.candidates[0]!.dates).toContainEqual({ name: 'DEED_DATE', last30: 3 });

  const probe = await app.api(routes.probeCounty, { url: taxlots });
  if (!probe.ok) throw new Error(probe.error);
  expect(probe.map).toMatchObject({
    owner: 'OWNER_LINE',
    mail: ['MAIL_ADDR_1', 'MAIL_ADDR_2'],
    address: 'SITUS_ADDR',
    zip: 'SITUS_ZIP',
    deedDate: 'DEED_DATE',
    saleDate: 'SALE_DT',
    sqft: 'LIVING_AREA',
  });
  expect(probe.dateText).toEqual({ SALE_DT: 'yyyymmdd' });
  expect(probe.sample).toHaveLength(3);
  expect(probe.sample[0]).toMatchObject({ name: 'Margit & Rune Okafor', address: '100 JUNIPER LN', price: '$260,000' });
  const changed = await app.api(routes.probeCounty, { url: taxlots, map: { ...probe.map, owner: 'MAIL_CITY' } });
  expect(changed).toMatchObject({ sample: [{ owner: 'PORTLAND' }, { owner: 'CEDAR BEND' }, {}] });
  expect(await app.api(routes.probeCounty, { url: taxlots, map: { owner: '1=1) OR (1' } })).toMatchObject({ ok: false });

  const [mine] = await app.store.find('property', { address: '402 River Road' });
  await app.store.patch('property', mine!.id, { purchaseDate: '2019-05-02' });
  const saved = await app.api(routes.saveSource, {
    county: '__custom',
    url: taxlots,
    map: probe.map,
    name: 'Clatsop County',
    nameOrder: 'last-first',
    zips: '97103, 97103-2210',
    cities: 'Gearhart, or, GEARHART OR 97138',
    days: 60,
    homesOnly: true,
    run: true,
  });
  expect(saved).toMatchObject({ ok: true, sources: [{ zips: ['97103'], cities: ['Gearhart'], state: 'OR', can: { sold: true } }] });
  await done(() => app.use(countyPull).state.running);
  const status = await app.api(routes.pullStatus, {});
  expect(status).toMatchObject({
    ok: true,
    failed: '',
    report: { homes: 6, changedOwner: 1, absentee: 2 },
    sources: [{ last: { homes: 6 } }],
  });
  expect(status.ok && status.report!.rows[1]).toMatchObject({
    propertyId: mine!.id,
    known: true,
    owner: 'Peter Lindqvist',
    was: mine!.owner ?? '',
  });
  const [home] = await app.store.find('property', { address: '100 Juniper Ln' });
  expect(home).toMatchObject({
    owner: 'Margit & Rune Okafor',
    ownerAbsentee: 'Yes',
    ownerMail: '11 Bay Ave Apt 0, Portland, OR 97209',
    city: 'Cedar Bend',
    state: 'OR',
    subdivision: 'Juniper Ridge',
    purchasePrice: 260_000,
    lastSalePrice: 260_000,
    saleSource: 'county',
  });

  const before = app.store.count('property');
  const id = saved.ok ? saved.id : '';
  await app.use(countyPull)._ctyPullRun(id);
  expect([app.store.count('property'), app.use(countyPull).state.report]).toMatchObject([before, { homes: 6, changedOwner: 6 }]);

  // What the user deletes doesn't come back with the next read.
  const last = status.ok ? status.report!.rows.at(-1)!.propertyId : '';
  await app.store.remove('property', last);
  await app.use(countyPull)._ctyPullRun(id);
  expect([app.store.count('property'), app.use(countyPull).state.report]).toMatchObject([before - 1, { homes: 5 }]);

  const made = await app.api(routes.recordOwner, { propertyId: home!.id });
  expect(made).toMatchObject({ ok: true, made: true, name: 'Margit Okafor' });
  expect(await app.api(routes.recordOwner, { propertyId: home!.id })).toMatchObject({ made: false, name: 'Margit Okafor' });
  const [note] = await app.store.find('note', { entityId: made.ok ? made.contactId : '' });
  expect(note!.text).toContain('OKAFOR MARGIT/RUNE');
  // Of a couple in one value the first is the contact.
  for (const [owner, firstName, lastName] of [
    ['JOHN & MARY SMITH', 'John', 'Smith'],
    ['Tom Doe and Mary Roe', 'Tom', 'Doe'],
  ]) {
    await app.store.put('property', { id: 'shared-home', address: '1 Elm St', owner });
    const answer = await app.api(routes.recordOwner, { propertyId: 'shared-home' });
    expect(app.store.get('contact', answer.ok ? answer.contactId : '')).toMatchObject({ firstName, lastName });
  }
  expect(app.use(notes)).toBeDefined();
});

test('a server that is not there is told in a sentence', async () => {
  const url = 'https://gis.linn.invalid/FeatureServer/0';
  const error = 'That layer could not be read: gis.linn.invalid could not be reached.';
  expect(await app.api(routes.probeCounty, { url })).toEqual({ ok: false, error });
  const service = await app.api(routes.probeCounty, { url: 'https://gis.linn.invalid/FeatureServer' });
  expect(service).toMatchObject({ ok: false, error: expect.stringContaining('gis.linn.invalid could not be reached.') });
});

test('owners are filled in for the homes on file, and none is guessed at', async () => {
  const [source] = app.loadConfig().countySources!;
  const add = (address: string, more = {}) =>
    app.store.put('property', { id: address.replaceAll(' ', '-'), address, city: 'Cedar Bend', zip: '97103', ...more });
  await add('124 Juniper Ln Apt 4');
  await add('9999 Nowhere Rd');
  await add('132 Juniper Ln', { owner: 'Vera Holm' });
  for (const { id, owner } of await app.store.find('property'))
    if (!owner && !/Juniper|Nowhere/.test(id)) await app.store.patch('property', id, { owner: 'Known' });
  await app.api(routes.fillOwners, { id: source!.id });
  await done(() => app.use(countyOwners).state.running);
  expect(await app.api(routes.ownersStatus, {})).toMatchObject({ error: '', report: { looked: 2, found: 1, missed: 1 } });
  expect(app.store.get('property', '124-Juniper-Ln-Apt-4')).toMatchObject({
    countyOwner: expect.stringContaining("O'DELL"),
    countySource: source!.county,
  });
  expect(app.store.get('property', '132-Juniper-Ln')).toMatchObject({ owner: 'Vera Holm' });
  // One press takes so many homes: what it can't place doesn't stand before the others at the next.
  await add('9998 Nowhere Rd');
  await app.api(routes.fillOwners, { id: source!.id });
  await done(() => app.use(countyOwners).state.running);
  const missed = app.use(countyOwners).state.log.filter((line) => line.includes('not placed'));
  expect(missed.map((line) => line.slice(0, 4))).toEqual(['9998', '9999']);
});

test('a neighbourhood has the county’s sales and the Census’ figures, and older ones while the county is down', async () => {
  const [home] = await app.store.find('property', { address: '100 Juniper Ln' });
  // Whoever adds a key for the Census has its figures without another read of the county.
  const { censusApiKey = '' } = app.loadConfig();
  await app.saveConfig({ censusApiKey: '' });
  const bare = await app.api(neighbourhoodOf, { propertyId: home!.id });
  expect(bare).toMatchObject({ cached: false, hood: { acs: { none: 'nokey' } } });
  await app.saveConfig({ censusApiKey });
  const read = await app.api(neighbourhoodOf, { propertyId: home!.id });
  expect(read).toMatchObject({
    ok: true,
    none: '',
    cached: true,
    hood: { scope: { kind: 'subdivision' }, soldYear: 7, acs: { people: 27_004 } },
  });
  expect(read.ok && read.hood!.medianSold).toBeGreaterThan(200_000);
  // Of a home in a county that nobody watches, another one has nothing to say.
  await app.store.put('property', { id: 'far', address: '1 Elm Street', city: 'Salem', zip: '97301' });
  expect(await app.api(neighbourhoodOf, { propertyId: 'far' })).toMatchObject({ hood: null, none: 'nocounty' });
  counties.refuse = () => ({ json: { error: { code: 500, message: 'Layer is being rebuilt' } } });
  expect(await app.api(neighbourhoodOf, { propertyId: home!.id })).toMatchObject({ cached: true, stale: '' });
  expect(await app.api(rereadNeighbourhood, { propertyId: home!.id, refresh: true })).toMatchObject({
    stale: 'Layer is being rebuilt',
    hood: { soldYear: 7 },
  });
  const all = await app.api(refreshMarket, { key: '', all: true });
  expect(all).toMatchObject({
    failed: [{ label: 'zip 97103', error: 'Layer is being rebuilt' }, { label: 'Gearhart' }],
    areas: [{ hood: null }, {}],
  });
  counties.refuse = undefined;
  await app.api(refreshMarket, { key: all.ok ? all.areas[0]!.key : '', force: true });
  expect(await app.api(readMarket, {})).toMatchObject({
    areas: [{ stale: false, countyName: 'Clatsop County', hood: { soldYear: 25 } }, { stale: true }],
  });
});

test('of the counties that are due the one read longest ago is read, and one that is down lets the others go first', async () => {
  const [source] = app.loadConfig().countySources!;
  const other = { ...source!, id: 'second', county: 'second', name: 'Second', auto: true, days: 5 };
  await app.saveConfig({
    countySources: [
      { ...source!, auto: true, days: 5, lastRunAt: '2026-01-02T00:00:00Z' },
      { ...other, lastRunAt: '' },
    ],
  });
  const { _ctyAutoSweep, state } = app.use(countyPull);
  const readAt = () => app.loadConfig().countySources!.map(({ lastRunAt }) => lastRunAt);
  counties.refuse = () => ({ status: 503 });
  await _ctyAutoSweep();
  const down = 'HTTP 503 from the county';
  expect([state.county, state.failed, readAt()]).toEqual(['Second', down, ['2026-01-02T00:00:00Z', '']]);
  // A county that moved its map is told where it is watched, also after a restart.
  expect(await app.api(routes.pullStatus, {})).toMatchObject({ sources: [{}, { name: 'Second', failed: down }] });
  counties.refuse = undefined;
  await _ctyAutoSweep();
  expect(state).toMatchObject({ county: 'Clatsop County', failed: '', running: false });
  await _ctyAutoSweep();
  expect(state.county).toBe('Clatsop County');
});

test('flats whose number stands in a field of its own are homes of their own, also where zips have nine digits', async () => {
  const taxlots = counties.layers[0]!;
  const sold = { SITUS_ADDR: '12 PIER ST', SITUS_ZIP: '97444-1020', DEED_DATE: Date.now() };
  const flat = (n: number, more: Attributes): Parcel => ({ attributes: { ...taxlots.parcels[n]!.attributes, ...sold, ...more } });
  const flats: MapLayer = {
    ...taxlots,
    service: 'Land/Flats',
    fields: { ...taxlots.fields, SITUS_UNIT: 'esriFieldTypeString' },
    parcels: [
      flat(1, { SITUS_UNIT: '1', OWNER_LINE: 'DOE JANE' }),
      flat(2, { SITUS_UNIT: '2B', OWNER_LINE: 'ROE BOB', MAIL_ADDR_1: '12 PIER ST UNIT 2B', MAIL_ZIP: '97444' }),
      flat(3, { SITUS_UNIT: '3', SITUS_ADDR: '12 PIER ST APT 3', OWNER_LINE: 'POE ANN' }),
      // Where nothing tells two flats apart, no home gets the facts of both.
      flat(4, { SITUS_ADDR: '14 PIER ST', OWNER_LINE: 'LIND EVA' }),
      flat(6, { SITUS_ADDR: '14 PIER ST', OWNER_LINE: 'BERG TOM' }),
    ],
  };
  counties.layers.push(flats);
  const url = counties.layerUrl(flats);
  const probe = await app.api(routes.probeCounty, { url });
  if (!probe.ok) throw new Error(probe.error);
  await app.api(routes.saveSource, { county: '__custom', url, map: probe.map, nameOrder: 'last-first', zips: '97444', run: true });
  await done(() => app.use(countyPull).state.running);
  const homes = await app.store.find('property', { zip: '97444' });
  expect(homes.map(({ address, owner, ownerAbsentee }) => [address, owner, ownerAbsentee]).toSorted()).toEqual([
    ['12 Pier St #1', 'Jane Doe', 'Yes'],
    ['12 Pier St #2B', 'Bob Roe', 'No'],
    ['12 Pier St Apt 3', 'Ann Poe', 'Yes'],
    ['14 Pier St', 'Eva Lind', 'Yes'],
  ]);
});
