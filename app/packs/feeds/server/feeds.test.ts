import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { merges } from '#book/records/server/door.ts';
import { forDays, listings } from '#packs/homes/server/door.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startListingFeeds, type FeedHome, type ListingFeeds } from '../../../../services/stand-ins/listing-feeds.ts';
import { listFeeds, saveFeed, testFeed, type FeedToSave, type ListingFeed } from '../shared/feeds.ts';
import { makeFeedService } from './ask-service.ts';
import { _mlsCard } from './cards.ts';
import { openLanding } from './land.ts';
import { providersOf } from './providers.ts';
import { feedPulls } from './pull-feed.ts';
import { makeQueries } from './queries.ts';

let app: TestApp;
let service: ListingFeeds;
const today = localDay(new Date());

const home = (mls: string, street: string, more: Partial<FeedHome> = {}): FeedHome => ({
  mls,
  street,
  city: 'Cedar Bend',
  zip: '97103',
  price: 450_000,
  status: 'Active',
  agent: 'ida-7',
  changed: '2026-03-02T10:00:00Z',
  ...more,
});
const feedAt = (provider: string, more: Partial<FeedToSave> = {}): FeedToSave => ({
  id: '',
  provider,
  label: provider,
  baseUrl: '',
  dataset: 'north coast',
  clientId: 'ida',
  originatingSystem: '',
  agentMlsId: 'ida-7',
  secret: service.secret,
  auto: true,
  pullSold: true,
  ...more,
});

beforeAll(async () => {
  service = await startListingFeeds();
  app = await startTestApp(features, { mayReach: () => true });
  await app.saveConfig({
    userName: 'Ida Berg',
    userEmail: 'ida@homes.example',
    repliersUrl: `${service.url}/repliers`,
    repliersImagesUrl: `${service.url}/photos`,
    simplyRetsUrl: `${service.url}/simplyrets`,
    bridgeUrl: `${service.url}/bridge`,
    trestleUrl: `${service.url}/trestle`,
    countySources: [{ id: 'one', county: 'clatsop', zips: ['97103'] }],
  });
  await app.api(installPack, { id: 'real_estate', sample: false });
  await app.store.put('contact', { id: 'ida', name: 'Ida Berg', firstName: 'Ida', lastName: 'Berg', email: 'ida@homes.example' });
});
afterAll(async () => {
  await app.close();
  await service.close();
});

