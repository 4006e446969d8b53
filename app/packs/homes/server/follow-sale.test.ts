import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { features } from '#features.server.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { _bzFitRows } from './zones/fits.ts';
import { listingBuyers } from '../shared/matches-routes.ts';
import { changeMilestone, milestonesOf, startContract } from '../shared/transaction.ts';

test('a listing and the searches of a household follow the contract on the home that they buy', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await app.api(installPack, { id: 'real_estate', sample: true });
  const listing = async () => (await store.find('on_market', { property: '18 Juniper Lane' }))[0]!;
  const [search] = await store.find('buyer_need', { name: 'Ana Whitfield — search' });
  const [marcus] = await store.find('contact', { firstName: 'Marcus' });
  await store.put('buyer_need', { id: 'his', buyerRef: `contact:${marcus!.id}`, searchStatus: 'Active' });
  const states = async () => [
    (await listing()).listingStatus,
    ...[search!.id, 'his'].map((one) => store.get('buyer_need', one)?.searchStatus),
  ];

  // Nobody on a page is offered the home of somebody else on it.
  const couple = [store.get('contact', search!.buyerRef!.replace('contact:', ''))!, marcus!];
  const fits = async () => (await _bzFitRows(app, couple)).map((row) => row.id);
  const [best = ''] = await fits();
  await store.patch('on_market', best, { sellerRef: `contact:${marcus!.id}` });
  expect([best !== '', (await fits()).includes(best)]).toEqual([true, false]);
  await store.patch('on_market', best, { sellerRef: '' });

  const { id, propertyRef = '' } = await listing();
  await store.put('offer', { id: 'hers', listingRef: `on_market:${id}`, buyerRef: search!.buyerRef!, offerStatus: 'Accepted' });
  const openHouse = tableName('open_house');
  for (const [house, openHouseDate] of Object.entries({ held: '2020-02-02', coming: '2039-01-01' }))
    await store.put(openHouse, { id: house, listingRef: `on_market:${id}`, openHouseDate, startTime: '2:00 PM', status: 'Scheduled' } as {
      id: string;
    });

  const contactId = search!.buyerRef!.replace('contact:', '');
  await store.put('scheduled_email', { id: 'homes', contactId, kind: 'matches', status: 'pending' });
  // The form names the records in a second write.
  await store.put('transaction', { id: 'sale', transactionStatus: 'Under contract', salePrice: 432_000, closingDate: '2999-02-01' });
  await store.patch('transaction', 'sale', { listingRef: `on_market:${id}`, buyerRef: search!.buyerRef! });
  await expect.poll(states).toEqual(['Pending', 'Under contract', 'Under contract']);
  await expect.poll(() => store.get('scheduled_email', 'homes')).toMatchObject({ status: 'paused', pauseReason: 'They are buying a home' });
  expect(store.get('transaction', 'sale')).toMatchObject({ property: '18 Juniper Lane', propertyRef: (await listing()).propertyRef });
  await store.patch('transaction', 'sale', { transactionStatus: 'Fell through' });
  await expect.poll(states).toEqual(['Active', 'Active', 'Active']);
  await expect.poll(() => store.get('offer', 'hers')?.offerStatus).toBe('Fell through');
  await store.patch('transaction', 'sale', { transactionStatus: 'Closed' });
  await expect.poll(states).toEqual(['Sold', 'Closed — bought', 'Closed — bought']);
  const houses = () => ['held', 'coming'].map((house) => firstText(store.get(openHouse, house)!, 'status'));
  await expect.poll(houses).toEqual(['Scheduled', 'Cancelled']);
  expect(milestonesOf({ ...store.get('transaction', 'sale'), closingDate: '2020-02-01' }).at(-1)).toMatchObject({
    status: 'done',
    overdue: false,
  });
  expect(await listing()).toMatchObject({ soldPrice: 432_000, closeDate: '2999-02-01' });
  // The home is theirs now, and their page has come to its end.
  const { buyerRef } = search!;
  const home = () => store.get('property', propertyRef.replace('property:', ''));
  await expect.poll(home).toMatchObject({ ownerRef: buyerRef, purchasePrice: 432_000 });
  await expect.poll(() => store.getAll('buyer_zone')[0]?.stage).toBe('closing');
  expect(await _bzFitRows(app, [marcus!])).toEqual([]);
  for (const [transactionStatus, searchStatus, stage] of [
    ['Under contract', 'Under contract', 'contract'],
    ['Closed', 'Closed — bought', 'closing'],
  ] as const) {
    await store.patch('transaction', 'sale', { transactionStatus });
    await expect.poll(() => store.getAll('buyer_zone')[0]?.stage).toBe(stage);
    expect(store.get('buyer_need', 'his')).toMatchObject({ searchStatus });
  }

  // One that was closed long ago says nothing of a home that is for sale again.
  await store.patch('on_market', id, { listingStatus: 'Active' });
  await store.put('transaction', { id: 'old', transactionStatus: 'Closed', closingDate: '2019-02-01', listingRef: `on_market:${id}` });
  await store.patch('transaction', 'old', { salePrice: 1 });
  expect((await listing()).listingStatus).toBe('Active');
  await app.close();
});

