import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { moveContact } from '#book/contacts/shared/people-routes.ts';
import { customerStatus } from '#book/record-page/shared/customer.ts';
import { saveField, saveFieldValue, saveRecord } from '#book/records/shared/record-routes.ts';
import { reviewIdOf } from '../shared/close-reason.ts';
import * as routes from '../shared/deal-routes.ts';
import { quotaRoute } from '../shared/quota.ts';
import { stallingDeals } from '../shared/stall.ts';
import { rebuild } from './closed/review.ts';
import { heal } from './deal-account-heal.ts';
import { deals } from './door.ts';

async function start(): Promise<TestApp & { update(updates: routes.DealFields): Promise<object> }> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  await app.store.put('opportunity', {
    id: 'd1',
    name: 'Loggers',
    stage: 'Qualified',
    amount: 25_000,
    companyId: 'c1',
    company: 'Marsvik Seafood',
  });
  return Object.assign(app, {
    update: (updates: routes.DealFields) => app.api(routes.updateDeal, { action: 'update', oppId: 'd1', updates }),
  });
}
const daysAgo = (days: number): string => new Date(Date.now() - days * 86_400_000).toISOString();

test('a new deal finds the account that it names, and what can’t be read is refused', async () => {
  const app = await start();
  const create = (opp: routes.DealFields): Promise<object> => app.api(routes.createDeal, { action: 'create', opp });
  expect(await create({ name: ' ', amount: '$1.2M', company: 'marsvik seafood', contactId: 'p1' })).toMatchObject({
    opp: { name: 'New Opportunity', stage: 'Prospecting', amount: 1_200_000, companyId: 'c1', stageHistory: [{ stage: 'Prospecting' }] },
  });
  expect(await app.api(routes.dealList, { contactId: 'p1' })).toMatchObject({ opps: [{ amount: 1_200_000 }] });
  // Begun on the page of one person, and meant for another.
  await app.store.put('contact', { id: 'p1', firstName: 'Ada', lastName: 'Berg', email: 'ada@marsvik.example' });
  expect(await create({ name: 'Pumps', contactId: 'p1', contactEmail: 'somebody@else.example' })).toMatchObject({
    opp: { contactName: 'Ada Berg', contactEmail: 'ada@marsvik.example' },
  });
  await app.store.put('partner', { id: 'agency', name: 'Agency' });
  const ofPartner = await create({ name: 'Fitting', companyId: 'agency', company: 'Agency' });
  expect(ofPartner).toMatchObject({ opp: { partnerId: 'agency', partnerName: 'Agency' } });
  expect(ofPartner).not.toHaveProperty('opp.companyId');
  for (const wrong of [{ amount: 'lots' }, { closeDate: 'soon' }, { closeReason: 'Weather' }])
    expect(await create(wrong)).toMatchObject({ ok: false });
  expect(app.store.count('opportunity')).toBe(4);
});

test('a closed deal keeps its stage by every route, and takes other edits', async () => {
  const app = await start();
  // A colleague who wrote to the account, with a copy to the user, is no reply.
  await app.saveConfig({ userEmail: 'elin@quorvel.example' });
  await app.store.put('email', { id: 'copy', dir: 'in', addr: 'ida@quorvel.example', companyId: 'c1', date: new Date().toISOString() });
  await app.update({ stage: 'proposal' });
  await app.update({ stage: 'Closed Lost', closeReason: 'price' });
  const place = { entityType: 'opportunity', entityId: 'd1' } as const;
  const refusals = await Promise.all([
    app.update({ stage: 'Closed Won' }),
    app.api(saveField, { ...place, field: 'stage', value: 'Proposal' }),
    app.api(saveFieldValue, { ...place, key: 'stage', value: '' }),
    app.api(saveRecord, { type: 'opportunity', record: { id: 'd1', stage: 'Qualified' } }),
  ]);
  for (const refusal of refusals)
    expect(refusal).toMatchObject({ ok: false, locked: true, error: expect.stringContaining('can’t be reopened') });
  expect(await app.update({ stage: 'CLOSEDLOST', lostReason: 'Too dear' })).toMatchObject({
    opp: { stage: 'Closed Lost', closeReason: 'Price', stageHistory: [{ stage: 'Proposal', from: 'Qualified' }, { stage: 'Closed Lost' }] },
  });
  await expect.poll(() => app.store.get('close_review', reviewIdOf('d1'))?.narrative).toBe('Lost after 0 days: Too dear.');
  expect(await app.use(deals).setCloseReason('d1', 'Weather')).toEqual({ ok: false, error: 'That is not one of the reasons.' });
  await app.use(deals).setCloseReason('d1', '');
  expect(app.store.get('opportunity', 'd1')).toMatchObject({ closeReason: '', closeReasonAt: '' });
});