test('each kind of service signs in its own way and gives every page, and a range counts by its first figure', async () => {
  service.homes = Array.from({ length: 101 }, (_, at) => home(`A${at}`, `${at + 1} Elm Street`, { sqft: '1500-2000', baths: 2.5 }));
  service.homes.push(home('B1', '1 Oak Street', { agent: 'somebody' }));
  service.page = 40;
  const queries = makeQueries(app, makeFeedService(app));
  for (const provider of providersOf(app.loadConfig()).filter(({ id }) => id !== 'spark')) {
    const feed: ListingFeed = { ...feedAt(provider.id, provider.base ? {} : { baseUrl: `${service.url}/own/` }), id: provider.id };
    const cards = await queries._mlsQueryMine(feed, provider);
    expect(cards, provider.id).toHaveLength(101);
    expect(cards[0], provider.id).toMatchObject({ address: '1 Elm Street', zip: '97103', sqft: 1500, baths: '2.5', status: 'Active' });
    await expect(queries._mlsQueryMine({ ...feed, secret: 'wrong' }, provider)).rejects.toThrow(/said 401: \{"error"/);
  }
  expect(service.received.some(({ path }) => path === '/bridge/OData/north coast/Property')).toBe(true);
  expect(service.tokens).toHaveLength(1);
});

test('what a service writes without spaces is read as its words', () => {
  const place = { UnparsedAddress: '1 Elm Street', City: 'LakeOswego', PropertySubType: 'SingleFamilyResidence' };
  expect(_mlsCard('reso', { ...place, StandardStatus: 'ActiveUnderContract' }, '')).toMatchObject({
    city: 'Lake Oswego',
    propertyType: 'Single Family Residence',
    status: 'Active Under Contract',
  });
  const media = [
    { MediaURL: 'https://mls.example/tour', MediaCategory: 'Unbranded Virtual Tour', Order: 0 },
    { MediaURL: 'https://mls.example/1.jpg', MediaCategory: 'Photo', Order: 1 },
  ];
  expect(_mlsCard('reso', { Media: media }, '').photos).toEqual(['https://mls.example/1.jpg']);
  const baths = { BathroomsFull: 2, BathroomsHalf: 1, BathroomsTotalInteger: 3 };
  expect(
    [{}, { BathroomsTotalDecimal: 2.75 }, { BathroomsTotalInteger: 4 }].map((more) => _mlsCard('reso', { ...baths, ...more }, '').baths),
  ).toEqual(['2.5', '2.75', '4']);
  const kinds = [{ type: 'RES' }, { type: 'RES', subType: 'SingleFamilyResidence' }];
  expect(kinds.map((property) => _mlsCard('simplyrets', { property }, '').propertyType)).toEqual([
    'Residential',
    'Single Family Residence',
  ]);
  const rented = { City: 'McMinnville', PropertyType: 'ResidentialLease', StandardStatus: 'Closed', ClosePrice: 2400 };
  expect(_mlsCard('reso', rented, '')).toMatchObject({ city: 'McMinnville', status: 'Leased', closePrice: 0 });
});

test.each([
  ['12 Main St', '4', '12 Main St #4'],
  ['12 Main St Unit 4, Astoria, OR 97103', '4', '12 Main St Unit 4'],
  ['', 'Apt 4', '12 Main St #4'],
  ['12 Main St', 'N/A', '12 Main St'],
])('each home of a building has its own address: %j with the unit %j', (UnparsedAddress, UnitNumber, address) => {
  const parts = { StreetNumber: 12, StreetName: 'Main', StreetSuffix: 'St', City: 'Astoria', StateOrProvince: 'OR' };
  expect(_mlsCard('reso', { ...parts, UnparsedAddress, UnitNumber }, '').address).toBe(address);
});

test('a next page on another host gets no credential', async () => {
  const [reso] = providersOf(app.loadConfig());
  const feed = { id: 'x', secret: service.secret, baseUrl: 'https://mls.example/odata' };
  const ask = makeFeedService(app);
  await expect(ask._mlsGetAbs(feed, reso!, `${service.url}/own/Property`)).rejects.toThrow('401');
  expect(service.received.at(-1)?.headers.authorization).toBeUndefined();
});

test('what the feed of an agent brings is theirs, also before anybody put them on file', async () => {
  service.homes = [home('N1', '5 Larch Street')];
  const install = await startTestApp(features, { mayReach: () => true });
  await install.saveConfig({ userName: 'Ida Berg', userEmail: 'ida@homes.example', mlsFeeds: [] });
  await install.api(installPack, { id: 'real_estate', sample: false });
  const saved = await install.api(saveFeed, feedAt('reso', { baseUrl: `${service.url}/own`, pullSold: false }));
  if (saved.ok) await install.use(feedPulls)._mlsPullRun(saved.id);
  const [agent] = await install.store.find('contact', { email: 'ida@homes.example' });
  expect(await install.store.find('on_market', {})).toMatchObject([{ listingAgent: 'Ida Berg', listingAgentRef: `contact:${agent?.id}` }]);
  await install.close();
});

test('a paged feed pulled twice gives each listing and photo once, and a closing takes the home off the market', async () => {
  service.page = 2;
  service.homes = ['1 Juniper Lane', '2 Mill Court', '3 Harbor View'].map((street, at) =>
    home(`R${at}`, street, { changed: `2026-03-0${at + 1}T10:00:00Z`, photos: ['front.jpg', 'back.jpg'], listed: '2026-02-01' }),
  );
  const saved = await app.api(saveFeed, feedAt('reso', { baseUrl: `${service.url}/own` }));
  if (!saved.ok) throw new Error(saved.error);
  expect(JSON.stringify(await app.api(listFeeds, {}))).not.toContain(service.secret);
  expect(await app.api(testFeed, { id: saved.id })).toMatchObject({ n: 3, sample: [{ address: '1 Juniper Lane' }, {}, {}] });

  const pulls = app.use(feedPulls);
  expect(await pulls._mlsPullRun(saved.id)).toMatchObject({ running: false, created: 3, photosAdded: 6 });
  const market = (text: string): Promise<string[]> => app.use(forDays).search(text, 9);
  const [juniper] = await market('juniper');
  expect(app.store.get('on_market', juniper!)).toMatchObject({ listPrice: 450_000, listingAgentRef: 'contact:ida', mlsNumber: 'R0' });

  const photos = async (): Promise<string[]> =>
    (await app.use(forDays).photos('on_market', juniper!)).map(({ filename = '' }) => filename.replace(/^.*(?=front|back)/, ''));
  expect(await photos()).toEqual(['front.jpg', 'back.jpg']);
  const [front] = await app.use(forDays).photos('on_market', juniper!);
  await app.use(documentFiling).remove(front!.id);

  // All of them come again, as from a feed whose mark was lost, and one is written in another way.
  service.homes[0]!.street = '1 Juniper Ln';
  await app.saveConfig(({ mlsFeeds = [] }) => ({ mlsFeeds: mlsFeeds.map((feed) => ({ ...feed, changedTo: '' })) }));
  await app.store.patch('on_market', juniper!, { listPrice: 439_000 });
  expect(await pulls._mlsPullRun(saved.id)).toMatchObject({ listings: 3, created: 0, photosAdded: 0 });
  expect([app.store.count('on_market'), app.store.count('property'), app.store.count('document')]).toEqual([3, 3, 5]);
  expect(await photos()).toEqual(['back.jpg']);
  expect(app.store.get('on_market', juniper!)?.listPrice).toBe(439_000);

  Object.assign(service.homes[0]!, { status: 'Closed', closed: today, soldFor: 447_000, changed: new Date().toISOString() });
  expect(await pulls._mlsPullRun(saved.id)).toMatchObject({ listings: 1, sold: 1 });
  expect(await market('juniper')).toEqual([]);
  expect(app.use(listings)._bzFindListing(juniper!)).toMatchObject({ listingStatus: 'Sold', soldPrice: 447_000, closeDate: today });
  expect(await app.store.find('property', { address: '1 Juniper Lane' })).toMatchObject([
    { status: 'Off market', lastSalePrice: 447_000, saleSource: 'mls' },
  ]);

  // A home that was let closes too, and keeps what it was sold for.
  const [harbor] = await app.store.find('property', { address: '3 Harbor View' });
  await app.store.patch('property', harbor!.id, { lastSalePrice: 390_000 });
  const rented = { status: 'Closed', closed: today, soldFor: 2400, lease: true, changed: new Date().toISOString() } as const;
  Object.assign(service.homes[2]!, rented);
  await pulls._mlsPullRun(saved.id);
  expect(await market('harbor')).toEqual([]);
  expect(await app.store.find('on_market', { mlsNumber: 'R2' })).toMatchObject([{ listingStatus: 'Leased' }]);
  expect(app.store.get('property', harbor!.id)?.lastSalePrice).toBe(390_000);
  expect(app.store.get('mls_closing', 'Closing-r2')).toBeNull();

  // A feed that has failed for weeks is asked for the sales of all that time.
  const [start, day] = [Date.now(), 86_400_000];
  service.homes.push(home('S1', '9 Dune Road', { agent: 'somebody', status: 'Closed', soldFor: 300_000, closed: today }));
  const { secret } = service;
  service.secret = 'renewed';
  app.now = () => start + 40 * day;
  expect((await pulls._mlsPullRun(saved.id)).error).toContain('401');
  service.secret = secret;
  app.now = () => start + 41 * day;
  expect(await pulls._mlsPullRun(saved.id)).toMatchObject({ sold: 3 });
});

test('a listing that its agent has not finished comes once others may see it', async () => {
  const landing = await openLanding(app, 'mls');
  const written = { ListingId: 'N1', UnparsedAddress: '70 FIR ST NW #2B', City: 'CEDAR BEND', PostalCode: '97103', ListPrice: 500_000 };
  expect(await landing.land(_mlsCard('reso', { ...written, StandardStatus: 'Incomplete' }, ''))).toBeUndefined();
  expect(await landing.land(_mlsCard('reso', { ...written, StandardStatus: 'Active' }, ''))).toMatchObject({ created: true });
  // Buyers read its address on their pages, and it is not shouted there.
  expect(await app.store.find('property', { address: '70 Fir St NW #2B' })).toMatchObject([{ city: 'Cedar Bend' }]);
});

test('a listing that a service tells of no more leaves the market, and is back once it is told of again', async () => {
  const saved = await app.api(saveFeed, feedAt('simplyrets', { pullSold: false }));
  if (!saved.ok) throw new Error(saved.error);
  const [pulls, expired] = [app.use(feedPulls), home('E1', '5 Heron Way')];
  const status = async (): Promise<unknown> => (await app.store.find('on_market', { mlsNumber: 'E1' }))[0]?.listingStatus;
  const seen: unknown[] = [];
  for (const homes of [[expired, home('E2', '6 Heron Way')], [home('E2', '6 Heron Way')], [], [expired]]) {
    service.homes = homes;
    await pulls._mlsPullRun(saved.id);
    seen.push(await status());
  }
  expect(seen).toEqual(['Active', 'Off market', 'Off market', 'Active']);
  // Listed anew, it goes by what is said of its new number.
  for (const price of [450_000, 450_000, 430_000]) {
    service.homes = [home('E9', '5 Heron Way', { price })];
    await pulls._mlsPullRun(saved.id);
  }
  expect(await app.store.find('on_market', { property: '5 Heron Way' })).toMatchObject([
    { mlsNumber: 'E9', listPrice: 430_000, listingStatus: 'Active' },
  ]);
  expect(await app.store.find('on_market', { mlsNumber: 'E2' })).toMatchObject([{ listingStatus: 'Off market' }]);
});

test('a listing that was deleted or merged is not made anew by the next pull, unless the user asks for one', async () => {
  const saved = await app.api(saveFeed, feedAt('simplyrets', { label: 'twice', pullSold: false }));
  if (!saved.ok) throw new Error(saved.error);
  const pulls = app.use(feedPulls);
  const ids = async (): Promise<string[]> =>
    (await Promise.all(['G1', 'G2', 'G3'].map((mlsNumber) => app.store.find('on_market', { mlsNumber })))).flat().map(({ id }) => id);
  service.homes = [home('G1', '1 Gull Way'), home('G2', '1 Gull Way', { price: 460_000 }), home('G3', '3 Gull Way')];
  await pulls._mlsPullRun(saved.id);
  const [one, two, three] = await ids();
  await app.use(merges).merge({ type: 'on_market', keepId: one!, mergeIds: [two!] });
  await app.store.remove('on_market', three!);
  await pulls._mlsPullRun(saved.id, { auto: true });
  expect(await ids()).toEqual([one]);
  expect(app.store.get('on_market', one!)).toMatchObject({ listPrice: 450_000, mlsAlso: ['G2'] });
  await pulls._mlsPullRun(saved.id);
  expect(await ids()).toHaveLength(2);
});

test('a listing that the user has prepared is the one that goes on the market', async () => {
  await app.store.put('property', { id: 'soon', address: '95 Fir Street', city: 'Cedar Bend' });
  const prepared = { id: 'prepared', propertyRef: 'property:soon', listingStatus: 'Coming soon', seller: 'Walter Odell' };
  await app.store.put('on_market', prepared);
  const landing = await openLanding(app, 'mls');
  const written = { UnparsedAddress: '95 Fir St', City: 'Cedar Bend', ListPrice: 512_000 };
  // What they had on offer years ago is another one.
  await landing.land(_mlsCard('reso', { ...written, ListingId: 'P0', StandardStatus: 'Expired' }, ''));
  await landing.land(_mlsCard('reso', { ...written, ListingId: 'P1', StandardStatus: 'Active' }, ''));
  expect(await app.store.find('on_market', { propertyRef: 'property:soon' })).toMatchObject([
    { id: 'prepared', mlsNumber: 'P1', listingStatus: 'Active', listPrice: 512_000, seller: 'Walter Odell' },
  ]);
});

test('whoever’s credential has run out hears of it, and that a new one is taken', async () => {
  const saved = await app.api(saveFeed, feedAt('repliers', { label: 'expired', secret: 'old', pullSold: false }));
  if (!saved.ok) throw new Error(saved.error);
  const told = vi.spyOn(app, 'broadcast');
  service.homes = [];
  await app.use(feedPulls)._mlsPullRun(saved.id, { auto: true });
  await app.api(saveFeed, { id: saved.id, secret: service.secret });
  await app.use(feedPulls)._mlsPullRun(saved.id, { auto: true });
  const answers = told.mock.calls.flatMap(([event]) => (event.type === 'feed_answered' ? event.refused : []));
  expect(answers).toEqual([expect.stringContaining('said 401'), '']);
  told.mockRestore();
});

test('of an office’s listings each is its own agent’s', async () => {
  const saved = await app.api(saveFeed, feedAt('repliers', { label: 'office', agentMlsId: '', pullSold: false }));
  if (!saved.ok) throw new Error(saved.error);
  service.homes = [home('O1', '1 Tern Way'), home('O2', '2 Tern Way', { agent: 'dana-1', agentName: 'Dana Kessler' })];
  await app.use(feedPulls)._mlsPullRun(saved.id);
  const whose = await Promise.all(['O1', 'O2'].map(async (mlsNumber) => (await app.store.find('on_market', { mlsNumber }))[0]));
  expect(whose.map((one) => [one?.['listingAgent' as 'name'], one?.listingAgentRef])).toEqual([
    ['Ida Berg', 'contact:ida'],
    ['Dana Kessler', undefined],
  ]);
});

test('what is corrected at the listing service is corrected on the home, and what the user changed stays until then', async () => {
  const landing = await openLanding(app, 'mls');
  const written = { ListingId: 'C1', UnparsedAddress: '90 Fir Street', City: 'Cedar Bend', StandardStatus: 'Active', BedroomsTotal: 3 };
  const land = async (BathroomsTotalDecimal: number, LivingArea: number): Promise<unknown> => {
    await landing.land(_mlsCard('reso', { ...written, BathroomsTotalDecimal, LivingArea }, ''));
    const [home] = await app.store.find('property', { address: '90 Fir Street' });
    return [home?.beds, home?.baths, home?.sqft].map(Number);
  };
  expect(await land(2, 1700)).toEqual([3, 2, 1700]);
  const [home] = await app.store.find('property', { address: '90 Fir Street' });
  await app.store.patch('property', home!.id, { beds: 4, sqft: 1750 });
  expect(await land(2.5, 1700)).toEqual([4, 2.5, 1750]);
  expect(await land(2.5, 1800)).toEqual([4, 2.5, 1800]);

  // One that was deleted is made again, for its listing.
  await app.store.remove('property', home!.id);
  await land(2.5, 1800);
  const [again] = await app.store.find('property', { address: '90 Fir Street' });
  expect(await app.store.find('on_market', { mlsNumber: 'C1' })).toMatchObject([
    { id: app.store.getLinked(again!.id)[0], propertyRef: `property:${again!.id}` },
  ]);
});

test('a home that was taken off and listed anew between two pulls goes on as the same listing', async () => {
  const saved = await app.api(saveFeed, feedAt('reso', { baseUrl: `${service.url}/again`, pullSold: false }));
  if (!saved.ok) throw new Error(saved.error);
  const photos = ['front.jpg', 'back.jpg'];
  service.homes = [home('K1', '1 Kite Way', { photos })];
  await app.use(feedPulls)._mlsPullRun(saved.id);
  service.homes = [
    home('K1', '1 Kite Way', { status: 'Withdrawn', changed: '2026-03-03T10:00:00Z' }),
    home('K2', '1 Kite Way', { changed: '2026-03-03T11:00:00Z', photos: [...photos, 'deck.jpg'] }),
  ];
  // The photos that it had come under its new number, and stand there once.
  expect(await app.use(feedPulls)._mlsPullRun(saved.id)).toMatchObject({ created: 0, photosAdded: 1 });
  expect(await app.store.find('on_market', { mlsNumber: 'K2' })).toMatchObject([{ mlsAlso: ['K1'], listingStatus: 'Active' }]);
});

test('a home that its agent lists anew stays on the market when its former number is taken off', async () => {
  const landing = await openLanding(app, 'mls');
  const land = (ListingId: string, StandardStatus: string, ListPrice = 500_000): Promise<unknown> =>
    landing.land(
      _mlsCard(
        'reso',
        { ListingId, StandardStatus, ListPrice, UnparsedAddress: '80 Fir Street', City: 'Cedar Bend', PostalCode: '97103' },
        '',
      ),
    );
  const now = async (): Promise<unknown> =>
    (await app.store.find('on_market', { property: '80 Fir Street' })).map(
      ({ listingStatus, listPrice }) => `${listingStatus} ${listPrice}`,
    );
  await land('H1', 'Active');
  await land('H2', 'Active');
  await land('H1', 'Withdrawn');
  expect(await now()).toEqual(['Active 500000']);
  await land('H2', 'Active', 480_000);
  expect(await now()).toEqual(['Active 480000']);
  await land('H2', 'Expired', 480_000);
  expect(await now()).toEqual(['Expired 480000']);
});
