import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Scorecard } from '#team/dashboard/shared/scorecard.ts';
import type { SharedRoom } from '#team/sharing/shared/share-routes.ts';

const person = (withEmail: string, withName: string, roomId = ''): object => ({ id: withEmail, withEmail, withName, roomId });
const me = { email: 'ann@quill.example', name: 'Ann', installId: 'install-ann' };
const conn = { ok: true, accepted: [person('ben@quill.example', 'Ben', 'dm_1')], pendingIn: [], pendingOut: [], me };
const account = {
  id: 'room_1',
  title: 'Marsvik',
  ownerEmail: me.email,
  collaborators: [{ email: 'ANN@quill.example' }, { email: 'cy@nib.example', name: 'Cy' }],
};
const { answers, asked } = serve({
  '/api/shared/rooms': { ok: true, rooms: [account, { id: 'dm_1', rootType: 'dm' }] },
  '/api/connect/sync': conn,
  '/api/shared/room/chat': { ok: true, messages: [], participants: [], me },
  '/api/connect/decline': { ok: true },
  '/api/config': {},
});
const sent = (path: string): unknown[] => asked.filter((one) => one.path === path).map(({ body }) => body);
openFrame();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { rewardsIn, goalsIn } = await import('./room-settings.ts');
const left = (): string => document.getElementById('chatRoomList')?.textContent ?? '';

test('people and shared accounts stand in one list; a chat goes with the second press, and a colleague is connected at once', async () => {
  await on.goPanel('chat');
  await vi.waitFor(() => expect(left()).toContain('Marsvik'));
  expect(left()).toContain('Cy');
  await on._chatOpenRoom('dm_1');
  expect(document.querySelector('#chatConvPane h2')?.textContent).toBe('Ben');
  // Only an own account takes more people.
  const offers = (): (string | null)[] =>
    Array.from(document.querySelectorAll('.chat-head .btn'), ({ ariaLabel, textContent }) => ariaLabel || textContent);
  expect(offers()).toEqual(['Chat appearance']);
  await vi.waitFor(() => expect(sent('/api/chat/read')).toEqual([{ roomId: 'dm_1' }]));
  await on._chatEmojiPick('dm_1', '👍');
  expect(document.querySelector<HTMLInputElement>('#teamChatInput_dm_1')?.value).toBe('👍');

  const remove = document.querySelector<HTMLButtonElement>('[aria-label="Remove this chat"]')!;
  remove.click();
  expect([remove.textContent, sent('/api/connect/decline')]).toEqual(['Remove?', []]);
  // The lists are read again while the question stands.
  await on._chatReloadLeft();
  expect(remove.isConnected).toBe(true);
  remove.click();
  await vi.waitFor(() => expect(sent('/api/connect/decline')).toEqual([{ fromEmail: 'ben@quill.example' }]));
  await vi.waitFor(() => expect(document.getElementById('chatConvPane')?.textContent).toContain('Select a conversation'));

  answers['/api/connect/request'] = { ok: true, team: true, roomId: 'dm_1' };
  document.querySelector<HTMLInputElement>('#chatNewEmail')!.value = 'dee@quill.example';
  await on._chatNewChat();
  expect(left()).toContain('no invite is needed');
  on._chatOpenRoom('room_1');
  expect(offers()).toEqual(['Open the account', 'Add people', 'Chat appearance']);
});

test('the list says who has written, until their conversation is opened', async () => {
  answers['/api/chat/inbox'] = {
    ok: true,
    unread: 2,
    me,
    threads: [{ roomId: 'dm_1', title: 'Ben', lastText: 'Hi', lastAt: '', unread: 2 }],
  };
  await on._chatReloadLeft();
  const counts = (): (string | null)[] => Array.from(document.querySelectorAll('.chat-row .count'), ({ textContent }) => textContent);
  expect(counts()).toEqual(['2']);
  on._chatOpenRoom('dm_1');
  on._chatOpenRoom('room_1');
  expect(counts()).toEqual([]);
});

test('lists that can’t be read stay as they were, and are never taken for empty ones', async () => {
  const { '/api/shared/rooms': rooms, '/api/connect/sync': people } = answers;
  const refused = { ok: false, error: 'The disk is full.' };
  Object.assign(answers, { '/api/shared/rooms': refused, '/api/connect/sync': refused });
  await on._chatReloadLeft();
  expect(left()).toContain('Marsvik');
  Object.assign(answers, { '/api/shared/rooms': { ok: true, rooms: [] }, '/api/connect/sync': { ...conn, accepted: [] } });
  await on._chatReloadLeft();
  expect(left()).toContain('Nobody yet');
  answers['/api/connect/sync'] = refused;
  await on._chatReloadLeft();
  expect(left()).toContain('The disk is full.Try again');
  Object.assign(answers, { '/api/shared/rooms': rooms, '/api/connect/sync': people });
});