test('a deal took the days between its start and its close, as a calendar counts them', async () => {
  vi.stubEnv('TZ', 'America/New_York');
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = await start();
  await app.store.put('opportunity', { id: 'd2', stage: 'Closed Lost', startedAt: '2026-03-01', closeDate: '2026-03-20' });
  await rebuild(app, 'd2');
  expect(app.store.get('close_review', reviewIdOf('d2'))).toMatchObject({ cycleDays: 19 });
});

test('a deal that was moved by mistake goes back as if it had never left its stage', async () => {
  const app = await start();
  const standing = { stage: 'Proposal', stageEnteredAt: daysAgo(27), stageHistory: [{ stage: 'Proposal', at: daysAgo(27) }] };
  await app.store.patch('opportunity', 'd1', standing);
  const moved = (await app.update({ stage: 'Negotiation' })) as { was: routes.DealFields };
  expect(app.store.get('opportunity', 'd1')).toMatchObject({ stage: 'Negotiation', stageHistory: [{}, { from: 'Proposal' }] });
  await app.update(moved.was);
  expect(app.store.get('opportunity', 'd1')).toMatchObject(standing);

  // Another window moved it on before the move here was taken back.
  await app.update({ stage: 'Negotiation' });
  await app.update({ stage: 'Qualified' });
  const takenBack = await app.api(routes.updateDeal, { action: 'update', oppId: 'd1', updates: moved.was, from: 'Negotiation' });
  expect(takenBack).toEqual({ ok: false, error: 'It was moved to Qualified meanwhile.' });
  expect(app.store.get('opportunity', 'd1')).toMatchObject({ stage: 'Qualified' });
});

test('a win moves the quota, and its products make the account a customer until they are cancelled', async () => {
  const app = await start();
  expect(await app.api(quotaRoute, {})).toEqual({ ok: true });
  await app.saveConfig({ quotaAmount: 100_000 });
  const win = { companyId: 'c1', companyName: 'Marsvik Seafood', oppId: 'd1', oppName: 'Loggers' };
  expect(await app.update({ stage: 'Closed Won' })).toMatchObject({ closedWon: true, ...win });
  expect(await app.update({ stage: 'Closed Won' })).not.toHaveProperty('closedWon');
  expect(await app.api(quotaRoute, {})).toMatchObject({ quota: { won: 25_000, pct: 25 } });

  await Promise.all([' Logger', 'logger'].map((name) => app.api(routes.addProduct, { name })));
  const add = app.store.getAll('product').map(({ id, name = '' }) => ({ productId: id, name }));
  for (let press = 0; press < 2; press++) await app.api(routes.addOwnership, { ...win, add });
  expect(await app.api(customerStatus, { companyId: 'c1' })).toMatchObject({
    isCustomer: true,
    products: [expect.stringMatching(/^logger$/i)],
  });

  const { id = '' } = app.store.getAll('product')[0] ?? {};
  // The deal named none: reports by product count it under what was bought.
  expect(app.store.get('opportunity', 'd1')).toMatchObject({ product: expect.stringMatching(/^logger$/i), productIds: [id] });
  await app.update({ product: 'Gateway; Logger' });
  await app.store.patch('product', id, { name: 'Cold logger' });
  await expect.poll(() => app.store.get('opportunity', 'd1')?.product).toBe('Gateway, Cold logger');
  await expect.poll(() => app.store.get('company', 'c1')?.ownedProducts?.[0]?.name).toBe('Cold logger');
  await app.api(routes.cancelOwnership, { companyId: 'c1', cancel: app.store.get('company', 'c1')!.ownedProducts![0]!.id });
  expect(await app.api(customerStatus, { companyId: 'c1' })).toMatchObject({ isCustomer: false });
  expect(app.store.get('company', 'c1')?.ownedProducts).toHaveLength(1);
});

test('where nobody can be asked, the account of a won deal owns what the deal names', async () => {
  const app = await start();
  await app.store.put('product', { id: 'p1', name: 'Logger' });
  await app.update({ product: 'logger; Something else' });
  await app.api(saveField, { entityType: 'opportunity', entityId: 'd1', field: 'stage', value: 'Closed Won' });
  await expect.poll(() => app.store.get('company', 'c1')?.ownedProducts).toMatchObject([{ productId: 'p1', oppId: 'd1' }]);
  // Nor where a deal is put on file as won.
  await app.store.put('company', { id: 'c9', companyName: 'Harlow' });
  await app.api(routes.createDeal, {
    action: 'create',
    opp: { name: 'Back again', stage: 'Closed Won', companyId: 'c9', product: 'Logger' },
  });
  expect(app.store.get('company', 'c9')?.ownedProducts).toMatchObject([{ productId: 'p1', oppName: 'Back again' }]);
});

