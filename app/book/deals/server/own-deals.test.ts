import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { eveningWrap } from '#day/briefs/shared/morning-brief.ts';
import { changeRoster } from '#team/dashboard/shared/routes.ts';
import { changeAccountTeam } from '#team/organization/shared/account-team.ts';
import { teammates } from '#team/sync/server/door.ts';
import { exchange, startTeam } from '../../../../services/cloud/testing-team.ts';
import { createDeal } from '../shared/deal-routes.ts';
import { deals } from './door.ts';
import { followAccountOwner, nameOwners } from './own-deals.ts';

test('what was won in the fiscal quarter counts towards its quota, on either side of January 1', async () => {
  vi.useFakeTimers({ now: new Date(2027, 0, 2, 12), toFake: ['Date'] });
  const app = await startTestApp(features);
  onTestFinished(async () => {
    await app.close();
    vi.useRealTimers();
  });
  await app.saveConfig({ quotaAmount: 900, quotaPeriod: 'quarter' });
  for (const [closeDate, amount] of Object.entries({ '2026-10-31': 1, '2026-11-01': 20, '2026-12-31': 300, '2027-01-02': 4000 }))
    await app.store.put('opportunity', { id: closeDate, stage: 'Closed Won', amount, closeDate });
  expect(await app.use(deals).quotaProgress()).toMatchObject({ won: 4000 });
  await app.saveConfig({ fiscalStartMonth: 2 });
  expect(await app.use(deals).quotaProgress()).toMatchObject({ won: 4320 });
});

test('a deal that names another of the user’s team is theirs, also where no deal names anybody else', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ userName: 'Elin Hale', userEmail: 'elin@quill.example', quotaAmount: 9000, quotaPeriod: 'year' });
  const closeDate = new Date().toLocaleDateString('sv');
  for (const [id, owner] of [
    ['d1', ''],
    ['d2', 'Idris Kaya'],
  ] as const)
    await app.store.put('opportunity', { id, owner, stage: 'Closed Won', amount: 100, closeDate });
  await app.api(changeRoster, { name: 'Idris Kaya', email: 'idris@quill.example' });
  expect(await app.use(deals).quotaProgress()).toMatchObject({ won: 100 });
  // As a list from another program names the user, and somebody else.
  for (const owner of ['Hale, Elin', 'Marsh, Cleo'])
    await app.store.put('opportunity', { id: owner, owner, stage: 'Closed Won', amount: 100, closeDate });
  expect(await app.use(deals).quotaProgress()).toMatchObject({ won: 200 });
});

test('a new deal is among the user’s own in a list where the others name their owners', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.saveConfig({ userName: 'Elin Hale', userEmail: 'elin@quill.example' });
  const make = async (name: string): Promise<unknown> => {
    const made = await app.api(createDeal, { action: 'create', opp: { name } });
    return made.ok && made.opp.owner;
  };
  expect(await make('First')).toBeUndefined();
  for (const owner of ['Elin Hale', 'Cleo Marsh']) await app.store.put('opportunity', { id: owner, owner, stage: 'Proposal' });
  expect(await make('Second')).toBe('Elin Hale');
});

test('a deal that is given to somebody else while its account is handed over stays theirs', async () => {
  const owners: Record<string, string> = { first: 'Ann', second: 'Ann' };
  const deal = (id: string): object => ({ id, owner: owners[id], stage: 'Proposal' });
  const store = {
    find: async () => Object.keys(owners).map(deal),
    get: (_: string, id: string) => deal(id),
    patch: async (_: string, id: string, { owner }: { owner: string }) => Object.assign(owners, { second: 'Cy', [id]: owner }),
  };
  const [record, previous] = [{ accountOwner: 'Ben' }, { accountOwner: 'Ann' }];
  await followAccountOwner({ action: 'update', table: 'company', record, previous } as never, { store } as never);
  expect(owners).toEqual({ first: 'Ben', second: 'Cy' });
});

