import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const pushPath = '/api/shared/room/push-item';
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/identity': { installId: 'me', userEmail: 'ann@quill.example', userName: 'Ann' },
  '/api/entity-layout/follow': { ok: true, following: false },
  '/api/entity-layout': {
    ok: true,
    layout: ['notes', 'activities'].map((type, at) => ({ type, enabled: true, x: 1 + 6 * at, y: 1, w: 6, h: 4 })),
  },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const nodes = [
  {
    share: 'shared',
    entityType: 'company',
    payload: { id: 'c', city: 'Bodø', about: 'Two\nlines', staff: 40, tags: [], ownerRef: 'contact:Contact-7a11' },
  },
  { id: 'm1', share: 'shared', entityType: 'material', payload: { name: 'Deck', url: 'javascript:alert(1)' } },
];
const mount = document.body.appendChild(document.createElement('div'));
mount.dataset['roomfill'] = 'r1';
const sentTo = (path: string): unknown[] => asked.flatMap((one) => (one.path === path && one.body ? [one.body] : []));
const input = (selector: string): HTMLInputElement => document.querySelector(selector)!;

async function open(more: object = {}): Promise<void> {
  const room = { id: 'r1', title: 'Marsvik', ownerEmail: 'ANN@quill.example', nodes, ...more };
  answers['/api/shared/room'] = { ok: true, room, nodes };
  await on.loadSharedRoom('r1');
}
async function reply(answer: 'yes' | 'no', always = false): Promise<void> {
  await expect.poll(() => input('#roomShareGate')).not.toBeNull();
  input('#roomShareGate input').checked = always;
  input(`#roomShareGate [value=${answer}]`).click();
}

beforeEach(async () => {
  localStorage.removeItem('zovira_room_autoshare_r1');
  answers[pushPath] = { ok: true };
  await open();
  asked.length = 0;
});

test('Cancel saves nothing and keeps the text; a refusal is told; after "always" nobody is asked, and two presses share once', async () => {
  const toast = vi.spyOn(on, 'showToast');
  input('#rmNoteBox_r1').value = 'The roof leaks';
  await Promise.all([on._roomAddNoteInline('r1'), reply('no', true)]);
  await Promise.all([on._roomUploadDoc('r1', [new File(['x'], 'a.txt')]), reply('no')]);
  expect(asked.filter(({ body }) => body)).toEqual([]);
  answers[pushPath] = { ok: false, error: 'It was stopped.' };
  await Promise.all([on._roomAddNoteInline('r1'), reply('yes', true)]);
  expect(toast).toHaveBeenLastCalledWith({ kind: 'error', title: 'Failed', msg: 'It was stopped.' });
  answers[pushPath] = { ok: true };
  await Promise.all([on._roomAddNoteInline('r1'), on._roomAddNoteInline('r1')]);
  expect(sentTo(pushPath)).toHaveLength(2);
  expect(sentTo(pushPath)[1]).toMatchObject({ entityType: 'note', record: { text: 'The roof leaks', author: 'Ann', noteType: 'note' } });
  expect(input('#rmNoteBox_r1').value).toBe('');
});

test('who ticked "always" finds that among the rules of the account, and is asked again once it is unticked', async () => {
  answers['/api/shared/room/share-settings'] = { ok: true };
  input('#rmNoteBox_r1').value = 'The roof leaks';
  await Promise.all([on._roomAddNoteInline('r1'), reply('yes', true)]);
  await on._roomShareSettings('r1');
  expect(input('#rssView').checked).toBe(true);
  input('#rssView').checked = false;
  await on._roomShareSettingsSave('r1');
  input('#rmNoteBox_r1').value = 'The door does not close';
  await Promise.all([on._roomAddNoteInline('r1'), reply('no')]);
  expect(sentTo(pushPath)).toHaveLength(1);
});

test('what is typed in a dialog stays there until it is shared', async () => {
  on._roomAddNote('r1');
  input('#rmNoteTxt').value = 'Ten minutes of work';
  await Promise.all([on._roomAddNoteGo('r1'), reply('no')]);
  expect(input('#rmNoteTxt').value).toBe('Ten minutes of work');
  await Promise.all([on._roomAddNoteGo('r1'), reply('yes')]);
  expect([input('#rmNoteTxt'), sentTo(pushPath).length]).toEqual([null, 1]);
});

