import { expect, test } from 'vitest';
import { features } from '#features.server.ts';
import { isAnswered } from '#zones/hub/shared/engagement.ts';
import { answerQuestion, publishZone, replyInZone, type Zone } from '#zones/hub/shared/zone.ts';
import { rooms } from '#zones/hub/server/door.ts';
import { workZones } from '#zones/work-zones/server/door.ts';
import { openPage, pull } from '../work-page.ts';
import { getWorkZone, refreshWorkZones, shareWorkZone, unpublishWorkZone } from '#zones/work-zones/shared/routes.ts';
import { startWorld } from '../testing.ts';
import { leaveFormerPages } from './former-colleagues.ts';
import { exchange, notedDown, startTeam } from '../testing-team.ts';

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

  // Each of them sees the page in their app as its reader does.
  for (const app of [ann, ben]) {
    const { id } = app.use(workZones).find(manager)!;
    expect(await app.api(getWorkZone, { id, asRead: '1' })).toMatchObject({
      content: { viewers: { [openPage(app, manager).ref]: { email: manager } }, work: { accounts: [{}, {}] } },
    });
  }

  // An account that both work stands there once, under both names, as does a meeting that both go to.
  await ann.store.put('company', { id: 'Comp-Both', companyName: 'Both' });
  await ben.store.put('company', { id: 'Comp-Both', companyName: 'Both' });
  const date = new Date(ann.now() + 3_600_000).toISOString();
  for (const app of [ann, ben]) {
    await app.store.put('opportunity', { id: 'Opp-Both', companyId: 'Comp-Both', name: 'Joint', stage: 'Proposal', amount: 5 });
    await app.store.put('activity', { id: 'Act-Both', activityType: 'meeting', subject: 'Walk the hall', companyId: 'Comp-Both', date });
  }
  for (const app of [ben, ann]) await app.api(refreshWorkZones, {});
  expect(await read()).toMatchObject({
    accounts: [{}, { name: 'Both', sender: { email: 'ann@quill.example' }, colleagues: [{ email: 'ben@quill.example' }] }, {}],
    lists: { pipeline: [{}, {}, { deal: 'Joint' }] },
    week: [{ label: 'Walk the hall' }],
  });
  expect((await own!.ask('roomGet')).payload?.team).toEqual([
    { name: 'Ann', email: 'ann@quill.example' },
    { name: 'Ben', email: 'ben@quill.example' },
  ]);
  for (const app of [ann, ben]) await app.store.remove('activity', 'Act-Both');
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

  // A request names both, and neither reads that it went to the other alone.
  await own!.ask('roomDelta', { kind: 'request', name: 'Mia', text: 'Bring the forecast', to: ['ann@quill.example', 'ben@quill.example'] });
  for (const app of [ann, ben]) {
    await pull(app, manager);
    expect(zoneOf(app).activity?.find(({ kind }) => kind === 'request')?.to).toEqual([]);
  }

  // The one who made the page leaves it, and the other's part stays.
  await ann.api(unpublishWorkZone, { id: ann.use(workZones).find(manager)!.id });
  expect(await theirs!.ask('roomGet')).toMatchObject({ payload: { work: { accounts: [{ name: 'Account of Ben' }] } } });
  await ben.api(unpublishWorkZone, { id: ben.use(workZones).find(manager)!.id });
  expect(await theirs!.ask('roomGet')).toMatchObject({ gone: true });
});

test('what a manager sends of an account that two reps share is filed once, and a transcript is asked of who has the call', async () => {
  await using world = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  const both = [ann, ben];
  const accountTeam = both.map((app) => ({ email: app.loadConfig().userEmail!, name: app.loadConfig().userName! }));
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Marsvik', accountTeam });
  await notedDown();
  await exchange(ann, ben);
  await ann.store.put('transcript', { id: 'Call-1', companyId: 'Comp-1', title: 'Demo', text: 'Hello' });
  for (const app of both) {
    const name = app.loadConfig().userName!;
    await app.store.put('opportunity', { id: `Opp-${name}`, companyId: 'Comp-1', name, stage: 'Proposal' });
    await app.api(shareWorkZone, { person: { email: manager, name: 'Mia' }, lens: 'manager' });
  }
  const { send } = openPage(ben, manager);
  await send('wz_transcript', { accountId: 'Comp-1', callId: 'Call-1', title: 'Demo', key: 't1' });
  await send('wz_note', { accountId: 'Comp-1', text: 'Push it', key: 'n1' });
  await send('wz_log', { accountId: 'Comp-1', text: 'They are keen', channel: 'call', key: 'l1' });
  await send('wz_contact', { accountId: 'Comp-1', name: 'Jörg Weiß', key: 'c1' });
  await Promise.all(both.map((app) => pull(app, manager)));
  await notedDown();
  await exchange(ann, ben);
  await exchange(ann, ben);

  const rows = async (app: typeof ann): Promise<unknown> => ({
    notes: (await app.store.find('note', { entityId: 'Comp-1' })).map(({ text }) => text),
    people: (await app.store.find('contact', { companyId: 'Comp-1' })).map(({ lastName }) => lastName),
    tasks: (await app.store.find('activity', { entityId: 'Comp-1' })).map(({ subject }) => subject).toSorted(),
  });
  const once = { notes: ['Push it'], people: ['Weiß'], tasks: ['Call with the customer, logged by Mia'] };
  expect(await rows(ben)).toEqual(once);
  expect(await rows(ann)).toEqual({ ...once, tasks: [...once.tasks, 'Mia asked for the full transcript of Demo'] });
  for (const app of both) await app.api(refreshWorkZones, {});
  const { payload } = await openPage(ann, manager).ask('roomGet');
  expect(payload?.work?.accounts).toMatchObject([{ notes: [{ text: 'Push it' }], logs: [{ text: 'They are keen' }] }]);
  expect(payload?.work?.updates?.filter(({ text }) => /note|call/i.test(text ?? ''))).toEqual([]);
});

