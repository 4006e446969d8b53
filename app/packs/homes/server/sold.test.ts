import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { openAddressBook, sales } from './door.ts';

test('a better source’s word on a sale replaces a lesser one’s, and what is missing is always filled', async () => {
  const app = await startTestApp(features);
  const { _listingSold } = app.use(sales);
  const type = tableName('on_market');
  const sold = async (sale: object): Promise<unknown> => _listingSold(type, app.store.get('on_market', 'l')!, sale);
  await app.store.put('property', { id: 'p', address: '12 Main St', lastSalePrice: 390_000, saleSource: 'agent' });
  await app.store.put('on_market', { id: 'l', propertyRef: 'property:p', listingStatus: 'Active' });

  expect(await sold({ source: 'site' })).toEqual({ listing: true, property: true });
  expect(await sold({ source: 'mls', price: '$410,000', closeDate: '2026-05-04T00:00:00Z' })).toEqual({ listing: true, property: true });
  expect(app.store.get('on_market', 'l')).toMatchObject({ listingStatus: 'Sold', closeDate: '2026-05-04', saleSource: 'mls' });
  expect(app.store.get('property', 'p')).toMatchObject({
    status: 'Off market',
    lastSalePrice: 390_000,
    lastSaleDate: '2026-05-04',
    saleSource: 'agent',
  });
  expect(await sold({ source: 'county', price: 1, closeDate: '2026-01-01' })).toEqual({ listing: false, property: false });
  expect(await sold({ price: 415_000 })).toEqual({ listing: true, property: true });

  await app.store.put('on_market', { id: 'l', propertyRef: 'property:gone', listingStatus: 'Closed' });
  expect(await sold({})).toEqual({ listing: false, property: false });
  await app.close();
});

test('a sale that the user enters is noted on the home, no county writes over it, and the home can be listed again', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: false });
  await app.store.put('property', { id: 'p', address: '12 Main St' });
  await app.store.put('on_market', { id: 'l', propertyRef: 'property:p', listingStatus: 'Active' });
  await app.store.patch('on_market', 'l', { listingStatus: 'Sold', soldPrice: 402_000, closeDate: '2026-05-04' });
  await expect
    .poll(() => app.store.get('property', 'p'))
    .toMatchObject({ status: 'Off market', lastSalePrice: 402_000, saleSource: 'agent' });
  const [type, county] = [tableName('on_market'), { source: 'county', price: 390_000, closeDate: '2026-05-09' }];
  expect(await app.use(sales)._listingSold(type, app.store.get('on_market', 'l')!, county)).toEqual({ listing: false, property: false });

  // A form names the home in a second write.
  await app.store.put('on_market', { id: 'again', listingStatus: 'Active' });
  await app.store.patch('on_market', 'again', { propertyRef: 'property:p' });
  await expect.poll(() => app.store.get('property', 'p')).toMatchObject({ status: 'On market', lastSalePrice: 402_000 });
  await app.close();
});

test('a home leaves the place on the map that was its old address’s', async () => {
  const app = await startTestApp(features);
  await app.store.put('property', { id: 'p', address: '12 Main St', city: 'Astoria', lat: 46.1, lon: -123.8 });
  const placeAt = async (address: string): Promise<unknown> => (await app.store.patch('property', 'p', { address }))?.lat;
  expect([await placeAt('12 Main Street'), await placeAt('21 Main Street')]).toEqual([46.1, undefined]);
  // A colleague's install has looked already whether the place still holds.
  await app.store.patch('property', 'p', { lat: 46.2, lon: -123.9 });
  expect(await app.store.patch('property', 'p', { address: '23 Main Street' }, { actor: 'sync' })).toMatchObject({ lat: 46.2 });
  await app.close();
});

test('a home is found by its address in its own town only', async () => {
  const app = await startTestApp(features);
  await app.store.put('property', { id: 'a', address: '12 Main Street', city: 'St. Helens', zip: '97051' });
  await app.store.put('property', { id: 'b', address: '12 Main St', city: 'Astoria', zip: '97103' });
  const book = await openAddressBook(app);
  const found = [{ city: 'Saint Helens' }, { zip: '97103' }, { city: 'Seaside' }, {}].map((town) => book.find('12 MAIN ST.', town));
  expect(found).toEqual(['a', 'b', undefined, undefined]);
  expect(await book.home({ address: '12 Main St', city: 'Seaside', beds: '3' }, 'test')).toMatchObject({ created: true });
  expect(await book.home({ address: '12 Main', city: 'Seaside', beds: '4' }, 'test')).toMatchObject({ created: false, changed: false });
  expect(await book.home({ address: '500 N. Main St' }, 'test')).toMatchObject({ created: true });
  expect(await book.home({ address: '500 North Main Street' }, 'test')).toMatchObject({ created: false });
  await app.close();
});

test('a listing that is typed in brings its home on file, once, and both are called by a corrected address', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: false });
  const typed = async (fields: object): Promise<unknown> => {
    const answer = await app.api(saveRecord, { type: 'on_market', record: { ...fields } });
    return answer.ok && (answer.record as Fields)['propertyRef'];
  };
  const first = await typed({ name: 'Moreno', property: '214 Larch Street, Cedar Bend', listPrice: '465k' });
  expect(app.store.get('property', String(first).replace('property:', ''))).toMatchObject({
    address: '214 Larch Street',
    city: 'Cedar Bend',
  });
  expect(await typed({ name: '214 Larch St' })).toBe(first);
  const [home] = await app.store.find('property');
  await app.store.put('on_market', {
    id: 'L',
    name: '214 Larch Street — Listing',
    property: '214 Larch Street',
    propertyRef: String(first),
  });
  await app.store.link('L', home!.id);
  await app.store.patch('property', home!.id, { address: '241 Larch Street' });
  expect(app.store.get('property', home!.id)?.name).toBe('241 Larch Street');
  await expect
    .poll(() => app.store.get('on_market', 'L'))
    .toMatchObject({ name: '241 Larch Street — Listing', property: '241 Larch Street' });
  expect(await typed({ name: 'Pocket listing' })).toBeUndefined();
  expect(app.store.count('property')).toBe(1);
  await app.close();
});