test('a note from a card holds what the card says, without its form; a card that says nothing is not offered', async () => {
  const visit = { share: 'shared', entityType: 'activity', payload: { subject: 'Visit', activityType: 'call', author: 'Bo' } };
  answers['/api/shared/room'] = { ok: true, room: { id: 'r1', title: 'Marsvik' }, nodes: [...nodes, visit] };
  await on.loadSharedRoom('r1');
  on._roomAddMenu(mount, 'r1');
  const offered = [...document.querySelectorAll<HTMLElement>('[role=menuitem]')].slice(3);
  expect(offered.map(({ textContent }) => textContent.trim())).toEqual(['Activities']);
  offered[0]?.click();
  expect(input('#rspText').value.split(/\n+/)).toEqual(['Visit', 'Call · Bo']);
  on._dialogClose(input('#rspText'));
});

test('what is shared without asking by the account’s rule is not asked about in its shared view either', async () => {
  await open({ shareSettings: { cards: { notes: true } } });
  expect(await on._roomShareGate('r1', 'note', 'notes')).toBe(true);
  await Promise.all([on._roomShareGate('r1', 'activity', 'activities'), reply('no')]);
  await open({ shareSettings: { accountWide: true } });
  expect(await on._roomShareGate('r1', 'account update')).toBe(true);
});

test('a second question answers the first with no', async () => {
  const both: Promise<boolean>[] = [];
  for (const about of ['note', 'activity']) {
    both.push(on._roomShareGate('r1', about));
    await expect.poll(() => document.querySelector('#roomShareGate')?.textContent).toContain(`Share this ${about}?`);
  }
  await reply('yes');
  expect(await Promise.all(both)).toEqual([false, true]);
});

test('an edit of the account sends only what was typed over', async () => {
  await on._roomEditAccount('r1');
  expect([...document.querySelectorAll<HTMLElement>('.rmAcctF')].map(({ dataset }) => dataset['k'])).toEqual([
    'name',
    'city',
    'about',
    'staff',
  ]);
  input('[data-k=city]').value = 'Oslo';
  await Promise.all([on._roomEditAccountGo('r1'), reply('yes')]);
  expect(sentTo('/api/shared/room/update-root')).toEqual([{ roomId: 'r1', fields: { city: 'Oslo' } }]);
});

test('each answer of the AI lands under its own question, and a failed one can not be saved', async () => {
  const first = Promise.withResolvers<object>();
  answers['/api/ai/room-chat'] = ({ messages }: { messages: unknown[] }) =>
    messages.length === 1 ? first.promise : { ok: false, error: 'No key.' };
  const waiting = on._roomChatExample('r1', 'One');
  await on._roomChatExample('r1', 'Two');
  first.resolve({ ok: true, text: 'Fine' });
  await waiting;
  expect(on._roomChatState['r1']?.messages.map(({ content }) => content)).toEqual(['One', 'Fine', 'Two', '✗ No key.']);
  expect(on._roomChatMessagesHtml('r1').text.match(/Save as note/g)).toHaveLength(1);
});

