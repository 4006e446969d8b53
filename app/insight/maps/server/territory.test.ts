import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { features } from '#features.server.ts';
import { scriptAi } from '../../../../services/stand-ins/ai.ts';
import { moveIn, nextMoves } from '../shared/moves.ts';
import { enrichDomains, geoBulk, geoMap, icpFind, type MapData } from '../shared/territory.ts';

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const companies = [
    { id: 'a', companyName: 'Marsvik', companyCity: 'Astoria', companyState: 'OR', customerOverride: 'on' },
    { id: 'b', companyName: 'Harlow', companyAddress: '3 Pine St, Reno, NV 89501' },
    { id: 'c', companyName: 'Nowhere' },
    { id: 'd', companyName: 'Spree Papier', companyCity: 'Berlin', companyState: 'DE', companyCountry: 'Germany' },
  ];
  for (const company of companies) await app.store.put('company', company);
  await app.store.put('contact', { id: 'p', firstName: 'Dana', lastName: 'Castell', companyId: 'a', email: 'dana@marsvik.example' });
  await app.store.put(tableName('contact'), { id: 'q', name: 'Ruth', company: 'marsvik', personCity: 'Warrenton' });
  return app;
}
const mapOf = async (app: TestApp, ids?: string[]): Promise<MapData> => (await app.api(geoMap, ids ? { ids } : {})) as MapData;

test('records stand where they say, else where their company is; a focus counts nothing else', async () => {
  const app = await start();
  const { states, unplaced, offMap, gaps, noDomain, moves } = await mapOf(app);
  expect(states['OR']).toMatchObject({ counts: { customers: 1, contacts: 2 }, companies: 1, contacts: 2 });
  expect(states['OR']?.cities['astoria']).toMatchObject({ label: 'Astoria', n: 2, by: { contacts: [{ name: 'Dana Castell' }] } });
  expect(states['OR']?.cities['warrenton']?.counts).toEqual({ contacts: 1 });
  expect(states['NV']?.cities['reno']?.by['prospects']).toEqual([{ id: 'b', name: 'Harlow', co: '' }]);
  expect(offMap['prospects']).toMatchObject([{ name: 'Nowhere' }, { name: 'Spree Papier' }]);
  expect([unplaced['prospects'], gaps['NV']?.noContactIds, noDomain]).toEqual([2, ['b'], 4]);
  // Each move leads to as many accounts as it counts, and only those of a state show.
  expect(moves.unscored).toEqual({ OR: { n: 1, ids: ['a'] }, NV: { n: 1, ids: ['b'] } });
  expect(moveIn(moves.unscored, ['NV', 'TX'])).toEqual({ n: 1, ids: ['b'], states: ['NV'] });
  const focused = await mapOf(app, ['b']);
  expect([focused.scanned, Object.keys(focused.states), focused.unplaced]).toEqual([1, ['NV'], {}]);

  // A partner stands on the map as well, and its people stand where it does.
  await app.store.put('partner', { id: 'k', companyName: 'Kaya Freight', companyCity: 'Bend', companyState: 'OR' });
  await app.store.put('contact', { id: 'r', firstName: 'Idris', lastName: 'Kaya', partnerId: 'k', company: 'Kaya Freight' });
  const withPartner = await mapOf(app);
  expect(withPartner.states['OR']?.cities['bend']).toMatchObject({
    by: { partners: [{ id: 'k', name: 'Kaya Freight', co: '' }], contacts: [{ id: 'r' }] },
  });
  expect((await mapOf(app, ['k'])).states['OR']?.counts).toEqual({ partners: 1 });

  // Nobody's domain is that of a group, nor the user's own.
  await app.saveConfig({ userEmail: 'elin@quill.example' });
  const people = { b: 'ann@group.example', c: 'bo@group.example', d: 'elin@quill.example' };
  for (const [companyId, email] of Object.entries(people)) await app.store.put('contact', { id: `of-${companyId}`, companyId, email });
  expect(await app.api(enrichDomains, {})).toEqual({ ok: true, updated: 1 });
  expect(app.store.get('company', 'a')?.companyUrl).toBe('https://marsvik.example');
  const done = await app.api(geoBulk, {
    action: 'task',
    text: 'Call',
    items: [
      { type: 'company', id: 'b' },
      { type: 'company', id: 'gone' },
    ],
  });
  expect(done).toMatchObject({ done: 1, skipped: 1 });
  expect(app.store.getAll(tableName('activity'))).toMatchObject([{ subject: 'Call', companyId: 'b' }]);
});

test('beside a website of that country, a state’s letters are the country’s', async () => {
  const app = await start();
  const at = { companyCity: 'Berlin', companyState: 'DE' };
  await app.store.put('company', { id: 'e', companyName: 'Havel Druck', companyUrl: 'https://havel-druck.de/kontakt', ...at });
  expect((await mapOf(app)).states['DE']).toBeUndefined();
  await app.store.put('company', { id: 'f', companyName: 'Dover Print', companyUrl: 'dover.example', ...at, companyCity: 'Dover' });
  expect((await mapOf(app)).states['DE']?.companies).toBe(1);
});

test('who lives in another country does not stand in the state of their company', async () => {
  const app = await start();
  await app.store.put(tableName('contact'), { id: 's', name: 'Jonas', companyId: 'a', location: 'Berlin, Germany' });
  const { states, unplaced } = await mapOf(app);
  expect([states['OR']?.cities['berlin'], unplaced['contacts']]).toEqual([undefined, 1]);
});

