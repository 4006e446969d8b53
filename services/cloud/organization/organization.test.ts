import { expect, test } from 'vitest';
import type { JoinAnswer, OrgStanding } from '#team/organization/shared/organization.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { startWorld, type World } from '../testing.ts';

type Said = { ok: boolean; error?: string; codes?: string[]; joinCode?: string } & Partial<JoinAnswer> & OrgStanding;

const people = ['ann@quill.example', 'ben@quill.example', 'cy@quill.example'] as const;

function asking({ installs, post }: World<typeof people>): (who: number, op: string, args?: object) => Promise<Said> {
  return (who, op, args) => {
    const { userEmail: email, installId, appToken: token, userName: name } = installs[who]!.loadConfig();
    return post<Said>(cloudPaths.organizationUrl, { op, email, installId, token, name, ...args });
  };
}

test('an invite admits one address, once and for its days; members see the organization, and only administrators its codes', async () => {
  await using world = await startWorld([], people);
  const ask = asking(world);
  const { orgId } = await ask(0, 'found', { organization: 'Quill' });
  const [code] = (await ask(0, 'invite', { orgId, forEmail: people[1] })).codes ?? [];

  expect(await ask(2, 'join', { code, orgId })).toMatchObject({ ok: false, error: expect.stringContaining('another address') });
  expect(await ask(1, 'get', { orgId })).toEqual({ ok: true, notMember: true });
  expect(await ask(1, 'join', { code, orgId })).toMatchObject({ ok: true, claimed: 'claimed', orgName: 'Quill' });
  expect(await ask(1, 'join', { code, orgId })).toMatchObject({ ok: true, claimed: 'held' });
  expect(await ask(2, 'join', { code, orgId })).toMatchObject({ ok: false });

  await ask(1, 'orgSecGet', { orgId, device: { disk: 'on', appLock: true } });
  const [seenByAnn, seenByBen] = [await ask(0, 'get', { orgId }), await ask(1, 'get', { orgId })];
  expect(Object.values(seenByBen.org?.members ?? {}).map(({ name, admin }) => [name, admin])).toEqual([
    ['Ann', true],
    ['Ben', false],
  ]);
  expect(seenByAnn.org?.invites).toMatchObject({ [code ?? '']: { status: 'claimed' } });
  expect([seenByAnn, seenByBen].map(({ org }) => Object.keys(org?.seen ?? {}))).toEqual([[world.installs[1].loadConfig().installId], []]);
  expect(seenByBen).toMatchObject({ isAdmin: false, org: { invites: {}, joinCode: '' } });
  for (const op of ['invite', 'rotateCode', 'claimHub'])
    expect(await ask(1, op, { orgId })).toMatchObject({ ok: false, error: expect.stringContaining('administrator') });

  const [late] = (await ask(0, 'invite', { orgId, forEmail: people[2] })).codes ?? [];
  world.cloud.now = () => Date.now() + 15 * 86_400_000;
  expect(await ask(2, 'join', { code: late })).toMatchObject({ ok: false, error: expect.stringContaining('run out') });
});

test('a join that needs approval waits, is told of a refusal once, and leaves its invite open for another try', async () => {
  await using world = await startWorld([], people);
  const ask = asking(world);
  const { orgId } = await ask(0, 'found', { organization: 'Quill' });
  await ask(0, 'orgPolicySet', { orgId, requireApproval: true });
  const [code] = (await ask(0, 'invite', { orgId, forEmail: people[1] })).codes ?? [];
  const memberInstallId = world.installs[1].loadConfig().installId;

  expect(await ask(1, 'join', { code })).toMatchObject({ ok: true, pending: true });
  expect(await ask(1, 'join', { code, again: true })).toMatchObject({ ok: true, pending: true });
  expect(await ask(1, 'get', { orgId })).toMatchObject({ notMember: true });
  await ask(0, 'decide', { orgId, memberInstallId, approve: false });
  expect(await ask(1, 'join', { code, again: true })).toMatchObject({ ok: false, declined: true, error: expect.stringContaining('Quill') });
  expect(await ask(1, 'join', { code })).toMatchObject({ ok: true, pending: true });
  await ask(0, 'decide', { orgId, memberInstallId, approve: true });
  expect(await ask(1, 'join', { code, again: true })).toMatchObject({ ok: true, claimed: 'held' });
});

