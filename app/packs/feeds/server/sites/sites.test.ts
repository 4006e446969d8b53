import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startAgentSite, type AgentSite } from '../../../../../services/stand-ins/agent-site.ts';
import { photo } from '../../../../../services/stand-ins/listing-feeds.ts';
import { findDoubles, mergeDoubles, pullSite, runSource, sitePullStatus, updateSource, type SitePullStatus } from '../../shared/sites.ts';
import { _sitePullPhotos } from '../photos.ts';
import { _siteListingLinks } from './links.ts';
import { sitePulls } from './pull-site.ts';
import { readListing } from './read-listing.ts';

let app: TestApp;
let site: AgentSite;
beforeAll(async () => {
  site = await startAgentSite([
    { slug: '18-juniper-lane-v29-5513', street: '18 Juniper Lane', town: 'Cedar Bend', price: 438_000, photos: ['a.jpg', 'b.jpg'] },
    {
      slug: 'mill-court',
      street: '7 Mill Court',
      town: 'Cedar Bend',
      price: 512_000,
      mls: 'OR-77120',
      photos: ['c.jpg', 'd.jpg'],
      plain: true,
    },
    // The site still offers it.
    { slug: 'tidewater', street: '21 Tidewater Drive', town: 'Cedar Bend', price: 398_000 },
    { slug: 'gone', street: '1 Old Road', town: 'Cedar Bend', price: 300_000, status: 'Sold' },
  ]);
  app = await startTestApp(features, { mayReach: () => true });
  await app.saveConfig({ userName: 'Ida Berg', userEmail: 'ida@homes.example' });
  await app.api(installPack, { id: 'real_estate', sample: false });
  const closeDate = new Date(app.now() - 12 * 86_400_000).toISOString().slice(0, 10);
  await app.store.put('property', { id: 'tide', address: '21 Tidewater Drive', city: 'Cedar Bend' });
  await app.store.put('on_market', { id: 'sold-lately', propertyRef: 'property:tide', listingStatus: 'Sold', closeDate });
});
afterAll(async () => {
  await app.close();
  await site.close();
});

async function ended(): Promise<SitePullStatus> {
  let status = await app.api(sitePullStatus, {});
  while (status.ok && status.running) {
    await new Promise((soon) => setTimeout(soon, 30));
    status = await app.api(sitePullStatus, {});
  }
  if (!status.ok) throw new Error(status.error);
  return status;
}

test('only links to single listings count, whoever built the site', () => {
  const page = 'https://www.coastline.example/properties';
  const slugs = (html: string): string[] =>
    _siteListingLinks(html, page).map(({ url, mlsKey, mls }) => `${new URL(url).pathname} ${mlsKey} ${mls}`);
  const others = [
    '/properties/',
    '/properties/search',
    '/properties/a?x=1',
    '/properties/b#c',
    '/homes/{slug}',
    'https://other.example/homes/x',
    '/blog/y',
  ];
  const own = ['/properties/9-elm-v3-12', '/homes/oak-court/', '/homes/oak-court'];
  const links = [...others, ...own].map((href) => `<a href="${href}">x</a>`).join('');
  expect(slugs(links)).toEqual(['/properties/9-elm-v3-12 lp V3-12', '/homes/oak-court/ path ']);
  const idx = '<a href="/idx/listing/OR2/A-17/9-Elm?a=1&amp;b=2"><a href="/idx/listing/OR2/A-17/photos">';
  expect(slugs(links + idx)).toEqual(['/idx/listing/OR2/A-17/9-Elm OR2 A-17']);
});

