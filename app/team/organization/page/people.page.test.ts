import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { serve } from '#core/page/testing.ts';
import type { OrgInvite, OrgMember } from '../shared/organization.ts';
import type { RosterPerson } from '../shared/routes.ts';

const person = (key: string): RosterPerson => {
  const none = { installId: '', email: '', role: '', phone: '', city: '', state: '', dept: '', reportsTo: '' };
  return { ...none, key, name: key, hasInstance: false, isSelf: false, source: 'org' };
};
const people = [person('Ann'), person('Ben')];
const { answers } = serve({
  'GET /api/org/roster': { ok: true, orgId: 'org', people },
  '/api/org/roster/dept': { ok: true },
});
expose({ _ldRenderLost: async () => {}, _ldBtn: () => html``, _rsBootStatus: async () => {}, _rsPanelRender: async () => {} });
await import('./second-half.ts');

test('the next department can be typed while the last one is saved', async () => {
  document.body.innerHTML = '<div id="orgRosterMount"></div>';
  await on._orgRenderTeam();
  const ofBen = (): HTMLInputElement => document.querySelectorAll('input')[1]!;
  const saving = on._orgSetDept('Ann', 'Sales');
  ofBen().focus();
  await saving;
  ofBen().value = 'Serv';
  await on._orgRenderTeam();
  expect([ofBen().value, document.activeElement]).toEqual(['Serv', ofBen()]);
});

test('after Enter a department that was refused gives way to the one that holds', async () => {
  document.body.innerHTML = '<div id="orgRosterMount"></div>';
  await on._orgRenderTeam();
  const [ofAnn] = document.querySelectorAll('input');
  ofAnn!.focus();
  const type = async (dept: string): Promise<unknown> => {
    ofAnn!.value = dept;
    await on._orgSetDept('Ann', dept);
    return [ofAnn!.value, document.activeElement === ofAnn];
  };
  expect(await type('Sales')).toEqual(['Sales', true]);
  answers['/api/org/roster/dept'] = { ok: false, error: 'No' };
  expect(await type('Service')).toEqual(['Sales', true]);
  // Also where the next one is typed already.
  ofAnn!.value = 'Service';
  const saving = on._orgSetDept('Ann', 'Service');
  document.querySelectorAll('input')[1]!.focus();
  await saving;
  expect(ofAnn!.value).toBe('Sales');
});

test('who lets somebody in again hears what their app may need, and they read it too', async () => {
  document.body.innerHTML = '<div id="orgJoinMount"></div><div id="orgAdminMount"></div>';
  const member = { name: 'Ben', email: 'ben@quill.example', status: 'active' };
  const admin = {
    ok: true,
    orgId: 'org',
    selfInstallId: 'inst_b',
    paired: false,
    org: { name: 'Quill', members: { inst_b: member }, invites: {}, teams: {} },
  };
  Object.assign(answers, { 'GET /api/org/admin': admin, '/api/org/admin/set-member-status': { ok: true } });
  await on._orgAdminSetStatus('inst_a', 'active');
  expect(document.querySelector('.toast')?.textContent).toContain('send them a new invite');
  const { drawJoinBox } = await import('./screen/membership.ts');
  drawJoinBox();
  expect(document.getElementById('orgJoinMount')?.textContent).toContain('Ask an administrator for the whole team invite.');
  answers['GET /api/org/admin'] = { ...admin, paired: true };
  await on._orgAdminSetStatus('inst_a', 'active');
  drawJoinBox();
  expect(document.getElementById('orgJoinMount')?.textContent).not.toContain('Ask an administrator');
});

test('an invite that was used at a computer which is lost asks for a new one until its owner is back at another', () => {
  const at = (status: 'active' | 'inactive'): OrgMember => ({ name: 'Ben', email: 'ben@quill.example', status }) as OrgMember;
  const invite = { email: 'ben@quill.example', status: 'claimed', claimedBy: 'inst_old' } as OrgInvite;
  expect(on._orgInvGone(invite, { inst_old: at('inactive') })).toMatchObject({ text: expect.stringContaining('send a new invite') });
  expect(on._orgInvGone(invite, { inst_old: at('inactive'), inst_new: at('active') })).toBe('');
});

test('while the organization has yet to answer, the roster says that it waits', async () => {
  const { openOrganization } = await import('./screen/open.ts');
  const place = document.body.appendChild(document.createElement('div'));
  answers['/api/org'] = answers['/api/org/admin'] = () => new Promise(() => {});
  void openOrganization(place).catch(() => {});
  expect(place.querySelector('#orgRosterMount [role=status]')?.textContent).toContain('Asking your organization');
});