test('an account that leaves is no customer any more, and one that renewed still is', async () => {
  const app = await start();
  await app.store.put('product', { id: 'p1', name: 'Logger' });
  await app.store.put('opportunity', { id: 'd2', name: 'Next year', stage: 'Proposal', companyId: 'c1' });
  await app.update({ product: 'Logger' });
  for (const entityId of ['d1', 'd2'])
    await app.api(saveField, { entityType: 'opportunity', entityId, field: 'stage', value: 'Closed Won' });
  const isCustomer = async (): Promise<unknown> => app.api(customerStatus, { companyId: 'c1' });
  await expect.poll(isCustomer).toMatchObject({ isCustomer: true });
  const end = (oppId: string): Promise<object> => app.api(routes.endContract, { action: 'cancel-contract', oppId, endDate: '2026-01-31' });
  await end('d1');
  expect(await isCustomer()).toMatchObject({ isCustomer: true });
  await end('d2');
  expect(await isCustomer()).toMatchObject({ isCustomer: false });

  await app.store.put('partner', { id: 'pt1', name: 'Blue Reef' });
  await app.store.put('opportunity', { id: 'd3', name: 'Resale', stage: 'Closed Won', partnerId: 'pt1' });
  await app.store.put('opportunity', { id: 'd4', name: 'Resale, renewal', stage: 'Proposal', partnerId: 'pt1' });
  expect(await end('d3')).toMatchObject({ renewalClosed: false });
  await app.store.patch('opportunity', 'd4', { businessType: 'renewal' });
  expect(await end('d3')).toMatchObject({ renewalClosed: true });
});

test('an account that ends what it renewed has left', async () => {
  const app = await start();
  await app.store.put('product', { id: 'p1', name: 'Logger' });
  await app.store.put('company', {
    id: 'c2',
    companyName: 'Brightwater',
    ownedProducts: [{ id: 'o1', productId: 'p1', name: 'Logger', oppId: 'y1' }],
  });
  const won = { companyId: 'c2', stage: 'Closed Won', product: 'Logger', productIds: ['p1'] };
  await app.store.put('opportunity', { id: 'y1', ...won, name: 'First year', closedDay: '2026-01-10' });
  await app.store.put('opportunity', { id: 'y2', ...won, name: 'Renewal 2027', closedDay: '2027-01-08' });
  const isCustomer = async (): Promise<unknown> => app.api(customerStatus, { companyId: 'c2' });
  expect(await isCustomer()).toMatchObject({ isCustomer: true });
  await app.api(routes.endContract, { action: 'cancel-contract', oppId: 'y2', endDate: '2027-12-31' });
  expect(await isCustomer()).toMatchObject({ isCustomer: false });
});

test('a deal that only the scoring has touched stalls; a note in the user’s own words, or work on it, ends that', async () => {
  const app = await start();
  const { store } = app;
  const stalling = async (): Promise<object> => app.api(stallingDeals, {});
  await store.patch('opportunity', 'd1', { stageEnteredAt: daysAgo(30), dealScore: 71 }, { actor: 'system' });
  await store.put('note', { id: 'n1', companyId: 'c1', text: 'Stage moved to Qualified', date: daysAgo(1) });
  await store.put('note', { id: 'n4', companyId: 'c1', kind: 'status', text: 'Opportunity created: Pumps', date: daysAgo(1) });
  await store.put('activity', { id: 'a1', oppId: 'd1', activityType: 'task', status: 'open', date: daysAgo(2), meetingStart: daysAgo(1) });
  await store.put('activity', { id: 'a2', companyId: 'c1', activityType: 'call', status: 'done', completedAt: daysAgo(25) });
  expect(await stalling()).toMatchObject({ quiet: [{ ids: ['d1'], why: 'nothing for 25 days (since an activity)' }] });
  // What is filed on another deal of the account says nothing about this one.
  const onOther = { entityType: 'opportunity', entityId: 'd2', companyId: 'c1', date: daysAgo(1) };
  await store.put('note', { id: 'n5', ...onOther, text: 'The pumps are on their way' });
  await store.put('activity', { id: 'a5', ...onOther, activityType: 'call', status: 'done' });
  expect(await stalling()).toMatchObject({ quiet: [{ ids: ['d1'] }] });
  await store.put('note', { id: 'n2', companyId: 'c1', text: 'Ada wants a pilot', date: daysAgo(2) });
  expect(await stalling()).toMatchObject({ quiet: [] });
  await store.remove('note', 'n2');
  expect(await stalling()).toMatchObject({ quiet: [{ ids: ['d1'] }] });
  await store.put('partner', { id: 'pt1', name: 'Blue Reef' });
  await store.patch('opportunity', 'd1', { companyId: undefined, partnerId: 'pt1' }, { actor: 'system' });
  expect(await stalling()).toMatchObject({ quiet: [{ ids: ['d1'] }] });
  await store.put('note', { id: 'n3', companyId: 'pt1', text: 'Ida joins the pilot', date: daysAgo(2) });
  expect(await stalling()).toMatchObject({ quiet: [] });
  await store.remove('note', 'n3');
  await app.update({ nextStep: 'Send the pilot plan' });
  expect(await stalling()).toMatchObject({ quiet: [] });
});