test('a request outlives the shared code that it was made by, and gives way to one with another code', async () => {
  await using world = await startWorld([], people);
  const ask = asking(world);
  const { orgId } = await ask(0, 'found', { organization: 'Quill' });
  const { joinCode } = await ask(0, 'rotateCode', { orgId });
  await ask(0, 'orgPolicySet', { orgId, joinOpen: true, requireApproval: true });
  const pending = { ok: true, pending: true };
  for (const who of [1, 2]) expect(await ask(who, 'join', { code: joinCode })).toMatchObject(pending);
  await ask(0, 'rotateCode', { orgId });
  expect(await ask(1, 'join', { code: joinCode, orgId, again: true })).toMatchObject(pending);
  await ask(0, 'decide', { orgId, memberInstallId: world.installs[1].loadConfig().installId, approve: true });
  expect(await ask(1, 'join', { code: joinCode, orgId, again: true })).toMatchObject({ ok: true, claimed: 'held' });

  const { codes = [] } = await ask(0, 'invite', { orgId, count: 2 });
  for (const code of codes) expect(await ask(2, 'join', { code })).toMatchObject(pending);
  const { org } = await ask(0, 'get', { orgId });
  expect(Object.values(org?.pending ?? {})).toMatchObject([{ invite: codes[1] }]);
  expect(codes.map((code) => org?.invites[code]?.status)).toEqual(['open', 'pending']);

  // Approved after all, it would take them out of the organization that they have joined since.
  await ask(2, 'found', { organization: 'Nib' });
  const memberInstallId = world.installs[2].loadConfig().installId;
  expect(await ask(0, 'decide', { orgId, memberInstallId, approve: true })).toMatchObject({ ok: false });
});

test('the shared code works while it is open; who was deactivated needs an invite, and the only administrator stays', async () => {
  await using world = await startWorld([], people);
  const ask = asking(world);
  const { orgId } = await ask(0, 'found', { organization: 'Quill' });
  const { joinCode: code } = await ask(0, 'rotateCode', { orgId });
  expect(await ask(1, 'join', { code })).toMatchObject({ ok: false });
  await ask(0, 'orgPolicySet', { orgId, joinOpen: true });
  expect(await ask(1, 'join', { code: code?.toLowerCase().replaceAll('-', ' ') })).toMatchObject({ ok: true, claimed: 'claimed' });
  await ask(0, 'setMemberStatus', { orgId, memberInstallId: world.installs[1].loadConfig().installId, status: 'inactive' });
  expect(await ask(1, 'get', { orgId })).toEqual({ ok: true, notMember: true });
  expect(await ask(1, 'join', { code })).toMatchObject({ ok: false, error: expect.stringContaining('deactivated') });
  // Another computer makes nobody else of them.
  world.cloud.db.prepare("UPDATE organization_members SET installId = 'Before' WHERE status = 'inactive'").run();
  expect(await ask(1, 'join', { code })).toMatchObject({ ok: false, error: expect.stringContaining('deactivated') });
  // Who merely lost one goes on at the next.
  world.cloud.db
    .prepare("INSERT INTO organization_lost (orgId, installId, name, email, by, at, nonce) VALUES (?, 'Before', '', '', '', 0, '')")
    .run(orgId);
  expect(await ask(1, 'join', { code })).toMatchObject({ ok: true, claimed: 'claimed' });
  expect(await ask(0, 'leave', { orgId })).toMatchObject({ ok: false, error: expect.stringContaining('only administrator') });
  const { orgId: other } = await ask(2, 'found', { organization: 'Nib' });
  await ask(2, 'join', { code });
  expect(await ask(2, 'get', { orgId: other })).toMatchObject({ ok: false });
});