const home = { address: '12 Main St', city: 'Astoria', price: 515_000, beds: '3', baths: '2', sqft: 1640, status: 'Active' };
const dl = (...facts: string[]): string => facts.map((one, at) => (at % 2 ? `<dd>${one}</dd>` : `<dt>${one}</dt>`)).join('');
const others = '<h3>Similar Homes</h3><b>SOLD</b><p>$700,000</p><p>5 Beds</p>';
test.each([
  [
    'labels above their numbers',
    `<h1>12 Main St, Astoria, OR 97103</h1><p>$515,000</p>${dl('Bedrooms', '3', 'Bathrooms', '2', 'Sq Ft', '1,640', 'Year Built', '1924')}`,
    home,
  ],
  [
    'numbers above their labels',
    `<h1>12 Main St<br>Astoria, OR 97103</h1><p>$515,000</p>${dl('3', 'Beds', '2', 'Baths', '1,640', 'Square Feet', '1924', 'Year Built')}`,
    home,
  ],
  [
    'all on one line',
    '<h1>Craftsman</h1><p>12 Main St, Astoria, OR 97103</p><p>Taxes: $12,100</p><p>Offered at $515K</p><p>Bedrooms: 3 Bathrooms: 2 Sq Ft: 1,640</p>',
    home,
  ],
  ['sentences', '<h1>12 Main St, Astoria, OR 97103</h1><p>A 3-bedroom, 2-bath home of 1,640 square feet, offered at $515,000.</p>', home],
  [
    'an office’s address, a menu, a history and other homes around it',
    `<div>100 Quay St, Seaside, OR 97138</div><a>BUY</a><a>SOLD</a><a>CONTACT</a><h1>12 Main St</h1><h2>Astoria, OR 97103</h2><p>Est. payment</p><p>$13,412/mo</p><p>$515,000</p><p>3 bd</p><p>2 ba</p><p>Lot: 5,227 sqft</p><p>1,640 sqft</p><h3>History</h3><p>2019</p><p>Listed</p><p>Sold for $310,000</p>${others}`,
    home,
  ],
  [
    'a state by its name, half baths and a part of an acre',
    '<h1>12 Main St</h1><h3>Astoria, Oregon 97103</h3><p>Sale pending</p><p>$515,000</p><p>3 beds, 2½ baths, .25 acres</p>',
    { address: '12 Main St', city: 'Astoria', state: 'OR', zip: '97103', baths: '2.5', lotSize: '0.25 acres', status: 'Pending' },
  ],
  [
    'a unit behind a comma',
    '<h1>12 Main St, Unit 4B, Astoria, OR 97103</h1><p>1/4 acre</p>',
    { address: '12 Main St Unit 4B', city: 'Astoria', lotSize: '0.25 acres' },
  ],
  [
    'an address in a table, and a description in HTML',
    '<meta name="description" content="Bright &amp;amp; new&lt;br&gt;By the sea"><h1>Bungalow</h1><li><b>Address:</b> 12 Main St</li><li><b>City:</b> Astoria</li><li><b>State:</b> OR</li><li><b>Zip:</b> 97103</li><footer>100 Quay St, Seaside, OR 97138</footer>',
    { address: '12 Main St', city: 'Astoria', state: 'OR', zip: '97103', description: 'Bright & new\nBy the sea' },
  ],
  [
    'a price that came down, with half baths counted apart',
    '<h1>12 Main St</h1><h2>Astoria, OR 97103</h2><s>$549,000</s><b>$515,000</b><p>2 Full Baths</p><p>1 Half Bath</p><p>Lot size: 5,227 sq ft</p>',
    { price: 515_000, baths: '2.5', lotSize: '5,227 sq ft', sqft: 0 },
  ],
  [
    'a lot without a house',
    '<h1>Lot 5 Ridge Rd</h1><p>Astoria, OR 97103</p><p>$129,000</p>',
    { address: 'Lot 5 Ridge Rd', city: 'Astoria' },
  ],
  [
    'an apostrophe written for a browser, and half baths behind the point',
    '<script type="application/ld+json">{"@type":"House","address":{"streetAddress":"9 O&#039;Brien Way","addressLocality":"Coeur d&#8217;Alene","addressRegion":"ID"}}</script><p>4 beds, 2.1 baths</p>',
    { address: "9 O'Brien Way", city: 'Coeur d’Alene', baths: '2.5' },
  ],
  [
    'a town without a comma before it, and pictures that come late',
    '<meta property="og:image" content="https://cdn.example/a/1.jpg"><h1>12 Main St Astoria, OR 97103 | Coast</h1><img src="data:image/gif;base64,R0" data-lazy-src="https://cdn.example/a/2.jpg">',
    { address: '12 Main St', city: 'Astoria', zip: '97103', photos: ['https://cdn.example/a/1.jpg', 'https://cdn.example/a/2.jpg'] },
  ],
  ['a home that was sold', `<h1>12 Main St, Astoria, OR 97103</h1><b>Sold</b><p>$515,000</p>`, { address: '12 Main St', status: 'Sold' }],
])('a page is read as people read it: %s', (_, body, wanted) =>
  expect(
    readListing(`<html><head><title>Coast Realty</title></head><body>${body}</body></html>`, 'https://coast.example/homes/1'),
  ).toMatchObject(wanted),
);