test('who was tagged in what was sent is tagged no more, and a tag of the next question stays', async () => {
  const said = Promise.withResolvers<object>();
  answers['/api/ai/room-chat'] = () => said.promise;
  const tag = (key: string, label: string): void => {
    on._mentionGet(key).push({ type: 'contact', id: label, label });
    on._mentionRenderChips(key);
  };
  const tagged = (key: string): string => document.getElementById(`mchips_${key}`)?.textContent ?? '';
  on._roomChatOpen('r1');
  tag('roomchat_r1', 'Ida');
  const waiting = on._roomChatExample('r1', 'What does @Ida want?');
  tag('roomchat_r1', 'Bo');
  said.resolve({ ok: true, text: 'Sensors' });
  await waiting;
  expect(tagged('roomchat_r1')).toBe('Tagged@Bo');
  on._roomChatOpen('r1');
  expect(on._mentionGet('roomchat_r1')).toEqual([]);

  const [{ _teamChatHtml }, key] = [await import('./team-chat.ts'), 'teamChatInput_r1'];
  answers['/api/shared/room/chat'] = { ok: true, messages: [], participants: [], me: { email: 'a', installId: 'me' } };
  mount.innerHTML = _teamChatHtml('r1').text;
  input(`#${key}`).value = 'Ask @Ida';
  tag(key, 'Ida');
  const works = answers['/api/shared/room/chat'];
  answers['/api/shared/room/chat'] = { ok: false, error: 'Offline.' };
  await on._teamChatSend('r1');
  expect([tagged(key), input(`#${key}`).value]).toEqual(['Tagged@Ida', 'Ask @Ida']);
  answers['/api/shared/room/chat'] = { ...(works as object), failed: ['ben@birch.example'] };
  asked.length = 0;
  const toast = vi.spyOn(on, 'showToast');
  await on._teamChatSend('r1');
  expect(toast).toHaveBeenLastCalledWith(expect.objectContaining({ title: 'Not delivered yet' }));
  expect([tagged(key), sentTo('/api/shared/room/chat')]).toMatchObject(['', [{ mentions: [{ id: 'Ida' }] }]]);
  delete answers['/api/shared/room/chat'];
});

test('the chat card shows the last 14, flashes only for what others wrote since, and keeps what was not sent', async () => {
  const messages = Array.from({ length: 15 }, (_, at) => ({ text: `m${at}`, authorEmail: 'ben@birch.example' }));
  answers['GET /api/shared/room/chat'] = { ok: true, messages, participants: [], me: { email: 'ann@quill.example', installId: 'me' } };
  mount.innerHTML = on._rcCardHtml('c', { roomId: 'r1', roomTitle: 'Marsvik' }).text;
  await expect.poll(() => mount.querySelectorAll('#rc_c_msgs p').length).toBe(14);
  for (const [authorEmail, flashes] of [
    ['ANN@quill.example', false],
    ['ben@birch.example', true],
  ] as const) {
    messages.push({ text: 'more', authorEmail });
    await expect
      .poll(async () => (await on._rcLoad('rc_c'), (input('#rc_c') as { _rcLastCount?: number })._rcLastCount))
      .toBe(messages.length);
    expect(mount.matches('.rc-flash-green')).toBe(flashes);
  }
  input('#rc_c_inp').value = 'Hello';
  await on._rcSend('rc_c');
  expect(input('#rc_c_inp')).toMatchObject({ value: 'Hello', disabled: false });
});

test('a portal has tools for its seller, and for the prospect materials that run nothing, and the conversation', async () => {
  await open({ portal: true, draft: true, partnerRef: 'Birch', collaborators: [{ company: 'A' }, { company: 'A' }, { name: 'B' }] });
  for (const words of ['Shared toA +1', 'Draft — not sent', 'Send to Birch', 'No product information yet'])
    expect(mount.textContent).toContain(words);
  answers['GET /api/shared/room/chat'] = {
    ok: true,
    messages: [{ text: '', shared: [{}] }],
    participants: [],
    me: { email: 'a', installId: 'me' },
  };
  await open({ portal: true, ownerEmail: '', ownerInstallId: 'abcdefgh' });
  expect(mount.textContent).toContain('Sender abcdef');
  expect(mount.textContent).not.toMatch(/Solution overview|Preview/);
  expect(mount.querySelector('.ptl a')?.getAttribute('href')).toMatch(/^https:/);
  await expect.poll(() => mount.textContent).toContain('shared a record 📎');
});

test('a link that is added by a double press stands in the portal once', async () => {
  await open({ portal: true });
  input('#roomMatLinkUrl_r1').value = 'https://quill.example/deck';
  await Promise.all([on._roomMatLink('r1'), on._roomMatLink('r1')]);
  expect(sentTo(pushPath)).toMatchObject([{ record: { kind: 'link', url: 'https://quill.example/deck' } }]);
});

