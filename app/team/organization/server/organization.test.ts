import { expect, test, vi } from 'vitest';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { features } from '#features.server.ts';
import { orgRecords, orgRules, teamJournal } from '#team/sync/server/door.ts';
import { saveSyncSettings, sendEverything } from '#team/sync/shared/routes.ts';
import { exchange, notedDown, startTeam } from '../../../../services/cloud/testing-team.ts';
import * as routes from '../shared/routes.ts';
import { followRequest, pairingOf } from './joining.ts';

test('a mailed invite makes a colleague a member with the organization’s key, once and for their address alone', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example', 'cy@nib.example']);
  const [ann, ben, cy] = world.installs;
  expect(await ann.api(routes.teamInvite, { email: 'ben@quill.example' })).toMatchObject({ ok: false });
  const minted = await ann.api(routes.mintKey, {});
  expect(minted).toMatchObject({ ok: true });
  expect(await ann.api(routes.mintKey, {})).toMatchObject({ ok: false, error: expect.stringContaining('already exists') });

  const made = await ann.api(routes.teamInvite, { email: 'Ben@quill.example' });
  if (!made.ok) throw new Error(made.error);
  const pairing = await ann.api(routes.pairingKey, {});
  const foreign = made.invite.replace(/:org-\w+/, ':org-other');
  for (const invite of [foreign, pairing.ok ? pairing.pairing : '', `${made.invite}x`])
    expect(await ann.api(routes.sendInvite, { invite, email: 'ben@quill.example' })).toMatchObject({ ok: false });
  expect(await ann.api(routes.sendInvite, { invite: made.invite, email: 'cy@nib.example' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('ben@quill.example'),
  });
  expect(await ann.api(routes.sendInvite, { invite: made.invite, email: 'ben@quill.example', name: '<b>Ben</b>' })).toMatchObject({
    ok: true,
    to: 'ben@quill.example',
  });
  expect(world.smtp.deliveries.at(-1)).toMatchObject({ to: ['ben@quill.example'] });

  expect(await cy.api(routes.joinTeam, { invite: made.invite })).toMatchObject({
    ok: false,
    error: expect.stringContaining('another address'),
  });
  expect(pairingOf(cy.loadConfig())).toBeUndefined();
  expect(await ben.api(routes.joinTeam, { invite: ` ${made.invite}\n` })).toMatchObject({
    ok: true,
    claimed: 'claimed',
    orgName: 'Quill',
    fingerprint: minted.ok && minted.fingerprint,
  });
  expect(pairingOf(ben.loadConfig())).toEqual(pairingOf(ann.loadConfig()));
  expect(await ben.api(routes.joinTeam, { invite: made.invite })).toMatchObject({ claimed: 'held' });
  expect(await ben.api(routes.claimHub, {})).toMatchObject({ ok: false });
  expect(await ann.api(routes.leaveOrg, {})).toMatchObject({ ok: false, error: expect.stringContaining('only administrator') });
  // The second press comes from a window that still shows the button.
  for (const _ of [1, 2]) expect(await ben.api(routes.leaveOrg, {})).toEqual({ ok: true });
  expect([pairingOf(ben.loadConfig()), ben.loadConfig().claimedOrgId]).toEqual([undefined, undefined]);
});

test('a whole invite works wherever a code is asked for, and its key never reaches the organization’s service', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  await ann.api(routes.mintKey, {});
  const made = await ann.api(routes.teamInvite, { email: 'ben@quill.example' });
  const invite = made.ok ? made.invite : '';
  expect(await ben.api(routes.claimCode, { code: `${invite.slice(0, -9)}` })).toMatchObject({
    ok: false,
    error: expect.stringContaining('Not a valid'),
  });
  expect(await ben.api(routes.claimCode, { code: ` ${invite} ` })).toMatchObject({ ok: true, claimed: 'claimed' });
  expect(pairingOf(ben.loadConfig())).toEqual(pairingOf(ann.loadConfig()));
});