test.each(['Baths 2 full, 1 half', '2 Full / 1 Half Baths', '2F 1H', '3 baths (2 full, 1 half)', 'Baths: 2/1', '2.1 baths'])(
  'two whole baths and a half one are 2.5: %s',
  (line) => expect(readListing(`<h1>12 Main St, Astoria, OR 97103</h1><p>${line}</p>`, 'https://coast.example/homes/1').baths).toBe('2.5'),
);

test('a site is read into listings with their photos, again without doubles, and the user’s own price stays', async () => {
  expect(await app.api(pullSite, { url: 'no site' })).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^Give the address of a site/),
  });
  expect(await app.api(pullSite, { url: site.url, agent: 'page', auto: true })).toEqual({ ok: true });
  expect(await app.api(pullSite, { url: site.url })).toMatchObject({ ok: false, error: expect.stringContaining('is being read') });
  const first = await ended();
  expect(first).toMatchObject({ failed: '', last: { listings: 2, created: 2, photosAdded: 4 }, sources: [{ agent: 'page', auto: true }] });
  const [juniper, mill] = ['18 Juniper Lane', '7 Mill Court'].map((property) =>
    app.store.getAll('on_market').find((one) => one.property === property),
  );
  expect(juniper).toMatchObject({ listPrice: 438_000, mlsNumber: 'V29-5513', listingStatus: 'Active', listingAgent: 'Dana Kessler' });
  expect(mill).toMatchObject({ listPrice: 512_000, mlsNumber: 'OR-77120' });
  expect(await app.store.find('property', { address: '7 Mill Court' })).toMatchObject([
    { city: 'Cedar Bend', zip: '97103', beds: 3, sqft: 1720 },
  ]);

  await app.store.patch('on_market', juniper!.id, { listPrice: 430_000 });
  site.homes[1]!.price = 499_000;
  const [source] = first.sources;
  expect(await app.api(runSource, { id: source!.id })).toEqual({ ok: true });
  expect(await ended()).toMatchObject({ last: { listings: 2, created: 0, updated: 1, photosAdded: 0 } });
  expect([juniper, mill].map((one) => app.store.get('on_market', one!.id)?.listPrice)).toEqual([430_000, 499_000]);

  // What left the site leaves the market.
  site.homes.splice(0, 1);
  await app.api(runSource, { id: source!.id });
  expect(await ended()).toMatchObject({ last: { listings: 1, updated: 1 } });
  expect(app.store.get('on_market', juniper!.id)?.listingStatus).toBe('Off market');
  const [sold] = site.homes.splice(0, 1);
  site.homes.push({ ...sold!, slug: 'new', street: '3 Alder Way', mls: 'OR-1' });
  site.sendsOn = true;
  await app.api(runSource, { id: source!.id });
  expect(await ended()).toMatchObject({ last: { listings: 1, created: 1, updated: 1 } });
  expect(app.store.get('on_market', mill!.id)?.listingStatus).toBe('Off market');

  // One whose homes are all sold is read all the same.
  for (const one of site.homes) one.status = 'Sold';
  for (const { id } of app.store.getAll('on_market')) await app.store.remove('on_market', id);
  await app.api(runSource, { id: source!.id });
  expect(await ended()).toMatchObject({ failed: '', last: { listings: 0 } });

  // Read today, so nothing is due; and a site typed in another way is the same one.
  const asked = site.received.length;
  await app.use(sitePulls)._siteAutoSweep();
  expect(site.received).toHaveLength(asked);
  const listingSources = Array.from({ length: 39 }, (_, at) => ({ id: `s${at}`, url: `https://${at}.example/`, addedAt: '', agent: 'me' }));
  await app.saveConfig((now) => ({ listingSources: [...now.listingSources!, ...listingSources] }));
  expect(await app.api(pullSite, { url: 'https://one.more.example' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('40 sites'),
  });
  expect(await app.api(pullSite, { url: 'HTTPS://3.example' })).toEqual({ ok: true });
  await ended();
  expect(await app.api(updateSource, { id: 's3', remove: true })).toEqual({ ok: true });
});