test('who is removed from the roster loses all their computers, which the list tells apart, and a whole invite keeps its case', async () => {
  document.body.innerHTML =
    '<div id="orgAdminMount"></div><div id="orgRosterMount"></div><input id="orgClaimCode" value=" ZVTEAM1:org-a:ZI-1: keY " />';
  const member = { name: 'Ben', email: 'ben@quill.example', status: 'active' };
  const members = { inst_a: { ...member, email: 'ann@quill.example' }, inst_b: member, inst_c: member };
  const seen = { inst_a: 1, inst_b: Date.UTC(2026, 1, 3, 12), inst_c: Date.UTC(2026, 4, 9, 12) };
  const policy = {};
  const org = {
    name: 'Quill',
    members: { ...members, inst_a: { ...members.inst_a, admin: true } },
    invites: {},
    pending: {},
    policy,
    teams: {},
    seen,
  };
  const sent: unknown[] = [];
  const take = (body: unknown): object => (sent.push(body), { ok: false, error: 'No' });
  Object.assign(answers, {
    'GET /api/org/admin': { ok: true, orgId: 'org', selfInstallId: 'inst_a', paired: true, org },
    '/api/org/admin/set-member-status': take,
    '/api/org/claim': take,
  });
  await on._orgAdminLoad();
  const [first, ...ofBen] = Array.from(
    document.querySelectorAll('#orgAdminMount .li'),
    ({ textContent }) => /last online (\w+ \d+)/.exec(textContent)?.[1],
  );
  expect([first, ...ofBen.slice(0, 2)]).toEqual([undefined, 'Feb 3', 'May 9']);
  const removing = on._orgAdminRemoveMember('inst_b', 'Ben');
  await vi.waitFor(() => expect(document.querySelector('#confirmModal')?.textContent).toContain('“Lost…” beside their name'));
  document.getElementById('confirmOkBtn')!.click();
  await removing;
  await on._orgClaim();
  expect(sent).toMatchObject([{ installId: 'inst_b' }, { installId: 'inst_c' }, { code: 'zvteam1:org-a:ZI-1:keY' }]);
});

test('the code is found in whatever of its mail was pasted', async () => {
  const { normalCode } = await import('./first-org.ts');
  const invite = `zvteam1:org-a:ZI-2UEK-7TAW:${'kE-y_'.repeat(8)}aB3`;
  const pasted = [
    `3. Paste the invite below and press Join. Mac: https://zovira.example/mac ${invite}The invite works once, for you only.`,
    `“${invite.replace('ZI-2UEK', 'ZI-\n2UEK')}”.`,
    `<${invite.replace('zvteam1', 'ZvTeam1')}>`,
  ];
  expect(pasted.map(normalCode)).toEqual(pasted.map(() => invite));
  expect(normalCode(`${invite.replace('team1', 'org1').replace(':ZI-2UEK-7TAW', '')}, from Ann`)).toMatch(/^zvorg1:org-a:kE.*aB3$/);
  expect(['Your code: zi-2uek-7taw.', ' zv 2uek 7taw', 'else'].map(normalCode)).toEqual(['ZI-2UEK-7TAW', 'ZV 2UEK 7TAW', 'ELSE']);
});

test('a teammate who is being typed in stays while the record changes, and the form is empty once they are added', async () => {
  document.body.innerHTML = '<div id="orgRecordMount"></div><div id="orgRosterMount"></div>';
  answers['/api/org'] = ({ productInfo }: { productInfo?: string }) => ({ ok: true, org: { id: 'org_main', productInfo } });
  answers['/api/account-team'] = ({ member }: { member: object }) => ({ ok: true, accountTeam: [{ ...member, id: 'a' }] });
  on._orgRender();
  const [name, sold] = [document.querySelector<HTMLInputElement>('#orgMember-name')!, document.querySelector('textarea')!];
  name.value = 'Dana';
  sold.value = 'Loggers';
  await on._orgSaveProduct();
  on._orgRender();
  expect([name.isConnected, name.value]).toEqual([true, 'Dana']);
  await on._orgAddMember();
  expect([document.getElementById('orgRecordMount')!.textContent, name.value]).toEqual([expect.stringContaining('Dana'), '']);
});

test('who was removed from the organization is offered another invite, and no key to make', async () => {
  document.body.innerHTML = '<div id="tsPanelMount"></div>';
  const state = { ok: true, paired: false, isMember: true, wasRemoved: false, isHub: false, isOn: false };
  const shown = async (more: object): Promise<string> => {
    answers['/api/teamsync/pairing'] = { ...state, ...more };
    await on._tsPanelRender();
    return document.body.textContent ?? '';
  };
  expect(await shown({})).toMatch(/doesn’t hold your organization’s key.*Make the key/s);
  const removed = await shown({ isMember: false, wasRemoved: true });
  expect(removed).toContain('no longer a member');
  expect(removed).not.toMatch(/Make the key|Found an organization/);
});

test('who asked to join hears the administrator’s answer on any page', async () => {
  document.body.innerHTML = '';
  on.onEvent({ type: 'join_approved', orgName: 'Quill' });
  on.onEvent({ type: 'join_declined', reason: 'Ask Ann first.' });
  await vi.waitFor(() => expect(document.body.textContent).toMatch(/paired with Quill.*Not approved.*Ask Ann first/s));
});