test('the people of a deal: the main one is its contact, and who is taken off is not linked any more', async () => {
  const app = await start();
  await app.store.put('contact', { id: 'p1', firstName: 'Ada', lastName: 'Berg', email: 'ada@marsvik.example', companyId: 'c1' });
  await app.store.put('contact', { id: 'p2', firstName: 'Adam', lastName: 'Lund' });
  expect(await app.api(routes.saveDealPeople, { id: 'd1', people: [{ contactId: 'p2' }, { contactId: 'p1', main: true }] })).toMatchObject({
    set: true,
    deal: { contactName: 'Ada Berg', contactEmail: 'ada@marsvik.example' },
  });
  await app.use(deals).setMember('d1', 'p1', false);
  expect(await app.api(routes.dealPeople, { id: 'd1' })).toMatchObject({ set: false, people: [{ contactId: 'p2', main: true }] });
  expect(await app.api(routes.findDealPeople, { id: 'd1', q: 'ada' })).toMatchObject({ found: [{ contactId: 'p1' }] });
  // Who changed companies is told apart, before the deal's prices go to their new address.
  await app.store.put('company', { id: 'c8', companyName: 'North Quay' });
  await app.store.patch('contact', 'p2', { companyId: 'c8', company: 'North Quay' });
  expect(await app.api(routes.dealPeople, { id: 'd1' })).toMatchObject({ people: [{ contactId: 'p2', elsewhere: true }] });
  // A division is no other customer.
  await app.store.patch('company', 'c8', { parentCompanyId: 'c1' });
  expect(await app.api(routes.dealPeople, { id: 'd1' })).toMatchObject({ people: [expect.not.objectContaining({ elsewhere: true })] });
});

test('whom a deal names and nobody has on file stays its contact when others join it', async () => {
  const { store, use, api } = await start();
  const eva = { contactName: 'Dr. Eva Holm', contactEmail: 'eva@marsvik.example' };
  await store.put('opportunity', { id: 'd2', name: 'Imported', ...eva });
  await store.put('contact', { id: 'p1', firstName: 'Bo', lastName: 'Lund' });
  await use(deals).setMember('d2', 'p1', true);
  expect(store.get('opportunity', 'd2')).toMatchObject({ people: ['p1'], ...eva });
  expect(await api(routes.dealPeople, { id: 'd2' })).toMatchObject({ named: { email: eva.contactEmail }, people: [{ main: false }] });
  await store.put('contact', { id: 'p2', firstName: 'Eva', lastName: 'Holm' });
  await use(deals).setMember('d2', 'p2', true);
  expect(store.get('opportunity', 'd2')).toMatchObject({ contactId: 'p2', people: ['p1', 'p2'] });
});

test('a deal begun with somebody of no known company is on the account where they are filed later', async () => {
  const { store, api } = await start();
  await store.put('contact', { id: 'p1', firstName: 'Mara', lastName: 'Lind' });
  await store.put('opportunity', { id: 'd2', name: 'Price list', contactId: 'p1' });
  await store.put('opportunity', { id: 'd3', name: 'For a friend', contactId: 'p1', company: 'Birch' });
  await api(moveContact, { contactId: 'p1', toCompanyId: 'c1' });
  await expect.poll(() => store.get('opportunity', 'd2')).toMatchObject({ companyId: 'c1', company: 'Marsvik Seafood' });
  expect(store.get('opportunity', 'd3')?.companyId).toBeUndefined();
});

test('a deal whose account is gone finds the only one of its name', async () => {
  const { store } = await start();
  for (const id of ['t1', 't2']) await store.put('company', { id, companyName: 'Twin' });
  await store.put('opportunity', { id: 'd2', companyId: 'gone', company: ' marsvik   SEAFOOD' });
  await store.put('opportunity', { id: 'd3', companyId: 'gone', company: 'Twin' });
  expect(await heal(store)).toEqual({ fixed: 1, orphans: 1 });
  expect(store.get('opportunity', 'd2')).toMatchObject({ companyId: 'c1', company: 'Marsvik Seafood' });
});
