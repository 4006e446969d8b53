import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import { setupAnswer } from '#frame/help/shared/setup-answer.ts';

openFrame();
const company = { id: '1183', name: 'Marsvik Seafood' };
const served = serve({
  '/api/config': {},
  '/api/entity/record': { ok: true, record: company },
  '/api/chat/ask': { ok: false, error: 'No AI is set up yet.', needsSetup: true },
  '/api/chat/inbox': {
    ok: true,
    threads: [{ roomId: 'r1', title: 'Ben', lastText: 'Hi', lastAt: '', unread: 12 }],
    unread: 12,
    me: { email: '', installId: 'i' },
  },
  '/api/chat/thread': {
    ok: true,
    title: 'Ben Orlick',
    messages: [{ id: 'm1', roomId: 'r1', text: '<b>Hi</b> https://harlow.example/price.', authorName: 'Ben' }],
    me: { email: '', installId: 'i' },
  },
  '/api/chat/read': { ok: true },
  '/api/entity-search': { ok: true, results: [] },
  '/api/automations': { ok: true, pending: [] },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const text = (id: string): string => document.getElementById(id)?.textContent.trim() ?? '';
const titleOf = (id: string): string => document.getElementById(id)?.title ?? '';
const messages = (): string[] =>
  [...document.querySelectorAll('#dashMessages > *')].map((one) => one.textContent.replace(/\s+/g, ' ').trim());
async function say(words: string): Promise<void> {
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput');
  if (box) box.value = words;
  await on._dashSend();
}

beforeEach(async () => {
  on._zvChatClose();
  localStorage.removeItem('zvDockLast');
  Object.assign(on._ZV_CHAT, { unread: 0, msgUnread: 0, kinds: {}, news: [] });
  await on.goPanel('summary');
  on._zvDockShow('chat');
  on._dashClearThread();
  await on.goPanel('companies');
  on._zvChatLauncherSync();
});

test('a record that nobody names yet goes by its id, is asked for once, and then by its name', async () => {
  await on.goPanel('companies');
  on._navTrack({ kind: 'entity', type: 'company', id: '1183' });
  expect(on._zvChatCtxChipText()).toBe('Companies › company #1183');
  expect(on._zvChatCtxLine()).toBe('The user is looking at the Companies page in zovira, with this record open: company #1183.');
  await vi.waitFor(() => expect(on._zvChatCtxChipText()).toBe('Companies › Marsvik Seafood'));
  expect(on._zvChatCtxLine()).toContain('company "Marsvik Seafood" (id 1183).');
  Object.assign(window, { _zvSignalsLine: () => 'Current state of this account: 3 tasks due.' });
  expect(on._zvChatCtxLine()).toContain('Current state of all accounts: 3 tasks due.');
  Reflect.deleteProperty(window, '_zvSignalsLine');
  expect(served.asked.filter(({ path }) => path === '/api/entity/record')).toHaveLength(1);
  on._zvChatCtxSet(false);
  expect([on._zvChatCtxLine(), document.querySelector<HTMLTextAreaElement>('#dashInput')?.placeholder]).toEqual([
    '',
    'Ask anything, by name',
  ]);
  on._zvChatCtxSet(true);
  expect(on._zvChatTypeLabel('meeting')).toBe('Meetings');
});

test('what comes while the dock is closed is counted by kind and rings in the leading colour', () => {
  const dot = (): [string, string, string] => [
    text('zvChatDot'),
    titleOf('zvChatLaunch'),
    document.getElementById('zvChatLaunch')?.style.getPropertyValue('--zv-nc') ?? '',
  ];
  on._zvChatBadgeRender();
  expect(titleOf('zvChatLaunch')).toBe('Ask zovira about this page — or anything else');
  on._zvChatNotify();
  expect(dot()).toEqual(['1', '1 update — click to see what happened', '#06b6d4']);
  on._ZV_CHAT.msgUnread = 2;
  on._zvChatBadgeRender();
  expect(dot()).toEqual(['3', 'New message · 2 messages · 1 update — click to see what happened', '#3b82f6']);
  on._zvChatNotify(7, [{ kind: 'lead' }, { kind: 'zone' }, { kind: 'zone' }]);
  expect(dot()).toEqual(['9+', 'Zone activity · 2 messages · 8 updates — click to see what happened', '#9333ea']);
  expect(on._ZV_CHAT.kinds).toEqual({ reply: 1, lead: 1, zone: 2 });
});

test('an open dock takes news without counting, the last thirty', () => {
  on._zvChatOpen();
  const news = Array.from({ length: 31 }, (_, at) => ({ kind: 'lead' as const, title: `Lead ${at}` }));
  on._zvChatNotify(31, news);
  expect([on._ZV_CHAT.unread, on._ZV_CHAT.news.length, text('zvChatNews').startsWith('Lead 30')]).toEqual([0, 30, true]);
});

test('the dock borrows the one chat and hands it back; with nowhere to go it is kept and says so', async () => {
  const home = document.getElementById('dashThread');
  on._zvChatOpen();
  expect([home?.contains(document.getElementById('dashMessages')), text('zvChatEmptyWhere')]).toEqual([
    false,
    'You’re on Companies. "How do I…" is answered from this page’s help.',
  ]);
  await say('What did we promise?');
  expect(messages()).toEqual(['What did we promise?', expect.stringMatching(/^No AI is set up yet\.\s*Open Settings\s*Look in the help$/)]);
  on._zvChatClose();
  expect([home?.contains(document.getElementById('dashMessages')), document.getElementById('zvChatDock')]).toEqual([true, null]);

  on._zvChatOpen();
  const place = home?.parentElement;
  home?.remove();
  on._zvChatClose();
  expect([document.getElementById('dashMessages')?.parentElement, text('toasts')]).toEqual([
    document.body,
    expect.stringContaining('Chat could not return to the Dashboard'),
  ]);
  const lost = document.getElementById('dashMessages');
  if (home && lost) home.append(lost);
  lost?.removeAttribute('style');
  if (home) place?.prepend(home);
});

test('what was said to the assistant outlives a look at the other views, also an answer that comes meanwhile', async () => {
  let answer: (given: unknown) => void = () => {};
  served.answers['/api/chat/ask'] = () => new Promise((done) => (answer = done));
  on._zvChatOpen();
  const asked = say('One');
  await on._zvChatInboxLoad();
  on._zvDockShow('messages');
  expect([messages(), text('zvPillMsgN')]).toEqual([['New message', expect.stringContaining('Ben')], '9+']);
  await on._zvChatOpenThread('r1');
  expect([messages(), document.querySelector<HTMLTextAreaElement>('#dashInput')?.placeholder]).toEqual([
    ['Ben <b>Hi</b> https://harlow.example/price.'],
    'Message Ben Orlick…',
  ]);
  expect(document.querySelector('#dashMessages a')?.getAttribute('href')).toBe('https://harlow.example/price');
  answer({ ok: true, text: 'Two' });
  await asked;
  on._zvChatBackToAI();
  expect([on._ZV_DOCK.view, on._zvChatThread]).toEqual(['messages', null]);
  on._zvDockShow('automations');
  on._zvDockShow('chat');
  expect([messages(), on._zvChatAiHtml]).toEqual([['One', 'Two'], null]);
});

test('an answer that came after the dock was closed on another view is what the launcher opens', async () => {
  const answer = Promise.withResolvers<unknown>();
  served.answers['/api/chat/ask'] = () => answer.promise;
  on._zvChatOpen();
  const asked = say('One');
  on._zvDockShow('automations');
  on._zvChatClose();
  answer.resolve({ ok: true, text: 'Two' });
  await asked;
  on._zvChatOpen();
  expect([on._ZV_DOCK.view, messages()]).toEqual(['chat', ['One', 'Two']]);
  on._zvDockShow('automations');
  on._zvChatClose();
  on._zvChatOpen();
  expect(on._ZV_DOCK.view).toBe('automations');
});

test('a press on a chip that moved a little is a press; one that moved on drags the chips and presses nothing', () => {
  const pressed = vi.fn();
  const chip = document.getElementById('zvChatLaunch') as HTMLElement;
  chip.setPointerCapture = (): void => {};
  chip.onclick = pressed;
  const drag = (by: number): void => {
    const at = (x: number): PointerEventInit => ({ clientX: x, clientY: 300, pointerId: 1, bubbles: true });
    chip.dispatchEvent(new PointerEvent('pointerdown', at(300)));
    chip.dispatchEvent(new PointerEvent('pointermove', at(300 - by)));
    chip.dispatchEvent(new PointerEvent('pointerup', at(300 - by)));
    chip.click();
  };
  drag(3);
  expect([pressed.mock.calls.length, localStorage.getItem('zovira_pagechips_pos')]).toEqual([1, null]);
  drag(50);
  expect([pressed.mock.calls.length, localStorage.getItem('zovira_pagechips_pos')]).toEqual([1, expect.stringContaining('"right":')]);
  chip.dispatchEvent(new MouseEvent('dblclick'));
  expect(localStorage.getItem('zovira_pagechips_pos')).toBeNull();
});

test('a quick action without an icon of its own takes the one of what it does', async () => {
  let saved: Record<string, string>[] = [{ id: 'qa1', icon: 'star', label: 'Old', type: 'chat', value: '' }];
  served.answers['/api/config'] = () => ({ quickActions: saved });
  served.answers['POST /api/config'] = ({ quickActions }: { quickActions: typeof saved }) => ((saved = quickActions), { ok: true });
  const save = async (type: string, value: string, icon = ''): Promise<unknown> => {
    const before = saved.length;
    on._qaEdit(null, -1);
    const form = document.querySelector<HTMLFormElement>('dialog form');
    const set = (name: string, to: string): void => void Object.assign(form?.elements.namedItem(name) ?? {}, { value: to });
    set('type', type);
    on._qaKind(type);
    set('value', value);
    if (icon) on._qaIcon(icon);
    form?.querySelector<HTMLButtonElement>('[value=save]')?.click();
    await vi.waitFor(() => expect(saved).toHaveLength(before + 1));
    return [saved.at(-1)?.['icon'], saved.at(-1)?.['label']];
  };
  expect(await save('action', 'cleardash')).toEqual(['trash', 'Action']);
  expect(await save('action', 'cleardash', 'rocket')).toEqual(['rocket', 'Action']);
  expect(await save('navigate', 'companies')).toEqual(['building', 'Action']);
  expect(await save('url', ' https://example.com ')).toEqual(['bookmark', 'Action']);
  expect(saved.at(-1)?.['value']).toBe('https://example.com');
  on._qaEdit({ id: 'qa', icon: '', label: 'Hot', type: 'chat', value: 'Who is hot?' }, 0);
  for (const type of ['navigate', 'chat']) on._qaKind(type);
  expect(document.querySelector<HTMLInputElement>('#qaValInput')?.value).toBe('Who is hot?');
  document.querySelector('dialog')?.remove();
});

test('a command goes to the page where its feature is missing; a question without words asks its name', async () => {
  vi.stubGlobal('openNewOpportunityModal', undefined);
  on._qaRun({ id: '', icon: '', label: '', type: 'action', value: 'newopp' });
  expect(on._activePanel).toBe('opportunities');
  on._qaRun({ id: '', icon: '', label: 'Boats', type: 'navigate', value: 'custom:boat' });
  expect(document.querySelector('#toasts > :last-child .toast-title')?.textContent).toBe('“Boats” leads nowhere');
  const opened = vi.spyOn(window, 'open').mockReturnValue(null);
  for (const value of ['quill.example/a', 'portal.quill.example:8443', 'mailto:ann@quill.example', 'javascript:alert(1)', 'file:///etc'])
    on._qaRun({ id: '', icon: '', label: value, type: 'url', value });
  const addresses = opened.mock.calls.map(([address]) => address);
  expect(addresses).toEqual(['https://quill.example/a', 'https://portal.quill.example:8443/', 'mailto:ann@quill.example']);
  opened.mockRestore();
  served.answers['/api/chat/ask'] = { ok: true, text: 'Yes' };
  on._qaRun({ id: '', icon: '', label: 'Who waits?', type: 'chat', value: '' });
  await vi.waitFor(() => expect(messages()).toEqual(['Who waits?', 'Yes']));
});

const hit = (id: string, entityType: string, name: string): object => ({ id, entityType, name, sub: '', entityLabel: '' });

test('a hit opens its own record, also once a later list has been drawn', async () => {
  const opened = vi.fn();
  vi.stubGlobal('_openEntityPage', opened);
  served.answers['/api/entity-search'] = { ok: true, results: Array.from({ length: 25 }, (_, at) => hit(`l${at}`, 'lead', 'Dana Lee')) };
  await say('Dana Lee');
  served.answers['/api/entity-search'] = { ok: true, results: [hit('c1', 'contact', 'Ben Orlick')] };
  await say('find Ben');
  const rows = document.querySelectorAll<HTMLElement>('[data-hit-idx] button');
  for (const at of [0, 9, 10]) rows[at]?.click();
  expect([rows.length, opened.mock.calls.join(' ')]).toEqual([11, 'lead,l0 lead,l9 contact,c1']);
});

test('somebody new at a partner is added there', async () => {
  served.answers['/api/entity-search'] = { ok: true, results: [hit('p1', 'partner', 'Harlow')] };
  const add = vi.fn();
  Object.assign(window, { _openEntityPage: vi.fn(), _entityAddContact: add });
  await on._dashLocalAddContact('Ann', 'Lee', '', 'Harlow');
  expect(add).toHaveBeenCalledWith('partner', 'p1');
});

test('an answer to a conversation that was ended meanwhile is dropped', async () => {
  const { promise, resolve } = Promise.withResolvers();
  served.answers['/api/chat/ask'] = () => promise;
  const asked = say('why?');
  on._dashClearThread();
  resolve({ ok: true, text: 'Late' });
  await asked;
  expect([messages(), on._dashHistory, document.querySelector('.ai-thinking')]).toEqual([[], [], null]);
});

test('a question that failed stands in the box again with its tags, but not over other words, nor once tools did something', async () => {
  const box = (): HTMLTextAreaElement => document.querySelector('#dashInput')!;
  const asked = (): unknown => served.asked.findLast(({ path }) => path === '/api/chat/ask')?.body;
  served.answers['/api/chat/ask'] = { ok: false, error: 'No answer after 180 s.' };
  on._dashMentionItems = [{ type: 'company', id: 'c7', value: 'Harlow', label: 'Harlow', sub: '' }];
  box().value = 'Who decides at @Har';
  on._dashSelectMention(0);
  await on._dashSend();
  expect(box().value).toBe('Who decides at @Harlow');
  const sent = on._dashSend();
  box().value = 'And who';
  await sent;
  expect([box().value, asked()]).toEqual([
    'And who',
    expect.objectContaining({ mentions: [{ type: 'company', id: 'c7', label: 'Harlow' }] }),
  ]);
  const action = { type: 'record', entityType: 'company', entityId: 'c7', label: 'Harlow' };
  served.answers['/api/chat/ask'] = { ok: false, error: 'No answer after 180 s.', actions: [action] };
  await say('Note that they like blue');
  expect(box().value).toBe('');
});

test('a question that takes too long is stopped, and stands in the box again', async () => {
  const { promise, resolve } = Promise.withResolvers();
  served.answers['/api/chat/ask'] = () => promise;
  served.answers['/api/chat/stop'] = () => (resolve({ ok: false, error: 'Stopped.' }), { ok: true });
  const sent = say('Why so long?');
  await vi.waitFor(() => expect(messages().at(-1)).toBe('Thinking… Stop'));
  document.querySelector<HTMLButtonElement>('.dash-msg-ai.loading button')!.click();
  await sent;
  const [asked, stopped] = ['ask', 'stop'].map((name) => served.asked.findLast(({ path }) => path === `/api/chat/${name}`)?.body);
  expect((stopped as { key: string }).key).toBe((asked as { key: string }).key);
  expect([messages().at(-1), document.querySelector<HTMLTextAreaElement>('#dashInput')!.value]).toEqual(['Stopped.', 'Why so long?']);
});

test('an answer stands under its own question, also when a later one was answered first', async () => {
  const { promise, resolve } = Promise.withResolvers();
  served.answers['/api/chat/ask'] = ({ text: asked }: { text: string }) => (asked === 'why?' ? promise : { ok: true, text: 'Second' });
  const slow = say('why?');
  await say('and how?');
  expect(messages()).toEqual(['why?', 'Thinking… Stop', 'and how?', 'Second']);
  resolve({ ok: true, text: 'First' });
  await slow;
  expect(messages()).toEqual(['why?', 'First', 'and how?', 'Second']);
  expect(on._dashHistory.map(({ content }) => content)).toEqual(messages());
});

test('a question is about the account that it names, then the one whose page was opened since', async () => {
  served.answers['/api/chat/ask'] = { ok: true, text: 'Yes' };
  served.answers['/api/entity-search'] = { ok: true, results: [hit('c1', 'company', 'Harlow Foods')] };
  const about = async (question: string): Promise<unknown> => {
    await say(question);
    const { body } = served.asked.findLast(({ path }) => path === '/api/chat/ask') ?? {};
    return (body as { about: { id: string }[] }).about.map(({ id }) => id);
  };
  expect(await about('What does Harlow Foods make?')).toEqual(['c1']);
  on._navTrack({ kind: 'entity', type: 'company', id: '1183' });
  expect(await about('what do they owe us?')).toEqual(['1183']);
  expect(await about('And what does Harlow Foods owe us?')).toEqual(['c1', '1183']);
  expect(await about('since when?')).toEqual(['c1', '1183']);
  const alike = ['c1', 'c2'].map((id) => hit(id, 'company', 'Harlow Foods'));
  served.answers['/api/entity-search'] = { ok: true, results: [...alike, hit('c3', 'company', 'Harlow Foods East')] };
  on._dashClearThread();
  expect(await about('What does Harlow Foods make?')).toEqual(['1183']);
  const isOther = async (question: string): Promise<unknown> => {
    await say(question);
    return (served.asked.findLast(({ path }) => path === '/api/chat/ask')?.body as { isOther?: boolean } | undefined)?.isOther;
  };
  on._dashClearThread();
  expect([await isOther('Remind me to call Harlow'), await isOther('and to write to them')]).toEqual([true, true]);
  served.answers['/api/entity-search'] = { ok: true, results: [] };
  on._dashClearThread();
  expect(await isOther('Remind me on Friday')).toBe(false);
  served.answers['/api/entity-search'] = { ok: true, results: [hit('p1', 'contact', 'Ben Orlick')] };
  served.answers['/api/entity/record'] = { ok: true, record: { id: 'p1', companyId: 'c9', company: 'Orlick' } };
  served.answers['/api/chat/ask'] = { ok: false, error: 'No AI provider configured', needsSetup: true };
  expect(await about('Call Ben Orlick on Friday')).toEqual(['c9', '1183']);
  expect(document.querySelector('.dash-msg-ai:last-child [data-id="c9"]')?.textContent).toContain('Orlick');
});

test('whom the AI refuses until their address is verified is led there, or to the help', async () => {
  served.answers['/api/chat/ask'] = { ok: false, error: 'This install is not verified.', needsAddress: true };
  on._dashClearThread();
  await on._dashQuick('How do I import a list?');
  const offers = (): unknown[] =>
    [...document.querySelectorAll('.dash-msg-ai:last-child .dash-actions button')].map((one) => one.textContent);
  await vi.waitFor(() => expect(offers()).toEqual(['Verify your address', 'Look in the help']));
  // On the dashboard the help answers in the same place.
  await on.goPanel('summary');
  on._zvChatAskSupport('How do I import a list?');
  expect(document.getElementById('zvChatDock')).toBeNull();
  on._zvDockShow('chat');
  await on.goPanel('companies');
});

test('what is asked elsewhere reaches the assistant, and not the colleague whose conversation was left open; they wait unread', async () => {
  served.answers['/api/chat/ask'] = { ok: true, text: 'Three' };
  const box = (): HTMLTextAreaElement => document.querySelector('#dashInput')!;
  const counts = (): number[] => ['read', 'inbox'].map((name) => served.asked.filter(({ path }) => path === `/api/chat/${name}`).length);
  on._zvChatOpen();
  await on._zvChatOpenThread('r1');
  box().value = 'For Ben alone';
  on._zvChatClose();
  const [read, inbox = 0] = counts();
  on._zvDataApply(new Set(['room_chat']));
  await vi.waitFor(() => expect(counts()).toEqual([read, inbox + 1]));
  on.cmdChip('Which deals are at risk?');
  await vi.waitFor(() => expect(messages()).toEqual(['Which deals are at risk?', 'Three']));
  expect([box().value, served.asked.some(({ path }) => path === '/api/shared/room/chat')]).toEqual(['', false]);
  await on._zvChatOpenThread('r1');
  expect(box().value).toBe('For Ben alone');
  box().value = '';
});

test('what is typed among the conversations is no question to the assistant, and goes to whom one chooses', async () => {
  const box = (): HTMLTextAreaElement => document.querySelector('#dashInput')!;
  on._zvChatOpen();
  on._zvDockShow('messages');
  served.asked.length = 0;
  await say('In at three');
  const picker = document.querySelector<HTMLDialogElement>('#zvChatNewDm');
  expect([picker?.open, served.asked.some(({ path }) => path === '/api/chat/ask'), box().value]).toEqual([true, false, 'In at three']);
  picker?.close();
  await on._zvChatOpenThread('r1');
  expect(box().value).toBe('In at three');
  box().value = '';
  on._zvDockShow('messages');
  box().value = 'Which deals are at risk?';
  on._zvDockShow('chat');
  expect(box().value).toBe('Which deals are at risk?');
  box().value = '';
  on._zvDockShow('messages');
  expect(box().value).toBe('');
});

test('a computer without Messages offers no texts beside the chat', async () => {
  on._zvChatOpen();
  await on._zvChatOpenThread('r1');
  const head = [...document.querySelectorAll<HTMLElement>('#zvThreadHead button')];
  expect(head.map(({ ariaLabel }) => ariaLabel)).toEqual(['Back', 'Close this conversation']);
  await on._zvChatNotifyOpen();
  const dialog = document.querySelector<HTMLDialogElement>('#zvChatNtf');
  expect([...(dialog?.querySelectorAll('input') ?? [])].map(({ id }) => id)).toEqual(['zvChatNtfEm']);
  dialog?.close();
});

test('who reads back in a conversation stays there until something new is said', async () => {
  const said = (count: number) =>
    Array.from({ length: count }, (_, at) => ({ id: `m${at}`, roomId: 'r1', text: 'Line\n'.repeat(9), authorName: 'Ben' }));
  const before = served.answers['/api/chat/thread'];
  served.answers['/api/chat/thread'] = { ...Object(before), messages: said(40) };
  const drawn = (): Promise<unknown> => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  const list = document.getElementById('dashMessages')!;
  let end = 0;
  // Asked as soon as the messages stand there: a quick reader scrolls before the window has drawn them.
  served.answers['/api/chat/read'] = () => {
    end ||= list.scrollTop;
    list.scrollTop = 120;
    return { ok: true };
  };
  on._zvChatOpen();
  await on._zvChatOpenThread('r1');
  await drawn();
  expect(end).toBeGreaterThan(200);
  expect(list.scrollTop).toBe(120);
  served.answers['/api/chat/read'] = { ok: true };
  for (const place of [120, 0]) {
    list.scrollTop = place;
    await drawn();
    const reads = served.asked.length;
    on._zvDataApply(new Set(['automation_pending']));
    await vi.waitFor(() => expect(served.asked.slice(reads).some(({ path }) => path === '/api/chat/inbox')).toBe(true));
    expect(list.scrollTop).toBe(place);
  }
  list.scrollTop = 120;
  await drawn();
  // As on its way between the dock and its home.
  list.parentElement!.append(list);
  await drawn();
  on._zvDataApply(new Set(['automation_pending']));
  await vi.waitFor(() => expect(list.scrollTop).toBe(end));
  served.answers['/api/chat/thread'] = { ...Object(before), messages: said(41) };
  on._zvDataApply(new Set(['room_chat']));
  await vi.waitFor(() => expect(list.scrollTop).toBeGreaterThan(end));
  served.answers['/api/chat/thread'] = before;
});

test('what was answered while another page showed, or in the dock, is in view at home, and rings no more', async () => {
  const list = document.getElementById('dashMessages')!;
  const answer = async (words: string): Promise<void> => {
    served.answers['/api/chat/ask'] = { ok: true, text: words };
    await say('What is new?');
  };
  list.style.cssText = 'flex: none; height: 200px';
  const isAtEnd = (): boolean => list.scrollTop > 100 && list.scrollHeight - list.clientHeight - list.scrollTop < 2;
  await on.goPanel('summary');
  await answer('Line\n\n'.repeat(60));
  // A long one is read from its beginning.
  expect(Math.abs(list.lastElementChild!.getBoundingClientRect().top - list.getBoundingClientRect().top)).toBeLessThan(2);
  await on.goPanel('companies');
  on._zvChatNotify(1, [{ kind: 'zone', title: 'A reader came' }]);
  await answer('Nothing.');
  expect(on._ZV_CHAT.unread).toBe(2);
  await on.goPanel('summary');
  await vi.waitFor(() => expect(isAtEnd()).toBe(true));
  on._zvChatLauncherSync();
  // Only the answer was read there.
  expect(on._ZV_CHAT).toMatchObject({ unread: 1, kinds: { zone: 1, reply: 0 } });
  await on.goPanel('companies');
  on._zvChatOpen();
  on._zvChatClose();
  await on.goPanel('summary');
  await vi.waitFor(() => expect(isAtEnd()).toBe(true));
  list.style.cssText = '';
});

test('a question of several lines leaves the end of the answer in view', async () => {
  served.answers['/api/chat/ask'] = { ok: true, text: 'Line\n\n'.repeat(60) };
  on._zvChatOpen();
  await say('What is new?');
  const list = document.getElementById('dashMessages')!;
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput')!;
  const below = (): number => Math.round(list.scrollHeight - list.clientHeight - list.scrollTop);
  await vi.waitFor(() => expect(list.scrollHeight).toBeGreaterThan(list.clientHeight + 100));
  list.scrollTop = list.scrollHeight;
  const height = list.clientHeight;
  box.value = 'One\nTwo\nThree';
  await vi.waitFor(() => expect(list.clientHeight).toBeLessThan(height));
  await vi.waitFor(() => expect(below()).toBeLessThan(2));
  box.value = '';
});

test('an answer on the setup follows it until the conversation goes on', async () => {
  const next = { title: 'Connect your mailbox', why: 'Your mail is filed.', ask: '', open: 'connect_mail' };
  const { text: told, actions } = setupAnswer({ done: 1, total: 9, next });
  served.answers['/api/chat/ask'] = { ok: true, text: told, actions, isSetup: true };
  await say('walk me through setting it up');
  on._dashFollowSetup({ done: 2, total: 9, next: { ...next, title: 'Say who you are' } });
  expect(messages().at(-1)).toMatch(/^Say who you are comes next.*2 of 9.*Say who you are$/);
  served.answers['/api/chat/ask'] = { ok: true, text: 'Hello.' };
  await say('hello');
  on._dashFollowSetup({ done: 9, total: 9 });
  expect(messages().at(-1)).toBe('Hello.');
});

test('a text input takes a compact tag at its caret, and none within an address', async () => {
  served.answers['/api/entity-search'] = { ok: true, results: [hit('c1', 'company', 'Harlow Foods')] };
  const input = document.body.appendChild(document.createElement('input'));
  on.initMentionInput(input);
  const type = (words: string, caret: number): void => {
    input.value = words;
    input.setSelectionRange(caret, caret);
    input.dispatchEvent(new Event('input'));
  };
  type('ask @harabout it', 8);
  await vi.waitFor(() => expect(text('mentionPopup')).toContain('Harlow Foods'));
  type('ask @harlabout it', 9);
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  expect(input.value).toBe('ask @harlabout it');
  await vi.waitFor(() => expect(input.value).toBe('ask @HarlowFoods about it'));
  input.remove();
});

test.each([
  ['Who decides at @har', true],
  ['Add contact Bo Lind bo@har', false],
  ['Offer them 20 @ 450', false],
])('Enter after "%s" takes the record that is found: %s', async (typed, takes) => {
  served.answers['/api/entity-search'] = { ok: true, results: [hit('c1', 'company', 'Harlow Foods')] };
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput')!;
  box.value = typed;
  on._dashInputChanged(box);
  await vi.waitFor(() => expect(text('dashMentionList')).toContain('Harlow Foods'));
  expect(on._dashMentionKey(new KeyboardEvent('keydown', { key: 'Enter' }))).toBe(takes);
  expect(box.value).toBe(takes ? 'Who decides at @Harlow Foods ' : typed);
  on._dashHideMention();
  box.value = '';
});

test.each([
  ['Who decides at @harlow', [], 'Who decides at @Harlow Foods '],
  ['Who decides at @har today?', ['Who decides at @har today?'], ''],
])('Enter that is pressed before the list has caught up with "%s" waits for it', async (typed, asked, left) => {
  const found = new Map([
    ['har', hit('c0', 'company', 'Harbour')],
    ['harlow', hit('c1', 'company', 'Harlow Foods')],
  ]);
  served.answers['/api/entity-search'] = () => ({ ok: true, results: [found.get(served.asked.at(-1)?.query.get('q') ?? '') ?? []].flat() });
  served.answers['/api/chat/ask'] = { ok: true, text: 'Dana.' };
  served.asked.length = 0;
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput')!;
  const type = (words: string): void => {
    box.value = words;
    on._dashInputChanged(box);
  };
  type('Who decides at @har');
  await vi.waitFor(() => expect(text('dashMentionList')).toContain('Harbour'));
  type(typed);
  box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  const sent = (): unknown[] => served.asked.flatMap(({ path, body }) => (path === '/api/chat/ask' ? (body as { text: string }).text : []));
  await vi.waitFor(() => expect([box.value, sent()]).toEqual([left, asked]));
  on._dashHideMention();
  box.value = '';
  on._dashSelectedEntity = null;
});

test('a question carries the records whose tags stand in it: of two people of one name, the one picked last', async () => {
  served.answers['/api/chat/ask'] = { ok: true, text: 'Nothing new.' };
  const box = document.querySelector<HTMLTextAreaElement>('#dashInput')!;
  const pick = (id: string, label: string): void => {
    on._dashMentionItems = [{ type: 'contact', id, value: label, label, sub: '' }];
    box.value = 'What is new with @';
    on._dashSelectMention(0);
  };
  pick('ann', 'Ann');
  pick('wrong', 'Anna Lee');
  pick('right', 'Anna Lee');
  await on._dashSend();
  expect(served.asked.findLast(({ path }) => path === '/api/chat/ask')?.body).toMatchObject({ mentions: [{ id: 'right' }] });
});

test('an insight that comes after another record was opened is dropped', async () => {
  const { promise, resolve } = Promise.withResolvers();
  served.answers['/api/ai/summarize-entity'] = () => promise;
  const card = document.body.appendChild(document.createElement('div'));
  const open = (id: string): void => {
    vi.stubGlobal('_entityDetailState', { type: 'company', id, record: { id } });
    card.innerHTML = on._aiInsightsCardHtml('company').text;
  };
  open('first');
  const slow = on.aiSummarize('company');
  open('second');
  resolve({ ok: true, text: 'Summed up', provider: 'openai', model: 'm', contextStats: { documents: 1 } });
  await slow;
  expect([text('companyAiInsightsBody'), on._aiState.company.lastSummary]).toEqual(['', '']);
  await on.aiSummarize('company');
  // Its record is written, and the card drawn anew.
  open('second');
  expect([text('companyAiInsightsBody'), text('companyAiInsightsModelLabel')]).toEqual(['Summed up', '· openai / m · 1 doc in context']);
  card.remove();
});

test.each(['company', 'custom_entity'])(
  'an insight on a %s that comes while a contact is open stands there on the way back',
  async (et) => {
    const { promise, resolve } = Promise.withResolvers();
    served.answers['/api/ai/summarize-entity'] = () => promise;
    const card = document.body.appendChild(document.createElement('div'));
    const open = (variant: string, type: string, id: string): void => {
      vi.stubGlobal('_entityDetailState', { type, id, record: { id } });
      card.innerHTML = on._aiInsightsCardHtml(variant).text;
    };
    const type = et === 'company' ? et : 'partner';
    open(et, type, 'first');
    const slow = on.aiSummarize(et);
    open('contact', 'contact', 'ann');
    resolve({ ok: true, text: 'Summed up', provider: 'openai', model: 'm', contextStats: { documents: 0 } });
    await slow;
    open(et, type, 'first');
    expect(text(`${et === 'company' ? et : 'ce'}AiInsightsBody`)).toBe('Summed up');
    card.remove();
  },
);

test('what a reply about a record prepared keeps its button when the card is drawn anew, until the next question', async () => {
  vi.stubGlobal('_entityDetailState', { type: 'company', id: 'c3', record: { id: 'c3', name: 'Harlow' } });
  const made = { type: 'pending_create', entityType: 'contact', entityId: 'k1', label: 'Karin Voss' };
  served.answers['/api/chat/ask'] = { ok: true, text: 'Karin waits for your review.', actions: [made] };
  const card = document.body.appendChild(document.createElement('div'));
  const draw = (): string => {
    card.innerHTML = on._aiInsightsCardHtml('company').text;
    return card.querySelector('[role=log]')!.textContent;
  };
  const say = (words: string): Promise<void> => {
    card.querySelector('textarea')!.value = words;
    return on.aiChatSend('company');
  };
  draw();
  await say('Add Karin Voss');
  expect(draw()).toContain('Review: Karin Voss');
  served.answers['/api/chat/ask'] = { ok: true, text: 'Nobody.', actions: [] };
  await say('Who else?');
  expect(draw()).not.toContain('Review: Karin Voss');
  card.remove();
});

test('a chat about a record is saved without the reply that is still being written', async () => {
  vi.stubGlobal('_entityDetailState', { type: 'company', id: 'c1', record: { id: 'c1', name: 'Harlow' } });
  served.answers['/api/ai/chat-note'] = { ok: true };
  const messages = ['Who buys?', 'Ann.', 'Since when?', '…'].map((content, at) => ({ role: at % 2 ? 'assistant' : 'user', content }));
  Object.assign(on._aiState.company, { lastEntityId: 'c1', messages });
  await on.aiSaveChatAsNote('company');
  const saved = served.asked.find(({ path }) => path === '/api/ai/chat-note');
  expect(saved?.body).toMatchObject({ messageCount: 3, text: expect.stringMatching(/Since when\?$/) });
});

test('a chat about a record names those whose tags still stand in the question', async () => {
  vi.stubGlobal('_entityDetailState', { type: 'company', id: 'c2', record: { id: 'c2', name: 'Harlow' } });
  served.answers['/api/chat/ask'] = { ok: true, text: 'More.', actions: [] };
  const card = document.body.appendChild(document.createElement('div'));
  card.innerHTML = on._aiInsightsCardHtml('company').text;
  on._aiState.company.mentions = ['Ann Holm', 'Ben Ode'].map((label) => ({ type: 'contact', id: label, label }));
  card.querySelector('textarea')!.value = 'What does @BenOde want?';
  await on.aiChatSend('company');
  expect(served.asked.findLast(({ path }) => path === '/api/chat/ask')?.body).toMatchObject({ mentions: [{ id: 'Ben Ode' }] });
  card.remove();
});

test('the box of the Chat page ends just above the bottom of a zoomed page', () => {
  const area = document.body.appendChild(document.createElement('div'));
  area.style.cssText = 'height:900px;overflow:auto;zoom:1.1';
  area.innerHTML = '<div id="chatPageMount" style="margin-top:120px"><div id="chatRoomList" style="height:1000px"></div></div>';
  on._zvChatFit();
  expect(document.getElementById('chatRoomList')?.style.height).toMatch(/^76[78]px$/);
  area.remove();
});