test('whoever ticks the closing off has sold the home, and takes that back in the same place', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate' });
  await app.store.put('on_market', { id: 'elm', listingStatus: 'Active' });
  await app.store.put('transaction', { id: 'sale', transactionStatus: 'Under contract', listingRef: 'on_market:elm', salePrice: 385_000 });
  for (const [status, listed] of [
    ['done', 'Sold'],
    ['', 'Pending'],
  ] as const) {
    await app.api(changeMilestone, { id: 'sale', key: 'closing', status });
    await expect.poll(() => app.store.get('on_market', 'elm')?.listingStatus).toBe(listed);
  }
  await app.close();
});

test('an open house that is typed in stands at its home’s whole address, unless somebody wrote another place', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: true });
  const openHouse = tableName('open_house');
  const [house] = await app.store.find(openHouse, {});
  const place = (): string => firstText(app.store.get(openHouse, house!.id)!, 'location');
  await expect.poll(place).toBe('402 River Road, Cedar Bend');
  await app.store.patch(openHouse, house!.id, { location: 'The clubhouse' } as object);
  expect(place()).toBe('The clubhouse');
  await app.close();
});

test('a closing that is corrected, or that did not take place after all, is told anew of the listing and its home', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await app.api(installPack, { id: 'real_estate' });
  const [gus, kim] = ['contact:gus', 'contact:kim'];
  for (const id of ['gus', 'kim']) await store.put('contact', { id, firstName: id });
  await store.put('property', { id: 'home', address: '14 Alder Court', owner: 'gus', ownerRef: gus! });
  await store.link('home', 'gus');
  await store.put('on_market', { id: 'l', listingStatus: 'Active', listDate: '2026-12-01', propertyRef: 'property:home' });
  const refs = { listingRef: 'on_market:l', propertyRef: 'property:home', buyer: 'kim', buyerRef: kim!, seller: 'gus', sellerRef: gus! };
  await store.put('transaction', {
    id: 'sale',
    transactionStatus: 'Under contract',
    salePrice: 510_000,
    closingDate: '2027-01-29',
    ...refs,
  });
  const told = (): unknown[] => {
    const [listing, home] = [store.get('on_market', 'l'), store.get('property', 'home')];
    return [listing?.listingStatus, listing?.soldPrice, listing?.closeDate, home?.ownerRef, home?.lastSalePrice, home?.purchaseDate].map(
      String,
    );
  };
  await store.patch('transaction', 'sale', { transactionStatus: 'Closed' });
  await expect.poll(told).toEqual(['Sold', '510000', '2027-01-29', kim, '510000', '2027-01-29']);
  const people = () => ['gus', 'kim'].filter((id) => store.getLinked('home').includes(id));
  await expect.poll(people).toEqual(['kim']);
  await store.patch('transaction', 'sale', { salePrice: 508_000, closingDate: '2027-01-28' });
  await expect.poll(told).toEqual(['Sold', '508000', '2027-01-28', kim, '508000', '2027-01-28']);
  await store.patch('transaction', 'sale', { transactionStatus: 'Under contract', closingDate: '2027-02-05' });
  await expect.poll(told).toEqual(['Pending', '', '', gus, '', '']);
  expect(store.get('property', 'home')?.status).toBe('On market');
  await expect.poll(people).toEqual(['gus']);
  await store.patch('transaction', 'sale', { transactionStatus: 'Closed' });
  await expect.poll(told).toEqual(['Sold', '508000', '2027-02-05', kim, '508000', '2027-02-05']);

  // A year later its buyer sells, and the sale before stands again where that comes to nothing.
  await store.put('on_market', { id: 'again', listingStatus: 'Active', listDate: '2028-01-05', propertyRef: 'property:home' });
  const next = { ...refs, listingRef: 'on_market:again', buyer: 'gus', buyerRef: gus!, seller: 'kim', sellerRef: kim! };
  await store.put('transaction', { id: 'next', transactionStatus: 'Closed', salePrice: 555_000, closingDate: '2028-03-01', ...next });
  const home = () => store.get('property', 'home');
  await expect.poll(home).toMatchObject({ ownerRef: gus, lastSalePrice: 555_000, purchaseDate: '2028-03-01' });
  await store.patch('transaction', 'next', { transactionStatus: 'Fell through' });
  await expect.poll(home).toMatchObject({ ownerRef: kim, lastSalePrice: 508_000, purchasePrice: 508_000, purchaseDate: '2027-02-05' });
  expect(told().slice(0, 2)).toEqual(['Sold', '508000']);
  await app.close();
});