test('what is typed for a conversation stays with it until it is sent', async () => {
  const people = [person('ben@quill.example', 'Ben', 'dm_1'), person('cy@nib.example', 'Cy', 'dm_2')];
  answers['/api/connect/sync'] = { ...conn, accepted: people };
  answers['/api/shared/rooms'] = { ok: true, rooms: ['dm_1', 'dm_2'].map((id) => ({ id, rootType: 'dm' })) };
  const line = (room: string): HTMLInputElement | null => document.querySelector(`#teamChatInput_${room}`);
  await on.loadChatPage();
  on._chatOpenRoom('dm_1');
  line('dm_1')!.value = 'About the ice';
  line('dm_1')!.dispatchEvent(new InputEvent('input'));
  await on.goPanel('dashboard');
  await on.goPanel('chat');
  expect(line('dm_1')?.value).toBe('About the ice');
  on._chatOpenRoom('dm_2');
  expect(line('dm_2')?.value).toBe('');
  on._chatOpenRoom('dm_1');
  expect(line('dm_1')?.value).toBe('About the ice');
  await on._teamChatSend('dm_1');
  on._chatOpenRoom('dm_2');
  on._chatOpenRoom('dm_1');
  expect(line('dm_1')?.value).toBe('');
});

test('who opens a conversation from the list writes in it at once', async () => {
  await on.goPanel('chat');
  await vi.waitFor(() => expect(left()).toContain('Ben'));
  on._chatOpenRoom('room_1');
  const row = document.querySelector<HTMLElement>('.chat-open[onclick*="dm_1"]')!;
  row.focus();
  row.click();
  expect(document.activeElement?.id).toBe('teamChatInput_dm_1');
});

test('a Sales Room that is read beside the list is lit there, and is left with the page', async () => {
  answers['/api/shared/rooms'] = {
    ok: true,
    rooms: [
      { id: 'dm_1', rootType: 'dm' },
      { id: 't1', rootType: 'team', title: 'Spring sprint' },
    ],
  };
  const lit = (): (string | null)[] => Array.from(document.querySelectorAll('.chat-row.on b'), ({ textContent }) => textContent);
  await on.loadChatPage();
  on._chatOpenRoom('dm_1');
  on._chatOpenRoom('t1');
  expect(lit()).toEqual(['Spring sprint']);
  await on.loadChatPage();
  expect([lit(), document.getElementById('chatConvPane')?.textContent]).toEqual([[], expect.stringContaining('Select a conversation')]);
  // One that is opened while the lists are still on their way stays.
  const loading = on.loadChatPage();
  on._chatOpenRoom('t1');
  await loading;
  expect(lit()).toEqual(['Spring sprint']);
});

test('the page of Sales Rooms follows those that come and go while it is open', async () => {
  const { followBoard } = await import('./sales-rooms.ts');
  const [spring, autumn] = ['Spring', 'Autumn'].map((title) => ({ id: title, title, rootType: 'team' }));
  const follows = async (...rooms: unknown[]): Promise<unknown[]> => {
    answers['/api/shared/rooms'] = { ok: true, rooms };
    await followBoard();
    return Array.from(document.querySelectorAll('#wrTop [role=tab]'), ({ textContent, ariaSelected }) => [textContent, ariaSelected]);
  };
  answers['/api/team-room/get'] = {
    ok: true,
    room: spring,
    leaderboard: { cards: [], totals: {}, totalPoints: 0 },
    iManage: false,
    me: '',
  };
  answers['/api/shared/rooms'] = { ok: true, rooms: [spring] };
  await on.goPanel('warroom');
  await vi.waitFor(() => expect(document.querySelector('#wrTop [role=tab]')).not.toBeNull());
  expect(await follows(spring, autumn)).toEqual([
    ['Spring', 'true'],
    ['Autumn', 'false'],
  ]);
  await on._wrSettingsOpen('Spring');
  expect(await follows(autumn)).toEqual([['Autumn', 'true']]);
  // What was being set for the one that went is not set for the other.
  await on._wrGoalsSave(document.createElement('button'));
  expect(sent('/api/team-room/settings')).toMatchObject([{ roomId: 'Spring' }]);
  document.querySelector<HTMLDialogElement>('dialog[open]')?.close();
});

test('a Sales Room among the chats has its own talk and settings, also after its page or another room’s was open', async () => {
  const rooms = ['t1', 't2'].map((id) => ({ id, title: id, rootType: 'team', mine: true }));
  const board = (room: unknown): object => ({
    ok: true,
    room,
    leaderboard: { cards: [], totals: {}, totalPoints: 0 },
    iManage: true,
    me: '',
  });
  Object.assign(answers, { '/api/shared/rooms': { ok: true, rooms }, '/api/team-room/get': board(rooms[0]) });
  await on._warRoomGoToPage('t1');
  const talk = (): unknown[] =>
    Array.from(document.querySelectorAll('.room-talk'), (one) => [one.closest('.panel')?.id, one.textContent, one.id !== '']).filter(
      ([, , isIt]) => isIt,
    );
  await vi.waitFor(() => expect(talk()).toEqual([['panel-warroom', expect.stringContaining('No messages yet'), true]]));
  await on.goPanel('chat');
  on._chatOpenRoom('t1');
  await on._warRoomTab('t1', 'chat');
  await vi.waitFor(() => expect(talk()).toEqual([['panel-chat', expect.stringContaining('No messages yet'), true]]));

  answers['/api/team-room/get'] = board(rooms[1]);
  on._chatOpenRoom('t2');
  await vi.waitFor(() => expect(document.getElementById('warRoomPane')?.textContent).toContain('Set goals'));
  document.querySelector<HTMLElement>('#warRoomPane .btn[onclick*="_wrSettingsOpen"]')!.click();
  await vi.waitFor(() => expect(document.querySelector<HTMLInputElement>('#wrSetTitle')?.value).toBe('t2'));
  document.querySelector<HTMLDialogElement>('dialog[open]')?.close();
  await on.goPanel('warroom');
  await vi.waitFor(() => expect(talk()).toEqual([['panel-warroom', expect.stringContaining('No messages yet'), true]]));
});

