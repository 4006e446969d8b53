import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { quickFilters } from '#book/records/shared/quick-filters.ts';
import { features } from '#features.server.ts';
import { memberMail } from '#insight/reports/shared/activity.ts';
import { teammates } from '#team/sync/server/door.ts';
import { exchange, startTeam } from '../../../../services/cloud/testing-team.ts';
import { changeTeam, readdressMember, renameSelf } from './account-team.ts';
import { addTeamMember, changeAccountTeam, membersFromLog, teamNames } from '../shared/account-team.ts';
import { setMemberStatus } from '../shared/routes.ts';

test('an account’s team keeps the names it had as a text, has nobody twice and at most one owner', async () => {
  const app = await startTestApp(features);
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik', accountTeam: 'Elin Berg, Idris Kahn' as never, nam: 'Elin Berg' });
  await app.store.put('contact', { id: 'Cont-1', companyId: 'Comp-1', email: 'buyer@marsvik.example', nam: 'Cy Roth' });
  const of = { entityType: 'company', entityId: 'Comp-1' };
  const added = await app.api(changeAccountTeam, { ...of, op: 'add', member: { name: 'Ann Lee', email: 'ann@quill.example' } });
  expect(added.ok && added.accountTeam.map(({ name }) => name)).toEqual(['Elin Berg', 'Idris Kahn', 'Ann Lee']);
  // As a mail program copies an address.
  await app.api(addTeamMember, { companyId: 'Comp-1', name: 'Ann', email: 'Ann Lee <ANN@quill.example>', role: 'Sales' });
  // Who was known by name alone is found by it, and has an address from then on.
  const elin = { name: 'Elin Berg', email: 'elin@quill.example' };
  await app.api(changeAccountTeam, { ...of, op: 'add', member: elin });
  const namesake = await app.api(changeAccountTeam, { ...of, op: 'add', member: { ...elin, email: 'elin.b@quill.example' } });
  expect(namesake).toMatchObject({ accountTeam: [elin, { name: 'Idris Kahn' }, { name: 'Ann Lee' }, { email: 'elin.b@quill.example' }] });
  await app.api(changeAccountTeam, { ...of, op: 'remove', memberId: (namesake.ok && namesake.accountTeam[3]?.id) || '' });
  await app.api(changeAccountTeam, { ...of, op: 'owner', memberId: 'Elin Berg' });
  const owned = await app.api(changeAccountTeam, { ...of, op: 'owner', memberId: (added.ok && added.accountTeam[2]?.id) || '' });
  expect(owned).toMatchObject({
    accountTeam: [{ name: 'Elin Berg' }, { name: 'Idris Kahn' }, { name: 'Ann Lee', role: 'Sales', isOwner: true }],
  });
  expect(owned.ok && owned.accountTeam.filter(({ isOwner }) => isOwner)).toHaveLength(1);
  // The list of companies offers the user those that they own.
  await app.saveConfig({ userName: 'Ann Lee' });
  expect(await app.api(quickFilters, { type: 'company' })).toMatchObject({ chips: [{ label: 'Mine', n: 1 }] });
  expect(await app.api(membersFromLog, { companyId: 'Comp-1' })).toEqual({ ok: true, members: 1 });
  await app.api(changeAccountTeam, { ...of, op: 'remove', memberId: 'Idris Kahn' });
  expect(await app.api(teamNames, {})).toEqual({ ok: true, members: ['Ann Lee', 'Cy Roth', 'Elin Berg'] });
  // Whoever knows an account by its id alone takes a partner for a company.
  await app.store.put('partner', { id: 'Part-1', name: 'Orr Trading' });
  const ofPartner = { entityType: 'company', entityId: 'Part-1', op: 'add' as const, member: { name: 'Ann Lee' } };
  expect(await app.api(changeAccountTeam, ofPartner)).toMatchObject({ ok: true });
  await app.store.put('contact', { id: 'Cont-2', partnerId: 'Part-1', nam: 'Dee Orr' });
  expect(await app.api(membersFromLog, { companyId: 'Part-1' })).toEqual({ ok: true, members: 1 });
  expect(app.store.get('partner', 'Part-1')).toMatchObject({ accountTeam: [{ name: 'Ann Lee' }, { name: 'Dee Orr' }] });
  expect(await app.api(teamNames, {})).toMatchObject({ members: ['Ann Lee', 'Cy Roth', 'Dee Orr', 'Elin Berg'] });
  for (const wrong of [
    { ...of, op: 'add' as const, member: { role: 'x' } },
    { ...of, op: 'add' as const, member: { name: 'Dan', email: 'dan at quill' } },
    { ...of, op: 'remove' as const, memberId: 'gone' },
    { entityType: 'company', entityId: 'Comp-9', op: 'clear-owner' as const },
  ])
    expect(await app.api(changeAccountTeam, wrong)).toMatchObject({ ok: false });

  const mail = { contactId: 'Cont-1', companyId: 'Comp-1', subject: 'Hello' };
  await app.store.put('email_send', { id: 'es-1', ...mail, to: 'buyer@marsvik.example', sentAt: '2026-02-03T09:00:00Z' });
  await app.store.put('email', { id: 'em-1', ...mail, from: 'buyer@marsvik.example', direction: 'inbound', date: '2026-02-04T09:00:00Z' });
  expect(await app.api(memberMail, { member: 'ànn lee' })).toMatchObject({
    accounts: [
      { name: 'Marsvik', sent: 1, received: 1, lastAt: '2026-02-04T09:00:00Z' },
      { name: 'Orr Trading', sent: 0 },
    ],
    totals: { sent: 1, received: 1 },
  });
  await app.close();
});