test('a contract that falls through or is deleted frees its home and its buyer, unless another one holds them', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await app.api(installPack, { id: 'real_estate' });
  await store.put('contact', { id: 'kim', firstName: 'Kim' });
  await store.put('on_market', { id: 'l', listingStatus: 'Active' });
  await store.put('buyer_need', { id: 'search', buyerRef: 'contact:kim', searchStatus: 'Active' });
  const states = () => [store.get('on_market', 'l')?.listingStatus, store.get('buyer_need', 'search')?.searchStatus];
  for (const id of ['first', 'slip', 'right'])
    await store.put('transaction', { id, transactionStatus: 'Under contract', listingRef: 'on_market:l', buyerRef: 'contact:kim' });
  await expect.poll(states).toEqual(['Pending', 'Under contract']);
  await store.put('offer', { id: 'offer', listingRef: 'on_market:l', buyerRef: 'contact:kim', offerStatus: 'Accepted' });
  await store.patch('transaction', 'first', { transactionStatus: 'Fell through' });
  await expect.poll(() => store.get('offer', 'offer')?.offerStatus).toBe('Fell through');
  await store.remove('transaction', 'slip');
  expect(states()).toEqual(['Pending', 'Under contract']);
  await store.remove('transaction', 'right');
  await expect.poll(states).toEqual(['Active', 'Active']);
  await app.close();
});

test('an open house that went with its expired listing takes place once the listing is back; one called off by hand does not', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await app.api(installPack, { id: 'real_estate', sample: true });
  const [listing] = await store.find('on_market', { property: '18 Juniper Lane' });
  const openHouse = tableName('open_house');
  for (const [id, status] of Object.entries({ coming: 'Scheduled', off: 'Cancelled' }))
    await store.put(openHouse, { id, listingRef: `on_market:${listing!.id}`, openHouseDate: '2039-01-01', status } as { id: string });
  const told: unknown[] = [];
  app.broadcast = (event) => void (event.type === 'open_houses_followed' && told.push(event));
  const houses = () => ['coming', 'off'].map((id) => firstText(store.get(openHouse, id)!, 'status'));
  for (const [listingStatus, coming] of Object.entries({ Expired: 'Cancelled', Active: 'Scheduled', Withdrawn: 'Cancelled' })) {
    await store.patch('on_market', listing!.id, { listingStatus });
    await expect.poll(houses).toEqual([coming, 'Cancelled']);
  }
  await expect.poll(() => told).toMatchObject([true, false, true].map((isOff) => ({ ids: ['coming'], home: '18 Juniper Lane', isOff })));
  // What the user has put on since, and then off, is theirs to put on again.
  for (const status of ['Scheduled', 'Cancelled']) await store.patch(openHouse, 'coming', { status } as object);
  await store.put(openHouse, {
    id: 'next',
    listingRef: `on_market:${listing!.id}`,
    openHouseDate: '2039-01-01',
    status: 'Cancelled',
    _stoodAs: '',
  } as { id: string });
  const next = (): string => firstText(store.get(openHouse, 'next')!, 'status');
  await store.patch('on_market', listing!.id, { listingStatus: 'Active' });
  await expect.poll(next).toBe('');
  expect(houses()).toEqual(['Cancelled', 'Cancelled']);
  // A colleague's word counts as well.
  await store.patch(openHouse, 'coming', { status: 'Scheduled' } as object);
  await store.patch('on_market', listing!.id, { listingStatus: 'Withdrawn' });
  await expect.poll(() => [...houses(), next()]).toEqual(['Cancelled', 'Cancelled', 'Cancelled']);
  for (const status of ['Scheduled', 'Cancelled']) await store.patch(openHouse, 'coming', { status } as object, { actor: 'sync' });
  await store.patch('on_market', listing!.id, { listingStatus: 'Active' });
  await expect.poll(next).toBe('');
  expect(houses()).toEqual(['Cancelled', 'Cancelled']);
  await app.close();
});

