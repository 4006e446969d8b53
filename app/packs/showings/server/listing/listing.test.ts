import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { listings } from '#packs/homes/server/door.ts';
import { _siteAddrKey } from '#packs/homes/shared/address-key.ts';
import { customTypes } from '#book/records/server/door.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import { dayPlace, pickPlaces } from '#packs/homes/shared/places.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { dayHomes } from '../../shared/day-flow.ts';
import { listingShowings } from '../../shared/listing-showings.ts';
import { wasShown } from '../../shared/stops.ts';
import { _sdReadFieldSrv } from '../flow/homes.ts';
import { _lsHostAgentCard, _lsWhen } from './days.ts';

test('a home is found by what is typed of its address, and made once where none is on file', async () => {
  expect(['12 Main Street', '12 main St.', '12 Main St #4b', 'Main Street'].map(_siteAddrKey)).toEqual([
    '12 main',
    '12 main',
    '12 main 4b',
    'main street',
  ]);
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: true });
  const found = await app.api(dayPlace, { q: '18 juniper ln' });
  // A home that can be bought is offered once, as its listing; one that is not stands there as the property.
  expect(found.ok && found.matches).toMatchObject([
    { kind: 'listing', label: '18 Juniper Lane', live: true, sub: expect.stringContaining('Cedar Bend, OR · $438,000') },
  ]);
  expect(await app.api(dayPlace, { q: '77 alder' })).toMatchObject({ matches: [{ kind: 'property', label: '77 Alder Street' }] });
  expect(await app.api(dayPlace, { q: '88 orchard' })).toMatchObject({
    matches: [{ kind: 'listing', sub: expect.stringContaining('Pending') }],
  });
  const pasted = '18 Juniper Lane, Cedar Bend, OR 97103';
  expect(await app.api(dayPlace, { q: pasted })).toEqual(found);
  expect(await app.api(pickPlaces, { q: pasted })).toEqual({ ok: true, places: found.ok && found.matches });
  for (const q of ['18 Juniper Ln Cedar Bend', '18 juniper lane cedar bend or 97103', '18 juniper lane cedar bend oregon'])
    expect(await app.api(dayPlace, { q })).toEqual(found);
  expect(await app.api(dayPlace, { address: '18 Juniper Ln Cedar Bend', create: true })).toMatchObject({ created: false });
  expect(await app.api(dayPlace, { address: pasted, create: true })).toMatchObject({ created: false });
  await app.store.put('property', { id: 'main', address: '500 North Piñon Street', city: 'Astoria' });
  for (const q of ['500 N. Pinon', '500 n piñon st, Astoria', 'n pinon st'])
    expect(await app.api(dayPlace, { q })).toMatchObject({ matches: [{ id: 'main' }] });
  expect(await app.api(pickPlaces, { q: 'pinon st' })).toMatchObject({ places: [{ id: 'main' }] });
  expect(await app.api(dayPlace, { q: '18' })).toMatchObject({ ok: false });
  const known = await app.api(dayPlace, { address: '18 Juniper Ln', create: true });
  expect(known).toMatchObject({ created: false, place: { type: 'on_market', label: '18 Juniper Lane' } });
  expect(await app.api(dayPlace, { address: '18 Juniper Ln', town: 'Cedar Bend, OR', create: true })).toEqual(known);
  await app.api(saveType, { type: 'lot', label: 'Lots', fields: ['name', 'address'] });
  await app.use(customTypes).change((types) => types.set('lot', { ...types.get('lot')!, isPlace: true }));
  await app.store.put('lot' as 'property', { id: 'lot', name: 'Lot 9 Juniper Hill' });
  expect(await app.api(pickPlaces, { q: 'juniper' })).toMatchObject({ places: [{}, { type: 'lot', label: 'Lot 9 Juniper Hill' }] });
  expect(await app.api(dayPlace, { address: '18 Juniper Ln', town: 'Seaside', create: true })).toMatchObject({ created: true });
  // One street and number stands in many towns.
  const made = ['Spring, TX', 'Springfield, TX', 'Springfield, OR', 'Springfield', 'Springfield, Oregon 97477'].map(
    (town) => `3 Elm St, ${town}`,
  );
  const isNew: unknown[] = [];
  for (const address of made) isNew.push(Object(await app.api(dayPlace, { address, create: true })).created);
  expect(isNew).toEqual([true, true, true, false, false]);
  const both = await Promise.all([1, 2].map(() => app.api(dayPlace, { address: '5 New Road', create: true })));
  expect(both).toMatchObject([{ created: true }, { created: false }]);
  const ids = both.map((one) => one.ok && one.place?.id);
  expect(ids[0]).toBe(ids[1]);
  // Flats of one house are told apart by the column in which a list had their numbers.
  for (const [id, unit] of Object.entries({ a: '2A', b: '2B' }))
    await app.store.put('property', { id, address: '40 Bay Street', 'Unit #': unit } as never);
  expect(await app.api(dayPlace, { q: '40 bay' })).toMatchObject({
    matches: [{ label: '40 Bay Street 2A' }, { label: '40 Bay Street 2B' }],
  });
  expect(await app.api(dayPlace, { address: '40 Bay St Apt 2B', create: true })).toMatchObject({ created: false, place: { id: 'b' } });
  await app.store.put('on_market', { id: 'flat', name: '40 Bay Street', propertyRef: 'property:b' });
  expect(await app.api(dayHomes, { q: '40 bay' })).toMatchObject({ homes: [{ addr: '40 Bay Street 2B' }] });
  expect(app.use(listings)._bzAboutInfo('listing:flat')).toMatchObject({ label: '40 Bay Street 2B' });
  await app.close();
});