test('somebody who was deactivated and works for another organization loses neither their computer nor their pages to the first', async () => {
  await using world = await startWorld([], people);
  const ask = asking(world);
  const { orgId } = await ask(0, 'found', { organization: 'Quill' });
  const { joinCode: code } = await ask(0, 'rotateCode', { orgId });
  await ask(0, 'orgPolicySet', { orgId, joinOpen: true });
  for (const who of [1, 2]) await ask(who, 'join', { code });
  const [, ben, cy] = world.installs.map((install) => install.loadConfig().installId);
  for (const memberInstallId of [ben, cy]) await ask(0, 'setMemberStatus', { orgId, memberInstallId, status: 'inactive' });
  await ask(1, 'found', { organization: 'Nib' });
  const marked = [await ask(0, 'orgLostDevice', { orgId, lost: ben }), await ask(0, 'orgLostDevice', { orgId, lost: cy })];
  expect(marked).toEqual([{ ok: true, kept: true }, { ok: true }]);
  expect([await ask(1, 'installWipeCheck'), await ask(2, 'installWipeCheck')]).toMatchObject([{ wipe: false }, { wipe: true }]);

  const atRooms = (who: number, op: string, sent: object): Promise<Said & { room?: string }> => {
    const { userEmail: email, installId, appToken: token } = world.installs[who]!.loadConfig();
    return world.post(cloudPaths.transportProxyUrl, { op, email, installId, token, ...sent });
  };
  const handTo = world.installs[0].loadConfig().installId;
  const takenOver = [];
  for (const [who, lost] of [ben, cy].entries()) {
    const { room } = await atRooms(who + 1, 'roomPublish', { payload: { title: 'For a customer' } });
    await ask(0, 'orgLostDevice', { orgId, lost, handTo });
    takenOver.push((await atRooms(0, 'roomTakeOver', { room })).ok);
  }
  expect(takenOver).toEqual([false, true]);
});

test('an install id is no proof: whoever verified another address is not its member', async () => {
  await using world = await startWorld([], people);
  const ask = asking(world);
  const { orgId } = await ask(0, 'found', { organization: 'Quill' });
  const { installId = '' } = world.installs[0].loadConfig();
  const token = world.cloud.callers.issue({ email: people[2], installId });
  const said = await world.post<Said>(cloudPaths.organizationUrl, { op: 'get', orgId, email: people[2], installId, token });
  expect(said).toMatchObject({ ok: false });
  expect(said.org).toBeUndefined();
});

test('a seat that somebody took under another’s install id gives no order to that computer, and loses it nothing', async () => {
  await using world = await startWorld([], people);
  const ask = asking(world);
  const { cloud } = world;
  // Ann has a company of her own and waits to be let into Ben's; Cy knows her install id.
  const [ann, cy] = [world.installs[0].loadConfig(), world.installs[2].loadConfig()];
  const { orgId: bens } = await ask(1, 'found', { organization: 'Nib' });
  await ask(1, 'orgPolicySet', { orgId: bens, requireApproval: true });
  const [code] = (await ask(1, 'invite', { orgId: bens, forEmail: people[0] })).codes ?? [];
  expect(await ask(0, 'join', { code })).toMatchObject({ pending: true });
  await world.post(cloudPaths.transportProxyUrl, {
    op: 'deviceBundlePush',
    email: people[0],
    installId: ann.installId,
    token: ann.appToken,
    bundle: { data: 'sealed' },
  });

  const { installId: lost = '' } = ann;
  const squatter = { email: 'cy@other.example', installId: lost };
  const proof = { ...squatter, token: cloud.callers.issue(squatter), name: 'Cy' };
  const { orgId } = await ask(2, 'found', { organization: 'Trap' });
  await ask(2, 'orgSecSet', { orgId, security: { offboard: 'erase' } });
  const [trap] = (await ask(2, 'invite', { orgId, forEmail: squatter.email })).codes ?? [];
  expect(await world.post(cloudPaths.organizationUrl, { op: 'join', ...proof, code: trap })).toMatchObject({ claimed: 'claimed' });
  expect(await ask(2, 'setMemberStatus', { orgId, memberInstallId: lost, status: 'inactive' })).toMatchObject({ ok: true });
  expect(await ask(0, 'installOffboardCheck')).toEqual({ ok: true, offboard: false });
  expect(await ask(2, 'orgLostDevice', { orgId, lost, handTo: cy.installId })).toMatchObject({ ok: true });
  expect(await ask(0, 'installWipeCheck')).toEqual({ ok: true, wipe: false, offboard: { offboard: false } });
  expect(await ask(0, 'join', { code, again: true })).toMatchObject({ pending: true });
  expect(cloud.db.prepare('SELECT email FROM transport_bundles').pluck().all()).toEqual([people[0]]);

  // Her own organization's order reaches her, also once she has another address.
  await ask(1, 'decide', { orgId: bens, memberInstallId: lost, approve: true });
  expect(await ask(1, 'orgLostDevice', { orgId: bens, lost })).toEqual({ ok: true });
  expect(await ask(0, 'installWipeCheck')).toMatchObject({ wipe: true, orgName: 'Nib' });
  cloud.db.prepare('INSERT INTO transport_moved VALUES (?, ?, ?)').run('ann@nib.example', lost, people[0]);
  cloud.callers.issue({ email: 'ann@nib.example', installId: lost });
  expect(await ask(0, 'installWipeCheck', { email: 'ann@nib.example' })).toMatchObject({ wipe: true, orgName: 'Nib' });
});