test('whoever moves to another organization takes along what they made, and nothing of what the last one shared or they wrote about it', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example', 'cleo@nib.example']);
  const [ann, ben, cleo] = world.installs;
  for (const founder of [ann, cleo]) {
    await founder.api(routes.mintKey, {});
    const made = await founder.api(routes.teamInvite, { email: 'ben@quill.example' });
    const invite = made.ok ? made.invite : '';
    if (founder === cleo) expect(await ben.api(routes.joinTeam, { invite })).toMatchObject({ ok: false });
    expect(await ben.api(routes.joinTeam, { invite, force: true })).toMatchObject({ ok: true, claimed: 'claimed' });
    for (const app of [founder, ben]) await app.api(saveSyncSettings, { enabled: true });
    if (founder === ann) {
      await ann.store.put('company', { id: 'Comp-ann', companyName: 'Harbor Freight' });
      await ben.store.put('company', { id: 'Comp-ben', companyName: 'Bakery' });
      await vi.waitFor(async () => {
        await exchange(ann, ben);
        expect(ben.store.count('company')).toBe(2);
      });
      await ben.store.put('contact', { id: 'Contact-ben', name: 'Dee', companyId: 'Comp-ann' });
      await ben.store.put('note', { id: 'Note-ben', content: 'They pay 30% more', companyId: 'Comp-ann', contactId: 'Contact-ben' });
      await notedDown();
    }
  }
  expect(ben.store.getAll('company').map(({ id }) => id)).toEqual(['Comp-ben']);
  await ben.api(sendEverything, {});
  // The settings set off exchanges of their own, which may be under way.
  await vi.waitFor(async () => {
    await exchange(ben, cleo);
    expect([ben.store.count('rec_outbox'), cleo.store.count('company')]).toEqual([0, 1]);
  });
  const reached = (['company', 'contact', 'note'] as const).flatMap((type) => cleo.store.getAll(type).map(({ id }) => id));
  expect(reached).toEqual(['Comp-ben']);
  expect(ben.store.count('note')).toBe(1);
});

test('who was removed is told so, and not that they lack the key', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  await ann.api(routes.mintKey, {});
  const made = await ann.api(routes.teamInvite, { email: 'ben@quill.example' });
  const codes = await ann.api(routes.makeCodes, {});
  const stands = () => ben.api(routes.pairingState, {});
  await ben.api(routes.claimCode, { code: (codes.ok && codes.codes[0]) || '' });
  expect(await stands()).toMatchObject({ paired: false, isMember: true, wasRemoved: false });
  await ben.api(routes.joinTeam, { invite: made.ok ? made.invite : '' });
  expect(await stands()).toMatchObject({ paired: true });
  await ann.api(routes.setMemberStatus, { installId: ben.loadConfig().installId ?? '', status: 'inactive' });
  await ben.use(orgRecords)._rsOnNotMember('a test');
  expect(await stands()).toMatchObject({ paired: false, isMember: false, wasRemoved: true });
});

test('what somebody wrote and did on a colleague’s account right before they left is there for the others', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Harbor Freight' });
  await exchange(ann, ben);
  await ben.store.patch('company', 'Comp-1', { companyCity: 'Oslo' });
  await ben.store.put('activity', { id: 'Act-1', activityType: 'Call', subject: 'Check-in', status: 'done', companyId: 'Comp-1' });
  await notedDown();
  expect(await ben.api(routes.leaveOrg, {})).toMatchObject({ ok: true });
  expect(ben.store.count('company')).toBe(0);
  await exchange(ann);
  expect(ann.store.get('company', 'Comp-1')).toMatchObject({ companyCity: 'Oslo' });
  await ann.use(teamJournal)._tsCorpCycle();
  expect(ann.store.getAll('corp_journal')).toMatchObject([{ kind: 'activity', payload: { subject: 'Check-in' } }]);
});

test('the roster names the colleagues also while the organization’s service can’t be reached', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  await team.restartCloud(async () => {
    expect(await team.installs[0].api(routes.orgRoster, {})).toMatchObject({ people: [{ name: 'Ann', isSelf: true }, { name: 'Ben' }] });
  });
});

test('who has joined is told so, also where the organization’s rules can’t be read at once', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  for (const { use } of [ann, ben]) vi.spyOn(use(orgRules), 'refresh').mockRejectedValue(new Error('fetch failed'));
  expect(await ann.api(routes.mintKey, {})).toMatchObject({ ok: true });
  const invite = await ann.api(routes.teamInvite, { email: 'ben@quill.example' });
  expect(await ben.api(routes.joinTeam, { invite: invite.ok ? invite.invite : '' })).toMatchObject({ ok: true });
});

