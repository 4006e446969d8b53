import { afterEach, expect, test, vi } from 'vitest';
import { call, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { countsOf, groupRooms } from './accounts/groups.ts';
import { drawAccounts } from './accounts/list.ts';

const served = serve({});
await import('./second-half.ts');
const toasts: { title: string; msg?: string }[] = [];
Object.assign(window, {
  showToast: (toast: { title: string }) => toasts.push(toast),
  _footerLogoSignal() {},
  _zvSharesTidy() {},
  _edtDef() {},
  _orgColleaguesInto() {},
});
const sentTo = (path: string): unknown[] => served.asked.filter((asked) => asked.path === path).map(({ body }) => body);
const box = (id: string): HTMLInputElement => document.getElementById(id) as HTMLInputElement;

afterEach(() => {
  [toasts.length, served.asked.length] = [0, 0];
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove();
});

test('accounts stand on the card of who is at their other end, each room and each person once', () => {
  const [ann, bo] = [
    { name: 'Ann', email: 'ann@birch.io', company: 'Birch' },
    { name: 'Bo', email: 'bo@birch.io', company: 'BIRCH' },
  ];
  const { groups, strays, unaddressed } = groupRooms([
    { id: 'in', mine: false, ownerEmail: 'ANN@birch.io' },
    { id: 'out', title: 'Marsvik', collaborators: [ann, bo] },
    { id: 'free', mine: false, ownerEmail: 'cy@gmail.com' },
    { id: 'd1', mine: false, ownerEmail: 'di@elm.io', ownerCompany: 'Elm' },
    { id: 'd2', mine: false, ownerEmail: 'ed@elm.io' },
    { id: 'dm_1', collaborators: [ann] },
    { id: 'nobody' },
  ]);
  expect(groups.map(({ label, rooms, inRooms, contacts }) => [label, rooms.length, inRooms.length, contacts.size])).toEqual([
    ['Birch', 1, 1, 2],
    ['Elm', 0, 2, 2],
  ]);
  expect([strays, unaddressed]).toMatchObject([[{ id: 'free' }], [{ id: 'nobody' }]]);
  expect(countsOf(groups[0]!).pending.label).toBe('○ Marsvik — waiting on Ann, Bo to accept');
  const declined = { ...ann, status: 'declined' };
  const pendingOf = (...collaborators: (typeof ann)[]): string =>
    countsOf(groupRooms([{ id: 'out', title: 'Marsvik', collaborators }]).groups[0]!).pending.label;
  expect([pendingOf(declined, bo), pendingOf(declined)]).toEqual(['○ Marsvik — waiting on Bo to accept', '○ 0 pending']);
});

test('who stands at the other end is known by their address, and what one of two organizations took still waits for the other', () => {
  const bo = { name: 'Bo Ek', email: 'bo@third.io', company: 'Third' };
  const freda = { name: 'Freda', email: 'Freda@Frost.io', contactId: 'p1', company: 'Frost AS', status: 'accepted' };
  const { groups } = groupRooms([
    { id: 'late', title: 'Ice', createdAt: '2026-03-02', collaborators: [freda, bo] },
    { id: 'early', title: 'Tundra', createdAt: '2026-03-01', collaborators: [{ email: 'freda@frost.io', company: '' }] },
  ]);
  expect(groups.map(({ label, rooms, contacts }) => [label, rooms.length, [...contacts.values()].map(({ name }) => name)])).toEqual([
    ['Frost AS', 2, ['Freda']],
    ['Third', 1, ['Bo Ek']],
  ]);
  expect(groups.map((group) => [countsOf(group).accepted.label, countsOf(group).pending.label])).toEqual([
    ['✓ 1 accepted', '○ Tundra — waiting on Freda to accept'],
    ['✓ 0 accepted', '○ Ice — waiting on Bo Ek to accept'],
  ]);
});

test('a bulk share goes on past a refusal, names what failed, and sends only that again', async () => {
  served.answers['/api/share/create'] = ({ entityId }: { entityId: string }) =>
    entityId === 'b' ? { ok: false, error: 'No.' } : { ok: true, waiting: true };
  on.openShareModalBulk(['a', 'b', 'c'].map((id) => ({ entityType: 'company', entityId: id, entityLabel: id, payload: {} })));
  box('shareToEmail').value = ' bo@x.io ';
  await on.submitShare();
  expect(box('shareModalStatus').textContent).toBe('Shared 2 with bo@x.io. Not shared: b. No.');
  expect(toasts.map(({ title }) => title)).toEqual(['Share failed', 'Waiting for their key']);
  await on.submitShare();
  expect(sentTo('/api/share/create')).toHaveLength(4);
  on.openShareModal('followup');
  expect([box('shareToEmail').value, box('shareModalTitle').textContent]).toEqual(['', 'Share followup']);

  box('shareToEmail').value = 'bo@x.io';
  await Promise.all([on.submitShare(), on.submitShare()]);
  await on.submitShare();
  expect(sentTo('/api/share/create')).toHaveLength(5);
});

test('an item goes in silence only into a linked room with a rule; a guess is always asked about', async () => {
  const shareSettings = { cards: { notes: true } };
  const guess = { id: 'guess', title: 'marsvik', shareSettings };
  const rooms = [
    guess,
    { id: 'ruled', rootOriginId: 'c1', shareSettings },
    { id: 'plain', rootOriginId: 'c1' },
    { id: 'stranger', mine: false, rootOriginId: 'c1', shareSettings },
  ];
  Object.assign(served.answers, {
    '/api/shared/rooms': { ok: true, rooms },
    '/api/entity/company/c1': { ok: true, record: { id: 'c1', companyName: 'Marsvik' } },
    '/api/shared/room/push-item': { ok: true },
    '/api/shared/room/share-settings': { ok: true },
  });
  const item = { accountId: 'c1', kind: 'notes', entityType: 'note', record: { id: 'n' }, label: 'Hi' };
  await on._maybeShare({ ...item, auto: true });
  await on._maybeShare({ ...item, record: { id: 'own', scopeOverride: 'internal' }, auto: true });
  expect([sentTo('/api/shared/room/push-item'), toasts]).toMatchObject([[{ roomId: 'ruled' }], []]);

  served.answers['/api/shared/rooms'] = { ok: true, rooms: [guess] };
  await on._maybeShare(item);
  expect(document.querySelector('dialog')?.textContent).toContain('are a guess');
  on._shareConfirmById('guess');
  box('scAlwaysAll').checked = true;
  await on._shareConfirmGo();
  expect(sentTo('/api/shared/room/share-settings')).toEqual([{ roomId: 'guess', shareSettings: { ...shareSettings, accountWide: true } }]);
  expect(sentTo('/api/shared/room/push-item')).toHaveLength(2);

  await on._maybeShare(item);
  on._shareConfirmById('guess');
  box('scAlwaysAll').checked = true;
  served.answers['/api/shared/rooms'] = { ok: false, error: 'Locked.' };
  await on._shareConfirmGo();
  expect(toasts).toContainEqual(expect.objectContaining({ title: '“Always share” was not saved' }));
  expect(sentTo('/api/shared/room/share-settings')).toHaveLength(1);
});

test('what belongs to a partner or its people goes into the partner’s shared view', async () => {
  const deal = { id: 'o1', name: 'Racks', amount: 1200, partnerId: 'p1' };
  Object.assign(served.answers, {
    '/api/shared/rooms': { ok: true, rooms: [{ id: 'birch', rootOriginId: 'p1', shareSettings: { accountWide: true } }] },
    '/api/entity/partner/p1': { ok: true, record: { id: 'p1', name: 'Birch' } },
    '/api/entity/contact/bo': { ok: true, record: { id: 'bo', partnerId: 'p1' } },
    '/api/shared/room/push-item': { ok: true },
  });
  on._oppShareCache = { o1: deal };
  await on._shareEntityOpp('o1');
  const mail = { kind: 'email_history', entityType: 'email_send', record: { id: 'm' }, label: 'Racks' };
  await on._maybeShare({ accountId: 'bo', rootType: 'contact', ...mail });
  expect(sentTo('/api/shared/room/push-item')).toMatchObject([
    { roomId: 'birch', record: { label: 'Racks · $1,200' } },
    { roomId: 'birch' },
  ]);
});

test('the window shares an account with its ticked people, invites an address once, and keeps all after a refusal', async () => {
  const contacts = [
    { id: 'p1', companyId: 'c1' },
    { id: 'p2', company: 'MARSVIK' },
    { id: 'p3', company: 'Marsvik Two' },
    { id: 'p5', company: 'Marsvik', companyId: 'namesake' },
  ];
  const links = [{ record: { id: 'p1' } }, { record: { id: 'p4', company: 'Marsvik AS' } }];
  served.answers['/api/company-contacts'] = { ok: true, links };
  Object.assign(served.answers, { '/api/allcontacts': { contacts }, '/api/shared/room/create': { ok: false, error: 'Not now.' } });
  await on.openShareAccountModal('', 'c1', 'Marsvik');
  document.querySelector<HTMLElement>('#smIncludeList input')?.click();
  for (const address of ['@x.io', 'bo@x.io', 'BO@x.io', 'Cy O’Hara <cy@x.io>', 'di@x.io; Ed <ed@x.io>']) {
    box('smInviteEmail').value = address;
    on._shareModalAddInvite();
  }
  await on._shareModalCreate(document.querySelector('footer .primary')!);
  expect(sentTo('/api/shared/room/create')).toMatchObject([
    {
      rootType: 'company',
      includeContactIds: ['p2', 'p4'],
      recipientContactIds: ['bo', 'cy', 'di', 'ed'].map((one) => `invite:${one}@x.io`),
    },
  ]);
  expect(on._shareModalState.recipients.map(({ name }) => name)).toEqual(['', 'Cy O’Hara', '', 'Ed']);
  expect(box('smMsg').textContent).toBe('Not now.');
});

test('a deal takes the people who take part in it along, and the preview knows an address that was typed and not added', async () => {
  const people = [{ contactId: 'p1', name: 'Samir Nair', title: '', company: '', email: 'samir@marsvik.example' }];
  const preview = { ok: true, sections: { context: [], shared: [], provisioned: [] }, warnings: [] };
  Object.assign(served.answers, { '/api/deal-people': { ok: true, people }, '/api/shared/preview': preview });
  served.answers['/api/entity/contact/p1'] = { ok: true, record: { id: 'p1', firstName: 'Samir' } };
  await on.openShareAccountModal('opportunity', 'o1', 'Hanging rooms');
  expect(document.getElementById('smIncludeList')?.textContent).toContain('Samir');
  box('smInviteEmail').value = 'greta@x.io';
  await on._shareModalPreview();
  expect(sentTo('/api/shared/preview')).toMatchObject([{ includeContactIds: ['p1'], recipientContactIds: ['invite:greta@x.io'] }]);
});

test('an account that was picked is not shared once another name is typed over it', async () => {
  Object.assign(served.answers, { '/api/entity-search': { ok: true, results: [] }, '/api/allcontacts': { contacts: [] } });
  await on.openShareAccountModal();
  await on._shareModalPickCompany('c1', 'Marsvik');
  await on._shareModalSearchCompanies();
  expect(on._shareModalBody()).toMatchObject({ rootId: 'c1' });
  box('smCompanySearch').value = 'Corvane';
  await on._shareModalSearchCompanies();
  expect(on._shareModalBody()).toMatchObject({ rootId: '', includeContactIds: [] });
  expect(document.getElementById('smTitle')?.textContent).toBe('Share an account');
});

test('who has not answered a share stands with when they last looked', async () => {
  const collaborators = [
    { name: 'Bo', email: 'bo@x.io', status: 'pending' },
    { name: 'Cy', email: 'cy@x.io', status: 'accepted' },
  ];
  served.answers['/api/shared/room'] = { ok: true, room: { id: 'r1', title: 'Marsvik', collaborators }, nodes: [] };
  served.answers['/api/shared/room/last-seen'] = { ok: true, seen: [{ email: 'bo@x.io', ago: '3 days ago' }] };
  await on._roomPeople('r1');
  const lines = [...box('roomPeopleModal').querySelectorAll('.li .two span:last-child .cut')].map(({ textContent }) => textContent);
  expect(lines).toEqual(['bo@x.io · pending · last in zovira 3 days ago', 'cy@x.io · accepted']);
});

test('a record that is added by a double click is added once, and no failure is told', async () => {
  let isWaiting = true;
  vi.stubGlobal('refreshSharedUpdateCount', () => {});
  served.answers['/api/share/accept-item'] = () => {
    const answer = isWaiting ? { ok: true, createdNew: true, entityType: 'followup' } : { ok: false, error: 'It is not waiting any more.' };
    isWaiting = false;
    return answer;
  };
  await Promise.all([on._shareItemAccept('s1'), on._shareItemAccept('s1')]);
  expect(toasts).toMatchObject([{ title: 'Added', msg: 'Added to your CRM (template).' }]);
});

test('a refused accept is told as such', async () => {
  served.answers['/api/shared/room/accept'] = { ok: false, error: 'Gone.' };
  vi.stubGlobal('_saBackToList', () => {});
  await on._acceptModalGo('r1', 'inbox');
  expect(toasts.slice(1)).toMatchObject([{ title: 'Could not accept 1 share', msg: 'Gone.' }]);
});

test('an account that is accepted in the list can be opened from there', async () => {
  served.answers['/api/shared/room/accept'] = { ok: true, result: { accountsCreated: 0, accountsMerged: 0, contacts: 0 } };
  vi.stubGlobal('_saBackToList', () => {});
  await on._acceptModalGo('r1', 'inbox');
  expect(toasts.slice(1)).toMatchObject([{ title: 'Accepted', actionLabel: 'Open', onclickJs: call('_saOpenRoom', 'r1') }]);
});

test('shares light the mark before anything else, and leave a busy footer alone', async () => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<span id="dashHeroLogo"><span id="dashSharedBadge"></span></span>');
  vi.stubGlobal('_chatUnreadRoomCount', () => 2);
  const shown = async (green: boolean, line?: string): Promise<unknown[]> => {
    if (line) box('footerStatus').textContent = line;
    served.answers['/api/share/status'] = { ok: true, green, red: true, count: 150 };
    await on.refreshShareStatus();
    return [
      box('dashHeroLogo').className,
      box('dashSharedBadge').textContent,
      box('footerSharedDot').hidden,
      box('footerStatus').textContent,
    ];
  };
  expect(await shown(true, 'Importing')).toEqual(['su-unread', '99+', false, 'Importing']);
  expect(await shown(true, 'Ready')).toEqual(['su-unread', '99+', false, 'Shared Activity available']);
  expect(await shown(false)).toEqual(['su-msg', '2', true, 'ready']);
});

test('a new version that the desktop finds lights the mark of the open windows', async () => {
  document.body.innerHTML = '<span id="dashHeroLogo"></span>';
  vi.stubGlobal('_chatUnreadRoomCount', () => 0);
  served.answers['/api/share/status'] = { ok: true, green: false, red: true, updateVersion: '2.0.0' };
  on.onEvent({ type: 'new_version' });
  await vi.waitFor(() => expect(box('dashHeroLogo').title).toBe('Update available (2.0.0)'));
});

test('a shared account that is opened while another changes shows, and not the list again', async () => {
  const place = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'saAccounts' }));
  served.answers['/api/shared/rooms'] = { ok: true, rooms: [{ id: 'r1', title: 'Marsvik' }] };
  const loaded = vi.spyOn(on, 'loadSharedRoom').mockImplementation(async (_, mount) => void (mount!.textContent = 'The view'));
  await on.loadSharedAccounts();
  expect(place.textContent).toContain('Marsvik');
  await Promise.all([on._saOpenRoom('r1'), drawAccounts()]);
  expect(place.textContent).toContain('The view');
  loaded.mockRestore();
  place.remove();
});