test('the showings of a home, an agent and an agency come with what was said', async () => {
  expect([_lsWhen('2025-10-04', ' 11:00 AM '), _lsWhen('soon', ''), _lsWhen('', '')]).toEqual(['Sat, Oct 4 · 11:00 AM', 'soon', '']);
  const app = await startTestApp(features);
  await app.store.put('contact', { id: 'vi', firstName: 'Vi', lastName: 'Lund', email: 'Vi@firm.example' });
  const stops = ['L', 'b', 'c', 'd', 'e'].map((id) => ({ id, listingId: id, address: `${id} Street` }));
  await app.store.put('showing_day', { id: 'own', date: '2030-01-02', agentContactId: 'me', agencyId: 'firm', stops });
  const hosted = { agentName: 'Vi', agentEmail: 'vi@firm.example' };
  await app.store.put('showing_day', { id: 'theirs', date: '2030-01-03', time: '11:00', hosted, hostedListingId: 'L' });
  await app.store.put('showing_day', { id: 'by-name', date: '2030-01-01', hosted: { agentName: ' vi lund' }, hostedListingId: 'M' });
  const namesake = { agentName: 'Vi Lund', agentEmail: 'vi@other.example' };
  await app.store.put('showing_day', { id: 'namesake', date: '2030-01-01', hosted: namesake, hostedListingId: 'M' });
  for (const buyerKey of ['host', 'a', 'b'])
    await app.store.put('showing', { id: buyerKey, showingDayId: 'theirs', buyerKey, buyer: buyerKey, feedback: 'x'.repeat(400) });
  // What was said of another home of the same day is not about this one.
  await app.store.put('showing', { id: 'other', showingDayId: 'own', listingId: 'b', buyer: 'Ana' });
  await app.store.put('showing', { id: 'mine', showingDayId: 'own', listingId: 'b', buyer: 'Ida', role: 'agent' });
  const of = async (asked: object): Promise<unknown> => {
    const answer = await app.api(listingShowings, asked);
    if (!answer.ok) return answer.error;
    return answer.showings.map(({ id, listing, answers, buyers }) => [id, listing, answers, buyers]);
  };
  expect(await of({ listingId: 'L' })).toEqual([
    ['theirs', '', 3, 2],
    ['own', '', 0, 0],
  ]);
  expect(await of({ agentContactId: 'vi' })).toEqual([
    ['theirs', '', 3, 2],
    ['by-name', '', 0, 0],
  ]);
  expect(await of({ companyId: 'firm' })).toEqual([['own', 'L Street, b Street, c Street +2', 2, 1]]);
  // An agency brought what its agents did, whether or not the booking names it.
  await app.store.put('company', { id: 'agency', companyName: 'Lund & Co.' });
  await app.store.patch('contact', 'vi', { companyId: 'agency' });
  await app.store.put('showing_day', { id: 'new', date: '2030-01-04', hosted: { agentName: 'Bo', brokerage: 'Lund and Company' } });
  await app.store.put('showing_day', { id: 'else', date: '2030-01-04', hosted: { agentName: 'Vi Lund', brokerage: 'Other Homes' } });
  const brought = await app.api(listingShowings, { companyId: 'agency' });
  expect(brought.ok && brought.showings.map(({ id }) => id)).toEqual(['new', 'theirs', 'by-name']);
  expect(await of({})).toEqual([]);
  await app.close();
});

test('a home was shown half an hour after its time, and without one once the day is over', () => {
  const noon = new Date('2030-01-05T12:00');
  const days: [date: string, time: string][] = [
    ['2030-01-04', ''],
    ['2030-01-05', '11:30 AM'],
    ['2030-01-05', '11:45 AM'],
    ['2030-01-05', 'noon'],
    ['2030-01-06', '9:00'],
  ];
  expect(days.map(([date, time]) => wasShown(date, time, noon))).toEqual([true, true, false, false, false]);
});

test('a booking names the agent whom its buyers see, and a home’s facts are found under the names that records give them', () => {
  expect(_lsHostAgentCard({})).toMatchObject({ name: 'Your agent', initials: 'YA', title: 'Agent' });
  expect(_lsHostAgentCard({ hosted: { agentEmail: 'vi@mill.example', brokerage: 'Mill' } })).toMatchObject({ initials: 'V', firm: 'Mill' });
  expect(_sdReadFieldSrv({ beds: '', Bedrooms: ' 3 ' }, 'beds')).toBe('3');
  expect(_sdReadFieldSrv({ 'List Price': 2, price: 1 }, 'price')).toBe('2');
  expect(_sdReadFieldSrv({ price: 1, list_price: 2 }, 'price')).toBe('1');
});