test('what others add shows by itself, but never over what the user is writing', async () => {
  const { refreshOpenRoom } = await import('./load.ts');
  const theirs = { share: 'shared', entityType: 'note', payload: { text: 'From Ben' } };
  answers['/api/shared/room'] = { ok: true, room: { id: 'r1' }, nodes: [theirs] };
  input('#rmNoteBox_r1').value = 'Half a thought';
  await refreshOpenRoom();
  expect(mount.textContent).not.toContain('From Ben');
  // Left there, and found again when the account is opened the next time.
  on._roomNoteTyped('r1', 'Half a thought');
  await open();
  answers['/api/shared/room'] = { ok: true, room: { id: 'r1' }, nodes: [theirs] };
  await refreshOpenRoom();
  expect([mount.textContent.includes('From Ben'), input('#rmNoteBox_r1').value]).toEqual([true, 'Half a thought']);
  on._roomNoteTyped('r1', '');
});

test('a message of somebody else leaves the view as it stands, and a new item the tab and the place in a list', async () => {
  const { refreshOpenRoom } = await import('./load.ts');
  const people = Array.from({ length: 40 }, (_, at) => ({ share: 'shared', entityType: 'contact', payload: { name: `Person ${at}` } }));
  const card = { type: 'group', id: 'grp_1', tabs: ['notes', 'contacts'], enabled: true, x: 1, y: 1, w: 12, h: 3 };
  const usual = answers['/api/entity-layout'];
  answers['/api/entity-layout'] = { ok: true, layout: [card] };
  answers['/api/shared/room'] = { ok: true, room: { id: 'r1', title: 'Marsvik' }, nodes: people };
  await on.loadSharedRoom('r1');
  input('[data-tab=contacts]').click();
  const list = (): HTMLElement => mount.querySelector<HTMLElement>('.card-body')!;
  const shown = (): unknown => [mount.querySelector('[role=tabpanel]:not([hidden])')?.getAttribute('data-tab'), list().scrollTop];
  Object.assign(list().style, { height: '200px', overflow: 'auto' });
  list().scrollTop = 90;
  await new Promise(requestAnimationFrame);
  for (const more of [[], [{ share: 'shared', entityType: 'contact', payload: { name: 'Ida' } }]]) {
    answers['/api/shared/room'] = { ok: true, room: { id: 'r1', title: 'Marsvik' }, nodes: [...people, ...more] };
    await refreshOpenRoom();
    Object.assign(list().style, { height: '200px', overflow: 'auto' });
    expect(shown()).toEqual(['contacts', 90]);
  }
  expect(mount.textContent).toContain('Ida');
  answers['/api/entity-layout'] = usual;
});

test('a portal follows its seller also while the prospect stands in the message box', async () => {
  const { refreshOpenRoom } = await import('./load.ts');
  const portal = { portal: true, ownerEmail: '', ownerInstallId: 'abcdefgh' };
  for (const dialog of document.querySelectorAll('dialog')) dialog.remove();
  await open(portal);
  expect(mount.textContent).toContain('Deck');
  input('#teamChatInput_r1').focus();
  answers['/api/shared/room'] = { ok: true, room: { id: 'r1', ...portal }, nodes: [] };
  const redrawn = refreshOpenRoom();
  input('#teamChatInput_r1').value = 'Is';
  input('#teamChatInput_r1').dispatchEvent(new InputEvent('input'));
  await redrawn;
  expect(mount.textContent).not.toContain('Deck');
  expect(document.activeElement).toMatchObject({ id: 'teamChatInput_r1', value: 'Is', selectionStart: 2 });
});

test('matching the account page takes two presses', async () => {
  input('#zvRoomFollow').click();
  expect([input('#zvRoomFollow').textContent, asked]).toEqual(['Press again to match', []]);
  answers['/api/entity-layout/follow'] = { ok: true, following: true };
  input('#zvRoomFollow').click();
  await expect.poll(() => input('#zvRoomFollow').textContent).toBe('Laid out like your account page');
  expect(sentTo('/api/entity-layout/follow')).toEqual([{ type: 'company' }]);
});

test('the card of a shared person has each of their numbers', () => {
  Object.assign(on._entityContactObjs, { 'ida@marsvik.no': { phone: '+47 55', mobile: '+47 900', directPhone: '+47 55' } });
  on._roomOpenSharedContact('r1', 'ida@marsvik.no');
  expect(document.querySelector('#roomMiniModal')?.textContent).toContain('+47 900, +47 55');
  on._roomCloseMini();
});