test('who leaves the organization leaves the page of their manager, and is on it again once they are back', async () => {
  await using world = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  for (const app of [ben, ann]) {
    const name = app.loadConfig().userName!;
    await app.store.put('company', { id: `Comp-${name}`, companyName: `Account of ${name}` });
    await app.store.put('opportunity', { id: `Opp-${name}`, companyId: `Comp-${name}`, name, stage: 'Proposal' });
    await app.api(shareWorkZone, { person: { email: manager, name: 'Mia' }, lens: 'manager' });
  }
  const accounts = async (): Promise<unknown> =>
    (await openPage(ann, manager).ask('roomGet')).payload?.work?.accounts?.map(({ name }) => name);
  expect(await accounts()).toEqual(['Account of Ben', 'Account of Ann']);

  const member = { memberInstallId: ben.loadConfig().installId };
  await world.ask(ann, 'setMemberStatus', { ...member, status: 'inactive' });
  expect(await accounts()).toEqual(['Account of Ann']);
  await openPage(ann, manager).ask('roomDelta', { kind: 'question', text: 'Is it signed?' });
  const { roomId } = ben.use(workZones).find(manager)!;
  const room = ben.store.get('prospect_room', roomId!)!.roomToken!;
  const asBen = (op: 'roomActivity' | 'roomReply'): Promise<unknown> =>
    ben.use(rooms)._roomFnCall(ben.loadConfig(), { op, room, name: 'Ben', text: 'No', once: '' });
  // Nor does it help that a colleague had let them follow the page.
  await ann.use(rooms)._roomFnCall(ann.loadConfig(), { op: 'roomGrant', room, toEmail: 'ben@quill.example' });
  for (const op of ['roomActivity', 'roomReply'] as const) await expect(asBen(op)).rejects.toThrow('room not found');
  await ben.api(refreshWorkZones, {});
  expect(await accounts()).toEqual(['Account of Ann']);

  await world.ask(ann, 'setMemberStatus', { ...member, status: 'active' });
  await ben.store.patch('opportunity', 'Opp-Ben', { stage: 'Negotiation' });
  await ben.api(refreshWorkZones, {});
  expect(await accounts()).toEqual(['Account of Ann', 'Account of Ben']);

  // Deactivated by a service that left them on the page.
  world.cloud.db.prepare("UPDATE organization_members SET status = 'inactive' WHERE installId = ?").run(member.memberInstallId);
  leaveFormerPages(world.cloud);
  expect(await accounts()).toEqual(['Account of Ann']);
});

test('who leaves the organization follows no page any more that a colleague had shared with them', async () => {
  await using world = await startTeam(['ann@quill.example', 'ben@quill.example', 'cy@harbor.example']);
  const [ann, ben, cy] = world.installs;
  await world.ask(cy, 'leave');
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  const published = await ann.api(publishZone, { entityId: 'Comp-1' });
  const room = ann.store.get('prospect_room', published.ok ? published.id : '')!.roomToken!;
  const follow = (app: typeof ann): Promise<unknown> => app.use(rooms)._roomFnCall(app.loadConfig(), { op: 'roomActivity', room });
  for (const toEmail of ['ben@quill.example', 'cy@harbor.example'])
    await ann.use(rooms)._roomFnCall(ann.loadConfig(), { op: 'roomGrant', room, toEmail });
  for (const app of [ben, cy]) await expect(follow(app)).resolves.toMatchObject({ ok: true });
  await world.ask(ben, 'leave');
  await expect(follow(ben)).rejects.toThrow('room not found');
  // A partner is no colleague.
  await expect(follow(cy)).resolves.toMatchObject({ ok: true });
});