test('what a sheet of listings says of the homes stands on the homes, which it brings on file', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: false });
  await app.store.put('property', { id: 'alder', address: '112 Alder Street', city: 'Cedar Bend', beds: '4' });
  const town = { city: 'Cedar Bend', state: 'OR', zip: '97103' };
  const rows = [
    { name: '112 Alder St', listPrice: '439000', ...town, beds: '3', sqft: '1,650' },
    {
      name: '116 Orchard Way',
      listPrice: '455000',
      listingStatus: 'PND',
      ...town,
      beds: '3',
      baths: '2.5',
      hoaFee: '$40',
      annualTax: '0',
      listDate: '12/1/2026',
      daysOnMarket: '12',
      listingAgent: 'Salas, Ana',
      description: 'Near the park',
      mlsNumber: '00123',
      propertyType: 'Condo',
      lotSize: '0.25',
    },
  ];
  for (const outcome of ['created', 'duplicate']) {
    const body = rows.map((row) => JSON.stringify(row)).join('\n');
    const sent = await app.request('/api/save-upload?type=on_market&source=mls.csv&total=2', { method: 'POST', body });
    expect(await sent.json()).toMatchObject({ summary: { [outcome]: 2 } });
    const found = (await app.store.find('property', {})).toSorted((a, b) => String(a.address).localeCompare(String(b.address)));
    expect(found).toMatchObject([
      { id: 'alder', beds: 4, sqft: 1650, zip: '97103' },
      { address: '116 Orchard Way', ...town, baths: 2.5, hoaFee: 40 },
    ]);
    const [orchard] = await app.store.find('on_market', { name: '116 Orchard Way' });
    expect(orchard).toMatchObject({ listPrice: 455_000, listingStatus: 'Pending', propertyRef: `property:${found[1]?.id}` });
    expect(orchard).not.toHaveProperty('beds');
  }
  await app.close();
});

test('listings of a sheet are joined to the homes at their addresses, and to none in another town', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: false });
  await app.store.put('property', { id: 'elm', name: '12 Elm Street', address: '12 Elm Street', city: 'Astoria' });
  await app.store.put('property', { id: 'oak', address: '4 Oak Ave', city: 'Astoria' });
  const rows = [{ name: '12 Elm St', listPrice: '410000' }, { name: '4 Oak Ave, Salem, OR 97301' }];
  const body = rows.map((row) => JSON.stringify(row)).join('\n');
  await app.request('/api/save-upload?type=on_market&source=mls.csv&total=2', { method: 'POST', body });
  const [first, second] = (await app.store.find('on_market', {})).toSorted((a, b) => String(a.name).localeCompare(String(b.name)));
  expect(first).toMatchObject({ property: '12 Elm Street', propertyRef: 'property:elm' });
  expect(app.store.getLinked('elm')).toEqual([first?.id]);
  expect(app.store.get('property', String(second?.propertyRef).replace('property:', ''))).toMatchObject({ city: 'Salem' });

  // Flats whose numbers stand in a column of their own are told apart too, also by a list that has them in the address.
  for (const [id, unit] of Object.entries({ a: '2A', b: 'Apt 2B' }))
    await app.store.put('property', { id, address: id === 'a' ? '40 Bay Street 2A' : '40 Bay Street', 'Unit #': unit } as never);
  const book = await openAddressBook(app);
  expect(['40 Bay St #2a', '40 BAY ST UNIT 2B', '40 Bay Street'].map((line) => book.find(line, {}))).toEqual(['a', 'b', undefined]);
  const flat = JSON.stringify({ name: '40 Bay St', 'Unit #': '2b' });
  await app.request('/api/save-upload?type=on_market&source=mls.csv&total=1', { method: 'POST', body: flat });
  expect(await app.store.find('on_market', { propertyRef: 'property:b' })).toHaveLength(1);

  // Closings too; of a home that is not on file yet the address stays with them.
  const closed = { transactionStatus: 'Closed', side: 'Buyer' };
  const closings = [
    { name: '12 Elm St', buyer: 'Ann Lee', closingDate: '2019-03-01', ...closed },
    { name: '12 Elm St', buyer: 'Tom Roe', closingDate: '2024-05-02', ...closed },
    { name: '7 Pine Ct, Salem, OR', buyer: 'Eva Lind', closingDate: '2024-05-02', ...closed },
  ];
  for (const _ of ['once', 'again']) {
    const sent = closings.map((row) => JSON.stringify(row)).join('\n');
    await app.request('/api/save-upload?type=transaction&source=closings.csv&total=3', { method: 'POST', body: sent });
    const held = await app.store.find('transaction', {});
    expect(held.map(({ buyer, closingDate, property }) => [buyer, closingDate, property]).toSorted()).toEqual([
      ['Ann Lee', '2019-03-01', '12 Elm Street'],
      ['Eva Lind', '2024-05-02', '7 Pine Ct, Salem, OR'],
      ['Tom Roe', '2024-05-02', '12 Elm Street'],
    ]);
  }
  await app.close();
});