test('a state or a country that is written behind the city counts', async () => {
  const app = await start();
  await app.store.put('company', { id: 'g', companyName: 'Colorado River Ice', companyCity: 'Austin, TX' });
  await app.store.put('contact', { id: 't', firstName: 'Jonas', companyId: 'a', personCity: 'Berlin, Germany' });
  const { states, unplaced } = await mapOf(app);
  expect(states['TX']?.cities['austin']).toMatchObject({ label: 'Austin', by: { prospects: [{ id: 'g' }] } });
  expect(unplaced['contacts']).toBe(1);
});

test('the map counts whom the list of companies counts, and follows a contract', async () => {
  const app = await start();
  const there = { companyCity: 'Reno', companyState: 'NV' };
  await app.store.put('company', { id: 'dentist', companyName: 'Smile', space: 'life', ...there });
  await app.store.put('company', { id: 'found', companyName: 'Found by an AI', _pendingConfirm: true, ...there } as object as {
    id: string;
  });
  expect((await mapOf(app)).states['NV']?.counts).toEqual({ prospects: 1 });
  expect((await mapOf(app, ['dentist'])).states['NV']?.companies).toBe(1);
  await app.store.put(tableName('contract'), { id: 'signed', companyId: 'b', status: 'Active' });
  expect((await mapOf(app)).states['NV']?.counts).toEqual({ customers: 1 });
});

test('a visit that was planned long ago is a trip by its own day', async () => {
  const app = await start();
  const dueDate = localDay(new Date(inDays(5, app.now())));
  await app.store.put('activity', {
    id: 'v',
    activityType: 'onsite',
    status: 'open',
    companyId: 'b',
    date: '2026-01-02T09:00:00Z',
    dueDate,
  });
  await app.store.put('company', { id: 'near', companyName: 'Truckee', companyCity: 'Reno', companyState: 'NV' });
  expect((await mapOf(app)).moves.trips).toEqual({ NV: { n: 2, ids: ['b', 'near'] } });
});

test('a meeting that stands on a calendar alone is booked, and makes a trip', async () => {
  const app = await start();
  const at = (days: number): string => new Date(app.now() + days * 86_400_000).toISOString();
  await app.store.patch('contact', 'p', { companyId: 'b', email: 'dana@harlow.example' });
  await app.store.put('opportunity', { id: 'deal', companyId: 'b', stage: 'Proposal', closeDate: at(9).slice(0, 10) });
  await app.store.put('company', { id: 'near', companyName: 'Truckee', companyCity: 'Reno', companyState: 'NV' });
  expect((await mapOf(app)).moves).toMatchObject({ closing: { NV: { ids: ['b'] } } });
  const attendees = [{ email: 'dana@harlow.example', name: 'Dana Castell' }];
  await app.store.put('meeting', { id: 'm', source: 'outlook', subject: 'Walk the hall', startsAt: at(8), endsAt: at(8.1), attendees });
  const { closing, trips } = (await mapOf(app)).moves;
  expect([closing, trips]).toEqual([undefined, { NV: { n: 2, ids: ['b', 'near'] } }]);
});

test('a home stands on the map, also alone', async () => {
  const app = await start();
  await app.store.put(tableName('property'), { id: 'h', address: '7 Mill Court', city: 'Reno', state: 'NV' });
  expect((await mapOf(app)).states['NV']?.cities['reno']?.by['homes']).toEqual([
    { id: 'h', type: 'property', name: '7 Mill Court', co: '' },
  ]);
  const focused = await mapOf(app, ['h']);
  expect([focused.scanned, focused.layers.at(-1)?.total]).toEqual([1, 1]);
});

test('next moves name the accounts that each is about', async () => {
  const now = Date.parse('2026-03-02T09:00:00Z');
  const city = { city: 'Reno', state: 'NV' };
  const accounts = [
    { id: 'met', ...city, icpScore: 3 },
    { id: 'near', ...city, icpScore: 3 },
    { id: 'late', city: 'Elko', state: 'NV', icpScore: 3 },
    { id: 'won', icpScore: 3 },
    { id: 'fits', icpGrade: 'A' },
    { id: 'new' },
  ];
  const deals = [
    { companyId: 'late', stage: 'Proposal', closeDate: '2026-01-05' },
    { companyId: 'met', stage: 'Proposal', closeDate: '2026-03-10' },
    { companyId: 'won', stage: 'Closed Won' },
  ];
  const activities = [
    { companyId: 'met', activityType: 'Demo', at: '2026-03-05T10:00:00Z' },
    { companyId: 'late', type: 'meeting', status: 'cancelled', at: '2026-03-05T10:00:00Z' },
    { companyId: 'late', activityType: 'internal_meeting', at: '2026-03-05T10:00:00Z' },
  ];
  const moves = await nextMoves({ accounts, contacts: [], deals, activities }, now);
  expect(Object.fromEntries(Object.entries(moves).map(([key, move]) => [key, moveIn(move, ['', 'NV']).ids]))).toEqual({
    closing: ['late'],
    trips: ['met', 'near'],
    fit: ['fits'],
    won: ['won'],
    unscored: ['new'],
  });
});

test('companies that an AI names are told from an answer that names none, and from one that can’t be read', async () => {
  const app = await start();
  await app.store.put('partner', { id: 'k', companyName: 'Kaya Freight' });
  await scriptAi(
    app,
    { json: [{ name: 'Juniper Ice', city: 'Bend' }] },
    { json: [{ name: 'Marsvik' }, { name: 'Kaya Freight' }] },
    'Sorry, I know of none.',
  );
  const asked = () => app.api(icpFind, { state: 'OR' });
  expect(await asked()).toMatchObject({ ok: true, candidates: [{ name: 'Juniper Ice', state: 'OR' }] });
  expect(await asked()).toMatchObject({ ok: false, error: expect.stringContaining('on file already') });
  expect(await asked()).toMatchObject({ ok: false, error: expect.stringContaining('could not be read') });
});