test('whoever begins to share is known by name as the owner of the deals that they bring', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example'], {});
  const [ann] = team.installs;
  await ann.store.put('opportunity', { id: 'Opp-1', name: 'Brought along', stage: 'Proposal' });
  await ann.saveConfig(({ recSync }) => ({ recSync: { ...recSync, enabled: true } }));
  await expect.poll(() => ann.store.get('opportunity', 'Opp-1')?.owner).toBe('Ann');
});

test('among colleagues a deal names its owner, goes along with its account, and counts and shows for one of them', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'mia@quill.example']);
  const [ann, ben, mia] = team.installs;
  const day = new Date().toLocaleDateString('sv');
  await ann.saveConfig({ quotaAmount: 9000, quotaPeriod: 'year' });
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await ann.store.put('opportunity', { id: 'Opp-old', name: 'Old', companyId: 'Comp-1', stage: 'Proposal', closeDate: day });
  await ann.store.put('opportunity', { id: 'Opp-won', name: 'Won', companyId: 'Comp-1', stage: 'Closed Won', amount: 700, closeDate: day });
  const made = await ann.api(createDeal, { action: 'create', opp: { name: 'New', companyId: 'Comp-1', closeDate: day } });
  expect(made).toMatchObject({ opp: { owner: 'Ann' } });
  await nameOwners(ann);
  await exchange(ann, ben, mia);

  const owners = (app: TestApp): unknown =>
    app.store
      .getAll('opportunity')
      .map(({ name, owner }) => `${name}: ${owner}`)
      .toSorted();
  const closing = async (): Promise<number[]> =>
    Promise.all([ann, ben, mia].map(async (app) => (await app.use(deals)._closingSoonDeals()).length));
  expect(owners(ben)).toEqual(['New: Ann', 'Old: Ann', 'Won: Ann']);
  expect(await closing()).toEqual([2, 0, 0]);
  await mia.api(changeRoster, { name: 'Ann', email: 'ann@quill.example' });
  expect(await closing()).toEqual([2, 0, 2]);
  // Whoever leads the team reads whose each is.
  const whose = async (app: TestApp): Promise<unknown> => (await app.use(deals)._closingSoonDeals()).map(({ owner }) => owner);
  expect([await whose(ann), await whose(mia)]).toEqual([
    ['', ''],
    ['Ann', 'Ann'],
  ]);

  const of = { entityType: 'company', entityId: 'Comp-1' };
  const added = await ann.api(changeAccountTeam, { ...of, op: 'add', member: { name: 'Ben', email: 'ben@quill.example' } });
  await ann.api(changeAccountTeam, { ...of, op: 'owner', memberId: added.ok ? added.accountTeam[0]!.id : '' });
  await expect.poll(() => owners(ann)).toEqual(['New: Ben', 'Old: Ben', 'Won: Ann']);
  await exchange(ann, ben, mia);
  expect(await closing()).toEqual([0, 2, 2]);
  expect(await ann.use(deals).quotaProgress()).toMatchObject({ won: 700 });
  await ben.store.patch('opportunity', 'Opp-old', { stage: 'Negotiation' });
  await exchange(ben, ann);
  expect([await ann.api(eveningWrap, {}), await ben.api(eveningWrap, {})]).toMatchObject([
    { dealsMoved: [] },
    { dealsMoved: [{ id: 'Opp-old' }] },
  ]);

  await ben.saveConfig({ userName: 'Ben Roth' });
  await nameOwners(ben);
  await exchange(ben, ann);
  expect(owners(ann)).toEqual(['New: Ben Roth', 'Old: Ben Roth', 'Won: Ann']);

  // Ben leaves, and Ann's computer carries on for his.
  const { knownMembers, members } = ann.use(teammates);
  await ben.use(teammates).members(true);
  await members(true);
  const after = Object.entries(knownMembers()).map(([id, one]) => [
    id,
    { ...one, ...(one.name === 'Ben Roth' && { replacedBy: ann.loadConfig().installId }) },
  ]);
  vi.spyOn(ann.use(teammates), 'knownMembers').mockReturnValue(Object.fromEntries(after));
  await nameOwners(ann);
  expect(owners(ann)).toEqual(['New: Ann', 'Old: Ann', 'Won: Ann']);
});