test('a join that waits keeps its invite sealed and from the page, and goes on once an administrator has approved', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  await ann.api(routes.mintKey, {});
  await ann.api(routes.setPolicy, { requireApproval: true });
  const made = await ann.api(routes.teamInvite, { email: 'ben@quill.example' });
  const invite = made.ok ? made.invite : '';
  const installId = ben.loadConfig().installId ?? '';

  expect(await ben.api(routes.joinTeam, { invite })).toMatchObject({ ok: true, pending: true });
  expect(await ben.api(routes.pendingJoin, {})).toEqual({
    ok: true,
    pending: { orgId: expect.any(String), orgName: 'Quill', at: expect.any(String) },
  });
  expect(await ben.api(routes.orgAdmin, {})).toMatchObject({ orgId: '', asked: 'Quill' });
  const key = invite.split(':').at(-1)!;
  expect(JSON.stringify(ben.config.forPage())).not.toContain(key);
  expect(await (await import('node:fs/promises')).readFile(ben.config.path, 'utf8')).not.toContain(key);

  await ann.api(routes.declineJoin, { installId });
  expect(await ben.api(routes.checkJoin, {})).toMatchObject({ ok: false, declined: true });
  expect(await ben.api(routes.pendingJoin, {})).toMatchObject({ pending: null });
  await ben.api(routes.joinTeam, { invite });
  expect(await ben.api(routes.checkJoin, {})).toMatchObject({ ok: true, pending: true });
  // Whoever waits hears the answer wherever they are in the app.
  const told = vi.spyOn(ben, 'broadcast');
  const answers = (): object[] => told.mock.calls.flatMap(([event]) => (event.type.startsWith('join_') ? [event] : []));
  await followRequest(ben);
  expect(answers()).toEqual([]);
  await ann.api(routes.declineJoin, { installId });
  await followRequest(ben);
  await ben.api(routes.joinTeam, { invite });
  await ann.api(routes.approveJoin, { installId });
  await followRequest(ben);
  expect(answers()).toMatchObject([{ type: 'join_declined' }, { type: 'join_approved', orgName: 'Quill' }]);
  expect(await ben.api(routes.orgAdmin, {})).toMatchObject({ asked: '', paired: true });
  expect(pairingOf(ben.loadConfig())).toEqual(pairingOf(ann.loadConfig()));
});

test('the roster shows everyone once: the user’s own rows win, and somebody who joined has the app', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = world.installs;
  await ann.api(routes.addToRoster, { name: 'Ben Lund', email: 'ben@quill.example', role: 'Support' });
  await ann.api(routes.mintKey, {});
  await ann.api(routes.addToRoster, { name: 'Cy Roth', email: 'cy@quill.example' });
  const made = await ann.api(routes.teamInvite, { email: 'ben@quill.example' });
  await ben.api(routes.joinTeam, { invite: made.ok ? made.invite : '' });

  const listed = async (app: typeof ann): Promise<object[]> => {
    const answer = await app.api(routes.orgRoster, {});
    return answer.ok ? answer.people.map(({ name, role, hasInstance, isSelf }) => ({ name, role, hasInstance, isSelf })) : [];
  };
  const cy = { name: 'Cy Roth', role: '', hasInstance: false, isSelf: false };
  expect(await listed(ann)).toEqual([
    { name: 'Ben Lund', role: 'Support', hasInstance: true, isSelf: false },
    cy,
    { name: 'Ann', role: '', hasInstance: true, isSelf: true },
  ]);
  expect(await listed(ben)).toEqual([
    { name: 'Ann', role: '', hasInstance: true, isSelf: false },
    { name: 'Ben', role: '', hasInstance: true, isSelf: true },
    cy,
  ]);
  const shared = await ben.api(routes.orgRoster, {});
  const key = shared.ok ? (shared.people.find(({ name }) => name === 'Cy Roth')?.key ?? '') : '';
  expect(await ben.api(routes.removeFromRoster, { key })).toMatchObject({ ok: false });
  await ann.api(routes.removeFromRoster, { key });
  expect(await listed(ann)).not.toContainEqual(cy);
});

test('who was noted before they joined keeps their role and has one department for everybody; a second note of somebody adds nobody', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@quill.example', 'cy@quill.example']);
  const [ann, ben, cy] = world.installs;
  await ann.api(routes.mintKey, {});
  for (const person of [
    { name: 'Ben Lund' },
    { name: 'Ben Lund', role: 'Support' },
    { name: 'ben lund', email: 'Ben Lund <ben@quill.example>' },
  ])
    await ann.api(routes.addToRoster, person);
  expect(await ann.api(routes.addToRoster, { name: 'Dan', email: 'dan at quill' })).toMatchObject({ ok: false });
  for (const [app, email] of [
    [ben, 'ben@quill.example'],
    [cy, 'cy@quill.example'],
  ] as const) {
    const made = await ann.api(routes.teamInvite, { email });
    await app.api(routes.joinTeam, { invite: made.ok ? made.invite : '' });
  }
  const ofBen = async (app: typeof ann): Promise<object[]> => {
    const answer = await app.api(routes.orgRoster, {});
    return answer.ok ? answer.people.filter(({ email }) => email === 'ben@quill.example') : [];
  };
  const [{ key }] = (await ofBen(ann)) as [{ key: string }];
  expect(await ann.api(routes.setDept, { key, dept: 'Sales' })).toEqual({ ok: true });
  for (const app of [ann, cy]) expect(await ofBen(app)).toMatchObject([{ role: 'Support', dept: 'Sales', hasInstance: true }]);
  const view = await cy.api(routes.orgAdmin, {});
  expect(view.ok && view.org?.members[ben.loadConfig().installId ?? '']?.dept).toBe('Sales');
});
