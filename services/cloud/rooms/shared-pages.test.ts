import { expect, test } from 'vitest';
import { features } from '#features.server.ts';
import { isAnswered } from '#zones/hub/shared/engagement.ts';
import { answerQuestion, replyInZone, type Zone } from '#zones/hub/shared/zone.ts';
import { workZones } from '#zones/work-zones/server/door.ts';
import { openPage, pull } from '../work-page.ts';
import { refreshWorkZones, shareWorkZone, unpublishWorkZone } from '#zones/work-zones/shared/routes.ts';
import { startWorld } from '../testing.ts';

const manager = 'mia@quill.example';

test('the reps of an organization feed one page of their manager, each their own accounts, and each hears of what is done there', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example', 'eve@else.example']);
  const [ann, ben, eve] = world.installs;
  const join = world.cloud.db.prepare('INSERT INTO organization_members (orgId, installId, email, name) VALUES (?, ?, ?, ?)');
  for (const { app, org } of [ann, ben, eve].map((app) => ({ app, org: app === eve ? 'Other' : 'Quill' }))) {
    const { installId = '', userEmail = '', userName = '' } = app.loadConfig();
    join.run(org, installId, userEmail, userName);
    const cid = `Comp-${userName}`;
    await app.store.put('company', { id: cid, companyName: `Account of ${userName}` });
    await app.store.put('opportunity', { id: `Opp-${userName}`, companyId: cid, name: 'Deal', stage: 'Proposal', amount: 1000 });
    expect(await app.api(shareWorkZone, { person: { email: manager, name: 'Mia' }, lens: 'manager' })).toMatchObject({
      ok: true,
      accounts: 1,
    });
  }
  const [own, theirs, elsewhere] = [ann, ben, eve].map((app) => openPage(app, manager));
  const read = async (): Promise<unknown> => (await own!.ask('roomGet', {})).payload?.work;
  expect(await read()).toMatchObject({
    senders: [{ email: 'ann@quill.example' }, { email: 'ben@quill.example' }],
    accounts: [{ name: 'Account of Ann' }, { name: 'Account of Ben' }],
    lists: { pipeline: [{}, {}] },
  });
  // Both links open the one page; another organization's rep has a page of their own.
  expect(await theirs!.ask('roomGet')).toMatchObject({ payload: { work: { accounts: [{}, {}] } } });
  expect((await elsewhere!.ask('roomGet')).payload?.work?.accounts).toHaveLength(1);

  // An account that both work stands there once.
  await ann.store.put('company', { id: 'Comp-Both', companyName: 'Both' });
  await ben.store.put('company', { id: 'Comp-Both', companyName: 'Both' });
  for (const app of [ann, ben])
    await app.store.put('opportunity', { id: 'Opp-Both', companyId: 'Comp-Both', name: 'Joint', stage: 'Proposal', amount: 5 });
  for (const app of [ben, ann]) await app.api(refreshWorkZones, {});
  expect(await read()).toMatchObject({ accounts: [{}, {}, {}], lists: { pipeline: [{}, {}, { deal: 'Joint' }] } });
  for (const app of [ann, ben]) await app.store.remove('company', 'Comp-Both');
  for (const app of [ann, ben]) await app.store.remove('opportunity', 'Opp-Both');

  await theirs!.send('wz_note', { accountId: 'Comp-Ben', text: 'Push it', key: 'n1' });
  await Promise.all([pull(ann, manager), pull(ben, manager)]);
  expect([ann, ben].map((app) => app.store.count('note'))).toEqual([0, 1]);
  await ben.store.patch('opportunity', 'Opp-Ben', { stage: 'Negotiation' });
  for (const app of [ben, ann]) await app.api(refreshWorkZones, {});
  expect(await read()).toMatchObject({ accounts: [{ stage: 'Proposal' }, { stage: 'Negotiation', notes: [{ text: 'Push it' }] }] });

  // Whichever of them answers, the manager reads it, and the other has nothing left to answer.
  const { at = '' } = await own!.ask('roomDelta', { kind: 'question', viewer: own!.ref, text: 'Is it signed?' });
  await Promise.all([pull(ann, manager), pull(ben, manager)]);
  const zoneOf = (app: typeof ann): Zone => app.store.get('prospect_room', app.use(workZones).find(manager)!.roomId!)!;
  expect(await ben.api(answerQuestion, { id: zoneOf(ben).id, at, a: 'On Friday.' })).toMatchObject({ ok: true });
  expect(await ben.api(replyInZone, { id: zoneOf(ben).id, text: 'More on Monday' })).toMatchObject({ ok: true });
  expect((await own!.ask('roomGet')).payload?.qa).toMatchObject([{ at, a: 'On Friday.', name: 'Ben' }]);
  await pull(ann, manager);
  expect(
    zoneOf(ann)
      .activity?.filter(({ kind }) => kind === 'question')
      .map((act) => isAnswered(act, zoneOf(ann))),
  ).toEqual([true]);

  // The one who made the page leaves it, and the other's part stays.
  await ann.api(unpublishWorkZone, { id: ann.use(workZones).find(manager)!.id });
  expect(await theirs!.ask('roomGet')).toMatchObject({ payload: { work: { accounts: [{ name: 'Account of Ben' }] } } });
  await ben.api(unpublishWorkZone, { id: ben.use(workZones).find(manager)!.id });
  expect(await theirs!.ask('roomGet')).toMatchObject({ gone: true });
});