test('a Sales Room’s goals, quotas and rewards are worked out from the latest cards', async () => {
  const card = (name: string, points: number, metrics = {}): Scorecard => ({
    name,
    email: `${name}@q.example`,
    avatar: '',
    points,
    metrics,
  });
  const text = async (html: unknown): Promise<string> =>
    String((await html) ?? '')
      .replace(/<[^>]+>/g, ' ')
      .replace(/\s+/g, ' ');
  const place = document.createElement('div');
  const room = {
    id: 't',
    goals: { dealsWon: 50 },
    quotaA: { 'ben@q.example': 1000 },
    rewards: [
      { threshold: 100, reward: 'Lunch' },
      { threshold: 1000, reward: 'Trip' },
    ],
  } as SharedRoom;
  expect(await text(on._wrGoalsSection(room, { dealsWon: 80 }, false))).toContain('80 / 50 · 100%');
  expect(await text(on._wrGoalsSection({ id: 't' }, {}, false))).toBe('');
  expect(await text(on._wrRevenueChart([card('ben', 1, { revenueQTD: 10, revenueYTD: 2000 }), card('cy', 1)], room))).toMatch(
    /ben \$10 .*Annual: \$2K \/ \$1K · 200%/,
  );
  expect(await text(on._wrRewardsSection(room, card('ben', 600)))).toContain('You’re 400 pts from “Trip”');
  const chart = String(await on._wrPointsChart(Array.from({ length: 12 }, (_, at) => card(`m${at}`, 0))));
  expect([chart.match(/class="wr-col/g)?.length, chart.match(/--share:2"/g)?.length]).toEqual([10, 10]);
  const named = ['Dr. Ana Ruiz', 'Eva Berg', 'Eva Lund', ''].map((name) => ({ ...card('kim', 1), name }));
  place.innerHTML = String(await on._wrPointsChart(named));
  expect(Array.from(place.querySelectorAll('.wr-col > .cut'), (name) => name.textContent)).toEqual(['Ana', 'Eva B.', 'Eva L.', 'kim']);
  expect(rewardsIn('500 Lunch\n\n1,000 pts: A day off')).toEqual([
    { threshold: 500, reward: 'Lunch' },
    { threshold: 1000, reward: 'A day off' },
  ]);
  expect(rewardsIn('1.000 Ein freier Tag')).toEqual([{ threshold: 1000, reward: 'Ein freier Tag' }]);
  expect(rewardsIn("1 000 Un jour de congé\n2'500 Ein Essen\n500 100 € voucher")?.map(({ threshold }) => threshold)).toEqual([
    1000, 2500, 500,
  ]);
  for (const unclear of ['Lunch', '500', '500 pts']) expect(rewardsIn(unclear), unclear).toBeUndefined();
  place.innerHTML = '<input data-k="calls" value="-3"><input data-k="deals" value="2.7">';
  expect(goalsIn(place.querySelectorAll('input'))).toEqual({ deals: 2 });
});

test('the look of the chats is left by its own button', () => {
  on._chatPrefsOpen('r1');
  const dialog = document.querySelector('dialog')!;
  dialog.querySelector<HTMLElement>('footer .btn.primary')!.click();
  expect(dialog.open).toBe(false);
});

test('adding people to a conversation asks for a tick, and offers no button where nobody is left to add', async () => {
  const people = (): HTMLDialogElement => document.querySelector<HTMLDialogElement>('dialog#chatAddOverlay[open]')!;
  const add = (): HTMLButtonElement | null => people().querySelector('footer .btn');
  Object.assign(answers, { '/api/shared/rooms': { ok: true, rooms: [account] }, '/api/connect/sync': conn });
  await on._chatReloadLeft();
  await on._chatAddPeople('room_1');
  add()!.click();
  await vi.waitFor(() => expect(people().querySelector('#toasts > :last-child .toast-title')?.textContent).toBe('Tick somebody first'));
  people().close();
  answers['/api/connect/sync'] = { ...conn, accepted: [] };
  await on._chatReloadLeft();
  await on._chatAddPeople('room_1');
  await vi.waitFor(() => expect([people().textContent, add()]).toEqual([expect.stringContaining('not connected with anybody yet'), null]));
});