test('an offer that is typed in for a couple is both of theirs, and its contract ends their search', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await app.api(installPack, { id: 'real_estate', sample: false });
  for (const firstName of ['Clara', 'Ben']) await store.put('contact', { id: firstName, firstName, lastName: 'Roth' });
  await store.put('buyer_need', { id: 'search', buyerRef: 'contact:Ben', searchStatus: 'Active' });
  const record = { name: 'The offer', buyer: 'Clara & Ben Roth', offerStatus: 'Accepted' };
  const typed = await app.api(saveRecord, { type: 'offer', record });
  if (!typed.ok) throw new Error(typed.error);
  expect(store.get('offer', typed.id)).toMatchObject({ buyer: 'Clara & Ben Roth', buyerRef: 'contact:Ben' });
  expect(store.getLinked(typed.id).toSorted()).toEqual(['Ben', 'Clara']);
  await app.api(startContract, { offerId: typed.id });
  await expect.poll(() => store.get('buyer_need', 'search')?.searchStatus).toBe('Under contract');
  // Whoever invites to another home sees how it stands with them.
  await store.put('on_market', { id: 'other', name: '4 Oak Ave', listPrice: 400_000, listingStatus: 'Active' });
  expect(await app.api(listingBuyers, { id: 'other' })).toMatchObject({ rows: [{ contactId: 'Ben', resting: 'Under contract' }] });
  await app.close();
});

test('an accepted offer goes on as one contract, with its people, its price and what was waived', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await app.api(installPack, { id: 'real_estate', sample: true });
  const [listing] = await store.find('on_market', { property: '18 Juniper Lane' });
  const { id, propertyRef = '', sellerRef } = listing!;
  const [ana] = await store.find('contact', { firstName: 'Ana' });
  const [listingRef, buyerRef] = [`on_market:${id}`, `contact:${ana!.id}`];
  const terms = { offerAmount: 431_000, closingDateRequested: '2999-02-01', inspectionContingency: 'yes', appraisalContingency: 'waived' };
  await store.put('offer', { id: 'hers', offerStatus: 'Accepted', listingRef, propertyRef, buyerRef, ...terms });
  const [first, again] = await Promise.all(['hers', 'hers'].map((offerId) => app.api(startContract, { offerId })));
  expect(again).toEqual(first);
  const [contract, ...others] = await store.find('transaction', { listingRef });
  expect(others).toEqual([]);
  expect(contract).toMatchObject({ buyerRef, sellerRef, salePrice: 431_000, closingDate: '2999-02-01', side: 'Both' });
  expect(contract!.milestoneStatus).toEqual({ appraisal: 'waived' });
  await expect.poll(() => store.get('on_market', id)?.listingStatus).toBe('Pending');

  // The agent of the other side is named, for they share the commission.
  await store.put('on_market', { id: 'own', listingStatus: 'Active' });
  await store.put('on_market', { id: 'others', listingStatus: 'Active', listingAgent: 'Ben Roth' });
  for (const one of ['own', 'others'])
    await store.put('offer', { id: one, offerStatus: 'Accepted', listingRef: `on_market:${one}`, buyer: 'Kim', buyerAgent: 'Rosa Lind' });
  const sides = [];
  for (const offerId of ['own', 'others']) {
    const made = await app.api(startContract, { offerId });
    const { side, coAgent } = (made.ok && store.get('transaction', made.id)) || {};
    sides.push([side, coAgent]);
  }
  // The offer of a buyer who is not on file falls with its contract, too.
  const [own] = await store.find('transaction', { listingRef: 'on_market:own' });
  await store.patch('transaction', own!.id, { transactionStatus: 'Fell through' });
  await expect.poll(() => store.get('offer', 'own')?.offerStatus).toBe('Fell through');
  expect(sides).toEqual([
    ['Seller', 'Rosa Lind'],
    ['Buyer', 'Ben Roth'],
  ]);
  await app.close();
});