test('a manager takes people of no team into their own, and moves nobody out of another’s', async () => {
  await using world = await startWorld([], people);
  const ask = asking(world);
  const { orgId } = await ask(0, 'found', { organization: 'Quill' });
  const [ann = '', ben = '', cy = ''] = world.installs.map((app) => app.loadConfig().installId);
  for (const who of [1, 2]) await ask(who, 'join', { code: (await ask(0, 'invite', { orgId, forEmail: people[who] })).codes?.[0] });

  const report = (who: number, memberInstallId: string, managerInstallId: string): Promise<Said> =>
    ask(who, 'setReportsTo', { orgId, memberInstallId, managerInstallId });
  expect(await report(1, cy, ben)).toMatchObject({ ok: false });
  await ask(0, 'setTeam', { orgId, managerInstallId: ben, of: [ann] });
  expect(await report(1, cy, ben)).toMatchObject({ ok: true });
  expect((await ask(2, 'get', { orgId })).org).toMatchObject({ teams: { [ben]: [ann, cy] }, members: { [cy]: { reportsTo: ben } } });
  await report(0, cy, ann);
  await ask(0, 'setTeam', { orgId, managerInstallId: ben, of: null });
  expect(await report(1, cy, ben)).toMatchObject({ ok: false });
});

test('who works at two computers reports to one manager with both', async () => {
  await using world = await startWorld([], people);
  const ask = asking(world);
  const { orgId } = await ask(0, 'found', { organization: 'Quill' });
  const [ann = '', ben = '', cy = ''] = world.installs.map((app) => app.loadConfig().installId);
  for (const who of [1, 2]) await ask(who, 'join', { code: (await ask(0, 'invite', { orgId, forEmail: people[who] })).codes?.[0] });
  await ask(0, 'setTeam', { orgId, managerInstallId: ben, of: [cy] });
  const token = world.cloud.callers.issue({ email: people[2], installId: 'laptop' });
  await world.post(cloudPaths.organizationUrl, { op: 'addComputer', orgId, email: people[2], installId: 'laptop', token });
  // Also one that they got only later.
  expect((await ask(0, 'get', { orgId })).org?.teams).toEqual({ [ben]: [cy, 'laptop'] });
  for (const managerInstallId of [ben, ann]) await ask(0, 'setReportsTo', { orgId, memberInstallId: cy, managerInstallId });
  expect(await ask(2, 'setDept', { orgId, memberInstallId: 'laptop', dept: 'Sales' })).toMatchObject({ ok: true });
  const { org } = await ask(0, 'get', { orgId });
  expect(org?.teams).toEqual({ [ann]: [cy, 'laptop'] });
  for (const id of [cy, 'laptop']) expect(org?.members[id]).toMatchObject({ reportsTo: ann, dept: 'Sales' });
});