test('photos of one name in folders of their own all arrive, and a key that changes brings none again', async () => {
  const service = createServer(({ url }, reply) => {
    if (url?.startsWith('/refused')) reply.setHeader('content-type', 'text/html');
    reply.end(photo);
  }).listen(0);
  await once(service, 'listening');
  const base = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  await app.store.put('on_market', { id: 'in-folders' });
  const pull = (...photos: string[]): Promise<number> =>
    _sitePullPhotos(
      app,
      { id: 'in-folders' },
      photos.map((path) => base + path),
      () => {},
    );
  expect(await pull('/1/large.jpg?key=a')).toBe(1);
  expect(await pull('/1/large.jpg?key=b', '/2/large.jpg?key=b', '/3/large.jpg?key=b')).toBe(2);
  expect(await pull('/3/large.jpg?key=c', '/2/large.jpg?key=c', '/1/large.jpg?key=c')).toBe(0);
  expect(await pull('/photo?id=1', '/photo?id=2')).toBe(2);
  // A page in the place of a photo is none.
  expect(await pull('/refused/9.jpg')).toBe(0);
  service.close();
  await app.store.remove('on_market', 'in-folders');
});

test('what looks like one home twice is told, and a merge keeps homes of two towns apart', async () => {
  for (const type of ['on_market', 'property'] as const) for (const { id } of app.store.getAll(type)) await app.store.remove(type, id);
  const homes = { one: ['12 Main Street', 'Astoria'], two: ['12 Main St.', 'Astoria'], three: ['12 Main Street', 'Seaside'] };
  for (const [id, [address, city]] of Object.entries(homes))
    await app.store.put('property', { id: `Property-${id}`, address: address!, city: city! });
  const offer = (id: string, home: string, more = {}): Promise<unknown> =>
    app.store.put('on_market', {
      id: `Listing-${id}`,
      name: id,
      propertyRef: `property:Property-${home}`,
      listingStatus: 'Active',
      ...more,
    });
  const said = (text: string, at: string): object => ({ from: 'seller', text, at });
  const faq = [{ key: 'pets', q: 'Pets?', a: '', asked: 2 }];
  await offer('first', 'one', { mlsNumber: 'A1', listPrice: 400_000, faq, sellerThread: [said('Hello', '2030-01-02')] });
  const asked = [
    { key: 'pets', q: 'Pets?', a: '' },
    { key: 'roof', q: 'The roof?', a: '2019' },
  ];
  await offer('again', 'two', { mlsNumber: 'B2', listPrice: 410_000, faq: asked, sellerThread: [said('Sunday?', '2030-01-03')] });
  await offer('sold', 'one', { listingStatus: 'Sold' });
  await offer('other', 'two', { listingStatus: 'Sold' });

  expect(await app.api(findDoubles, {})).toMatchObject({
    count: 2,
    listings: [{ property: '12 Main Street', rows: [{ name: 'first', price: '$400,000', mls: 'A1' }, { name: 'again' }] }],
    properties: [{ key: '12 main', rows: [{ city: 'Astoria' }, { city: 'Astoria' }] }],
  });
  expect(await app.api(mergeDoubles, { apply: true })).toEqual({ ok: true, count: 2, listings: 1, properties: 1 });
  expect(app.store.getAll('property').map(({ id }) => id)).toEqual(['Property-one', 'Property-three']);
  expect(app.store.get('on_market', 'Listing-other')?.propertyRef).toBe('property:Property-one');
  expect(app.store.get('on_market', 'Listing-first')).toMatchObject({ mlsNumber: 'A1', mlsAlso: ['B2'] });
  // What was asked and written on either stays.
  expect(app.store.get('on_market', 'Listing-first')).toMatchObject({
    faq: [
      { q: 'Pets?', asked: 2 },
      { q: 'The roof?', a: '2019' },
    ],
    sellerThread: [{ text: 'Hello' }, { text: 'Sunday?' }],
  });
  expect(await app.api(findDoubles, {})).toMatchObject({ count: 0 });

  // Lists keep the number of a flat in a column of its own.
  for (const [id, unit] of Object.entries({ a: '2A', b: '#2B', c: 'Apt 2b' }))
    await app.store.put('property', { id: `Flat-${id}`, address: '40 Bay Street', city: 'Astoria', 'Apt. Number': unit } as never);
  expect(await app.api(findDoubles, {})).toMatchObject({ count: 1, properties: [{ rows: [{ id: 'Flat-b' }, { id: 'Flat-c' }] }] });
});