test('a colleague who takes over an account by name is on its team with their address', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [{ store, use }] = team.installs;
  await use(teammates).members(true);
  const accountTeam = [{ name: 'Cleo', email: 'cleo@quill.example', isOwner: true }];
  await store.put('company', { id: 'Comp-1', companyName: 'Marsvik', accountOwner: 'Cleo', accountTeam });
  await store.patch('company', 'Comp-1', { nam: 'Ben' });
  expect(store.get('company', 'Comp-1')?.accountTeam).toMatchObject([
    { name: 'Cleo' },
    { name: 'Ben', email: 'ben@quill.example', isOwner: true },
  ]);
  // The account has no team yet.
  await store.put('company', { id: 'Comp-2', companyName: 'Isfjord' });
  for (const typed of ['ben', 'BEN@quill.example']) {
    await store.patch('company', 'Comp-2', { accountOwner: typed });
    expect(store.get('company', 'Comp-2')?.accountOwner).toBe('Ben');
    await store.patch('company', 'Comp-2', { accountOwner: '' });
  }
  // A deal that is handed over alone stands with the others of theirs on the board.
  await store.put('opportunity', { id: 'Oppo-1', name: 'Twelve loggers', companyId: 'Comp-2', owner: 'Ann' });
  await store.patch('opportunity', 'Oppo-1', { owner: 'ben' });
  expect(store.get('opportunity', 'Oppo-1')?.owner).toBe('Ben');
});

test('who left the organization is off an account’s team once a colleague takes it over', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'cy@quill.example']);
  const [ann, ben] = team.installs;
  const left = { name: 'Ben', email: 'ben@quill.example', isOwner: true };
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Marsvik', accountOwner: 'Ben', accountTeam: [left, { name: 'Dee' }] });
  await ann.api(setMemberStatus, { installId: ben.loadConfig().installId!, status: 'inactive' });
  await ann.use(teammates).members(true);
  await ann.store.patch('company', 'Comp-1', { accountOwner: 'Cy' });
  expect(ann.store.get('company', 'Comp-1')?.accountTeam).toMatchObject([{ name: 'Dee' }, { name: 'Cy', isOwner: true }]);
});

test('whoever is on the roster is one person, also where a list has the last name first', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({
    localOrgRoster: [{ key: 'p1', name: 'Hans Müller', email: 'hans@quill.example', role: '', phone: '', city: '', state: '', dept: '' }],
  });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik', accountTeam: 'Eva König, Müller, Hans' as never });
  expect(app.store.get('company', 'Comp-1')).toMatchObject({ accountTeam: [{ name: 'Eva König' }, { name: 'Hans Müller' }] });
  await app.store.put('company', { id: 'Comp-2', companyName: 'Isfjord', accountTeam: 'Dana, Tom' as never, nam: 'Müller, Hans' });
  expect(app.store.get('company', 'Comp-2')).toMatchObject({
    accountOwner: 'Hans Müller',
    accountTeam: [{ name: 'Dana' }, { name: 'Tom' }, { name: 'Hans Müller', isOwner: true }],
  });
  await app.store.put('company', { id: 'Comp-3', companyName: 'Nordfrost', accountOwner: 'Müller, Hans' });
  expect(app.store.get('company', 'Comp-3')).toMatchObject({ accountOwner: 'Hans Müller' });
  // Who moves in with a list may give their name only later.
  await app.store.put('company', { id: 'Comp-4', companyName: 'Altona', accountOwner: 'Petersen, Jana' });
  await app.saveConfig({ userName: 'Jana Petersen' });
  await expect.poll(() => app.store.get('company', 'Comp-4')?.accountOwner).toBe('Jana Petersen');
  await app.close();
});

test('an edit of an account leaves its team to a colleague who changed that meanwhile', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  await ann.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  await exchange(ann, ben);
  // As it stood before owners had an address there.
  const older = JSON.stringify([{ name: 'Ben', isOwner: true }]);
  for (const { store } of [ann, ben])
    store.rawRun(`UPDATE company SET data = json_set(data, '$.accountTeam', json(?), '$.accountOwner', 'Ben')`, [older]);
  await changeTeam(ben, 'company', 'Comp-1', { op: 'add', member: { name: 'Cy' } });
  await ann.store.patch('company', 'Comp-1', { companyPhone: '555 1234' });
  for (const _ of [1, 2]) await exchange(ann, ben);
  for (const { store } of [ann, ben])
    expect(store.get('company', 'Comp-1')).toMatchObject({ accountTeam: [{ name: 'Ben' }, { name: 'Cy' }] });
});

test('whoever has another name owns their accounts under it', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ userEmail: 'cleo@quill.example', userName: 'Cleo Marsh' });
  const accountTeam = [
    { id: 'a', name: 'Cleo Marsh', email: 'cleo@quill.example', isOwner: true },
    { id: 'b', name: 'Cleo Marsh', email: 'another@quill.example' },
  ];
  await app.store.put('company', { id: 'Comp-1', companyName: 'Marsvik', accountOwner: 'Cleo Marsh', accountTeam });
  await app.store.put('partner', { id: 'Part-1', name: 'Orr Trading', accountTeam });
  await app.saveConfig({ userName: 'Cleo Ashe' });
  await renameSelf(app);
  await readdressMember(app, { from: 'cleo@quill.example', to: 'cleo@ashe.example' });
  expect(app.store.get('partner', 'Part-1')?.['accountTeam']).toMatchObject([
    { name: 'Cleo Ashe', email: 'cleo@ashe.example' },
    { name: 'Cleo Marsh' },
  ]);
  expect(app.store.get('company', 'Comp-1')).toMatchObject({
    accountOwner: 'Cleo Ashe',
    accountTeam: [{ name: 'Cleo Ashe' }, { name: 'Cleo Marsh' }],
  });
  await app.close();
});
