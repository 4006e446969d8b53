import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { html } from '#core/page/html.ts';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const find = (selector: string): HTMLElement | null => document.querySelector<HTMLElement>(selector);
const box = (): HTMLTextAreaElement => find('#dashInput') as HTMLTextAreaElement;
const send = async (text: string): Promise<void> => {
  box().value = text;
  await on._dashSend();
};

beforeEach(async () => {
  for (const path of ['/api/start/ask', '/api/start/home', '/api/start/fuzzy']) delete answers[path];
  await on.goPanel('summary');
  on._zvsStartOn();
  on._zvsHome();
});

test('the chat box and the conversation that the stage borrows are the same elements that come back', async () => {
  on._zvsStartOff();
  const [input, thread] = [find('#dashInputArea'), find('#dashThread')];
  const places = (): unknown[] => [input, thread].map((one) => [one?.parentElement?.id, one?.nextElementSibling?.id]);
  const before = places();
  const shown = [...document.querySelectorAll<HTMLElement>('#dashCenter > *')].map(({ style }) => style.cssText);

  on._zvsStartOn();
  expect(places()).not.toEqual(before);
  answers['/api/ai/ask'] = { ok: true, text: 'An answer' };
  await send('what can you tell me?');
  expect(thread?.parentElement?.id).toBe('zvsAiBox');
  expect(find('#zvStartStage')?.textContent).toContain('what can you tell me?');

  on._zvsStartOff();
  expect(places()).toEqual(before);
  expect([...document.querySelectorAll<HTMLElement>('#dashCenter > *')].map(({ style }) => style.cssText)).toEqual(shown);
});

test('a notice that stays and a running import leave the chat box free', async () => {
  await page.viewport(1440, 900);
  on.showToast({
    id: 'stays',
    kind: 'info',
    title: '12 closed accounts are active again',
    msg: 'Their deals are closed.',
    persistent: true,
  });
  const sendButton = find('#dashInputBox [aria-label=Send]') as HTMLElement;
  const { x, y, width, height } = sendButton.getBoundingClientRect();
  expect(sendButton.contains(document.elementFromPoint(x + width / 2, y + height / 2))).toBe(true);
  on.dismissToast('stays');
  const imports = Promise.withResolvers<object>();
  answers['POST /api/save-upload'] = () => imports.promise;
  answers['/api/import/progress'] = { running: true, done: 2, total: 30 };
  const saved = fetch('/api/save-upload', { method: 'POST' });
  await expect.poll(() => find('#zvImpTxt')?.textContent).toBe('Importing 2 of 30 rows');
  const [bar, input] = ['#zvImpBar', '#dashInputBox'].map((one) => (find(one) as HTMLElement).getBoundingClientRect());
  expect(bar?.bottom).toBeLessThan(input?.top ?? 0);
  imports.resolve({ ok: true });
  await saved;
});

test('a box that the dock carried while the page was taken down returns to the dashboard', async () => {
  const input = find('#dashInputArea');
  await on.goPanel('companies');
  on._zvChatOpen();
  expect(input?.closest('#zvChatDock')).not.toBeNull();
  on._zvsStartOff();
  on._zvChatClose();
  expect(input?.parentElement?.id).toBe('dashMain');
});

test('a walkthrough takes what it understands; the rest goes on as a request, and Back returns to where it was typed', async () => {
  const typed = vi.fn((_state: unknown, text: string) => text.startsWith('done'));
  const view = (): ReturnType<typeof html> => html`<p id="walk">Two tasks</p>`;
  const state = { view: 'wiz', wiz: 'test_walk', step: 1, said: 'tasks', error: '' } as const;
  const after = (): never => {
    throw new Error('drawn all the same');
  };
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  on._zvsWizard({ key: 'test_walk', load: async () => ({ key: 'test_walk', open: (context) => context.done(state), view, typed, after }) });

  await on._zvsWizOpen('nothing of this name');
  expect(find('.zvh')).not.toBeNull();
  answers['/api/start/ask'] = { ok: true, view: 'act', act: 'test_walk', who: '' };
  await send('show my tasks');
  expect(find('#walk')).not.toBeNull();

  asked.length = 0;
  await send('done 2');
  expect(asked.filter(({ path }) => path === '/api/start/ask')).toEqual([]);
  answers['/api/start/ask'] = { ok: true, view: 'search', term: 'Nobody' };
  answers['/api/entity-search'] = { ok: true, results: [] };
  await send('nobody');
  expect(find('#zvStartStage')?.textContent).toContain('“Nobody”');
  on._zvsBack();
  expect(find('#walk')).not.toBeNull();
  on._zvsBack();
  expect(find('.zvh')).not.toBeNull();
});

test('the keyboard goes on at the beginning of each step, and Enter after the password leads to the next one', async () => {
  const heading = (): string | undefined => document.activeElement?.closest('h2')?.textContent;
  box().focus();
  await on._zvsWizOpen('connect_mail');
  await expect.poll(heading).toBe('Which mailbox do you write from?');
  await userEvent.fill(page.getByRole('textbox', { name: 'Address' }), 'imani@gmail.com');
  await userEvent.fill(page.getByRole('textbox', { name: 'App password' }), 'abcdabcdabcdabcd');
  await userEvent.keyboard('{Enter}');
  await expect.poll(heading).toBe('Sending and receiving');
  on._zvsHome();
  await page.getByRole('button', { name: 'Discard' }).click();
});

test('whoever comes back to the home page finds there what they looked at meanwhile', async () => {
  await on.goPanel('companies');
  on.trackRecentView({ type: 'company', id: 'c7', label: 'Marsvik Seafood' });
  await on.goPanel('summary');
  expect(find('.zvh')?.textContent).toContain('Marsvik Seafood');
});

test('an account that is asked for by its name may be a partner', async () => {
  const quay = { id: 'q1', entityType: 'partner', entityLabel: 'Partner', name: 'Quay Partners', label: 'Quay Partners', sub: '' };
  answers['/api/start/ask'] = { ok: true, view: 'search', term: 'Quay Partners', type: 'company' };
  answers['/api/entity-search'] = () => ({ ok: true, results: asked.at(-1)?.query.get('type') === 'partner' ? [quay] : [] });
  const opened = vi.spyOn(on, '_openEntityPage').mockResolvedValue();
  await send('open account Quay Partners');
  expect(opened).toHaveBeenCalledExactlyOnceWith('partner', 'q1');
  opened.mockRestore();
});

test('steps that were left for another page stand there again on the classic dashboard too, until the user ends them', async () => {
  on._zvsStartOff();
  const state = { view: 'wiz', wiz: 'half_walk', step: 2, said: 'half', error: '' } as const;
  on._zvsWizard({ key: 'half_walk', open: (context) => context.done({ ...state }), view: () => html`<p id="half">Half done</p>` });
  await on._zvsWizOpen('half_walk');
  await on.goPanel('companies');
  await on.goPanel('contacts');
  await on.goPanel('summary');
  expect(find('#half')).not.toBeNull();
  await on.goPanel('summary');
  expect(find('#half')).toBeNull();
  // So does its entry in the menu where the stage is the dashboard.
  on._zvsStartOn();
  await on._zvsWizOpen('half_walk');
  expect(find('#half')).not.toBeNull();
  on._navActivate({ id: 'summary' } as never);
  await expect.poll(() => find('#half')).toBeNull();
  on._zvsStartOff();
});

test('Back leads to the view from which a page was opened, on the classic dashboard too', async () => {
  on._zvsStartOff();
  on._zvsWizard({
    key: 'shown',
    open: (context) => context.done({ view: 'wiz', wiz: 'shown' } as never),
    view: () => html`<p id="seen">Seen</p>`,
  });
  await on._zvsWizOpen('shown');
  await on.goPanel('companies');
  on._navGoBack();
  await expect.poll(() => find('#panel-summary')?.classList.contains('active')).toBe(true);
  expect(find('#seen')).not.toBeNull();
  await on.goPanel('companies');
  await on.goPanel('summary');
  expect(find('#seen')).toBeNull();
});

test('steps that were left for a record are still there after something was done with that record', async () => {
  const state = { view: 'wiz', wiz: 'half_walk', step: 2, said: 'half', error: '' } as const;
  on._zvsWizard({ key: 'half_walk', open: (context) => context.done({ ...state }), view: () => html`<p id="half">Half done</p>` });
  await on._zvsWizOpen('half_walk');
  await on.goPanel('companies');
  answers['/api/start/fields'] = { ok: true, type: 'company', id: 'c1', name: 'Marsvik', label: 'Company', fields: [], hints: {} };
  on._zvsGlance['c1'] = { type: 'company', id: 'c1', name: 'Marsvik', actions: [] } as never;
  await on._zvsGlanceDo('c1', 'update');
  expect(find('#zvStartStage')?.textContent).toContain('Marsvik');
  const opened = vi.spyOn(on, '_openEntityPage').mockImplementation(async () => void (await on.goPanel('companies')));
  on._zvsBack();
  expect(opened).toHaveBeenCalledExactlyOnceWith('company', 'c1');
  opened.mockRestore();
  await on.goPanel('summary');
  expect(find('#half')).not.toBeNull();
});

test('a mail that is begun on somebody’s page is to them, and leaves its subject to the user', async () => {
  on._zvsGlance['n1'] = { type: 'lead', id: 'n1', name: 'Nora Falk', email: 'nora@falk.example', actions: [] } as never;
  await on._zvsGlanceDo('n1', 'email');
  const field = (id: string): string => (find(id) as HTMLInputElement).value;
  await expect.poll(() => find('#inbCmpTo2')).not.toBeNull();
  expect([field('#inbCmpTo2'), field('#inbCmpSubj2')]).toEqual(['nora@falk.example', '']);
});

test('a short name opens its record with Enter; another text goes to the chat, also one that was found too late', async () => {
  const hit = (name: string): object => ({ id: 'c1', entityType: 'company', entityLabel: 'Company', name, label: name, sub: '' });
  answers['/api/entity-search'] = { ok: true, results: [hit('Marsvik Seafood'), hit('Marsvik Ice')] };
  const opened = vi.spyOn(on, '_openEntityPage').mockResolvedValue();
  const type = async (text: string): Promise<void> => {
    box().focus();
    box().value = text;
    box().dispatchEvent(new InputEvent('input', { bubbles: true }));
    await new Promise((done) => setTimeout(done, 250));
  };
  const press = (key: string): boolean => box().dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  const chosen = (): string | undefined => find('#zvsFind .sel .n')?.textContent ?? undefined;

  for (const text of ['m', '/marsvik', 'ask @marsvik', 'one two three four five six']) {
    await type(text);
    expect(find('#zvsFind'), text).toBeNull();
  }
  await type('marsv');
  await vi.waitFor(() => expect(find('#zvsFind')?.textContent).toContain('Enter sends to the chat'));
  expect(chosen()).toBeUndefined();
  press('ArrowDown');
  press('ArrowDown');
  expect(chosen()).toBe('Marsvik Ice');
  press('Escape');
  expect(find('#zvsFind')).toBeNull();
  answers['/api/entity-search'] = { ok: true, results: [hit('Home Marsvik')] };
  await type('home');
  await vi.waitFor(() => expect(find('#zvsFind')?.textContent).toContain('Home Marsvik'));
  expect(chosen()).toBeUndefined();
  answers['/api/entity-search'] = { ok: true, results: [hit('Müller Eis'), hit('Müller Eis')] };
  await type('müller');
  await vi.waitFor(() => expect(find('#zvsFind')?.textContent).toContain('Müller Eis'));
  expect(chosen()).toBeUndefined();
  answers['/api/entity-search'] = { ok: true, results: [hit('Müller Eis')] };
  await type('mueller');
  await vi.waitFor(() => expect(chosen()).toBe('Müller Eis'));
  answers['/api/entity-search'] = { ok: true, results: [hit('Marsvik Seafood'), hit('Marsvik Ice')] };
  await type('marsvik');
  await vi.waitFor(() => expect(chosen()).toBe('Marsvik Seafood'));
  press('Enter');
  expect(opened).toHaveBeenCalledExactlyOnceWith('company', 'c1');
  expect([box().value, find('#zvsFind')]).toEqual(['', null]);
  opened.mockRestore();
});

/** Anna Berg is on file, and "update Berg" is understood. */
function onFileIsAnna(): void {
  const anna = { id: 'p1', entityType: 'contact', entityLabel: 'Contact', name: 'Anna Berg', label: 'Anna Berg', sub: '' };
  answers['/api/entity-search'] = { ok: true, results: [anna] };
  answers['/api/start/fields'] = { ok: true, type: 'contact', id: 'p1', name: 'Anna Berg', label: 'Contact', fields: [], hints: {} };
  answers['/api/start/ask'] = () => {
    const isUpdate = asked.at(-1)?.query.get('q') === 'update Berg';
    return { ok: true, view: 'search', term: 'Berg', ...(isUpdate && { update: {} }) };
  };
}

test('a name that is sent goes on from "Update a record", and what else is sent ends it', async () => {
  onFileIsAnna();
  on._zvsFocus('update ');
  await send('Berg');
  await vi.waitFor(() => expect(find('#zvStartStage')?.textContent).toContain('Update contact'));

  on._zvsFocus('update ');
  answers['/api/start/ask'] = { ok: true, view: 'home' };
  await send('home');
  expect(box().placeholder).toContain('Type here');
  answers['/api/start/ask'] = { ok: true, view: 'search', term: 'Berg' };
  const opened = vi.spyOn(on, '_openEntityPage').mockResolvedValue();
  await send('Berg');
  expect(opened).toHaveBeenCalledExactlyOnceWith('contact', 'p1');
  opened.mockRestore();
});

test.each(['the home page', 'the classic dashboard, where its tiles stand too'])(
  '"Update a record" goes on with a press on Send, on %s',
  async (where) => {
    onFileIsAnna();
    if (where !== 'the home page') on._zvsStartOff();
    on._zvsFocus('update ');
    expect(box().placeholder).toContain('then pick it');
    box().value = 'Berg';
    const sendButton = find('#dashInputBox [aria-label=Send]') as HTMLElement;
    box().dispatchEvent(new FocusEvent('focusout', { bubbles: true, relatedTarget: sendButton }));
    sendButton.click();
    await vi.waitFor(() => expect(find('#zvStartStage')?.textContent).toContain('Update contact'));
  },
);

test('where nobody is called that, those who nearly are stand over the box; one of them opens with Enter', async () => {
  answers['/api/entity-search'] = { ok: true, results: [] };
  const near = { type: 'company', id: 'c1', name: 'Marsvik Seafood', sub: 'Company', score: 1 };
  const opened = vi.spyOn(on, '_openEntityPage').mockResolvedValue();
  const type = async (text: string): Promise<void> => {
    box().focus();
    box().value = text;
    box().dispatchEvent(new InputEvent('input', { bubbles: true }));
    await vi.waitFor(() => expect(find('#zvsFind')?.textContent).toContain('Did you mean'));
  };
  answers['/api/start/fuzzy'] = { ok: true, rows: [near, { ...near, id: 'c2', name: 'Marsvik Ice' }] };
  await type('marsvki');
  expect(find('#zvsFind .sel')).toBeNull();
  answers['/api/start/fuzzy'] = { ok: true, rows: [near] };
  box().dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  await type('marsvki sea');
  box().dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  expect(opened).toHaveBeenCalledExactlyOnceWith('company', 'c1');

  answers['/api/start/ask'] = { ok: true, view: 'search', term: 'marsvki' };
  await send('bring up marsvki');
  expect(opened).toHaveBeenCalledTimes(2);
  opened.mockRestore();
});

test('the list of open deals opens the pipeline, and a creator’s brand deals their own list', async () => {
  const tile = { k: 'list', icon: 'dollar', sub: '' };
  const home = { ok: true, listingsOn: false, today: { metrics: [], items: [] } };
  const panels = vi.spyOn(on, 'goPanel').mockResolvedValue(undefined as never);
  for (const [title, opensPipeline] of [
    ['Open deals', true],
    ['Brand deals', false],
  ] as const) {
    const pack = { basics: [{ ...tile, title, ask: title.toLowerCase() }], howto: [], chips: [], samples: [] };
    answers['/api/start/home'] = { ...home, pack };
    // A line of work that is set up brings record types.
    on._zvDataApply(new Set(['entity_def']));
    const button = (): HTMLElement | undefined =>
      [...document.querySelectorAll<HTMLElement>('.zvs-do button')].find((one) => one.textContent === title);
    await vi.waitFor(() => expect(button()).toBeDefined());
    panels.mockClear();
    button()?.click();
    expect(panels.mock.calls.flat().includes('pipeline')).toBe(opensPipeline);
  }
  panels.mockRestore();
});

test('the home page follows what another window writes, and a list that comes after its text was sent is not shown', async () => {
  answers['/api/start/needs'] = {
    ok: true,
    rows: [{ kind: 'tasks', icon: 'check', title: '2 tasks', sub: '', n: 2, open: {} }],
    setup: {},
  };
  on._zvDataApply(new Set(['activity']));
  await vi.waitFor(() => expect(find('.zvh')?.textContent).toContain('2 tasks'));

  // What was opened from it, such as the approvals, stays open while they are worked through.
  on._zvChatOpen();
  answers['/api/start/needs'] = { ok: true, rows: [], setup: {} };
  on._zvDataApply(new Set(['automation_pending']));
  await vi.waitFor(() => expect(find('.zvh')?.textContent).not.toContain('2 tasks'));
  expect(on._ZV_CHAT.open).toBe(true);
  on._zvChatClose();

  answers['/api/entity-search'] = { ok: true, results: [{ id: 'c1', entityType: 'company', name: 'Marsvik', sub: '' }] };
  box().focus();
  box().value = 'marsvik';
  box().dispatchEvent(new InputEvent('input', { bubbles: true }));
  box().value = '';
  await new Promise((done) => setTimeout(done, 250));
  answers['/api/entity-search'] = { ok: true, results: [] };
  expect(find('#zvsFind')).toBeNull();
});

test('tasks are worked by what is typed, one after another; a failure is said and the others still go', async () => {
  const rows = ['One', 'Two', 'Three'].map((subject, at) => ({ id: `t${at + 1}`, subject, who: '', due: '2026-03-02', overdue: true }));
  answers['/api/start/tasks-due'] = { ok: true, today: '2026-03-03', rows };
  await on._zvsTasksChat();
  expect(box().placeholder).toContain('Type: done 2');
  asked.length = 0;
  const acted = (): unknown[] => asked.filter(({ path }) => path === '/api/start/tasks-due/act').map(({ body }) => body);
  answers['/api/start/tasks-due/act'] = { ok: true, action: 'tomorrow', due: '2026-03-04' };
  await send('tomorrow 1 3');
  const stage = (): string => find('#zvStartStage')?.textContent ?? '';
  await vi.waitFor(() => expect(stage()).toContain('Tomorrow: Three'));
  expect(acted()).toEqual([
    { id: 't1', action: 'tomorrow' },
    { id: 't3', action: 'tomorrow' },
  ]);
  answers['/api/start/tasks-due/act'] = { ok: false, error: 'The disk is full.' };
  await on._zvsTdDo(0, 'done');
  expect(find('#zvStartStage [role=alert]')?.textContent).toBe('The disk is full.');
  expect(stage()).toContain('Two');
  answers['/api/start/tasks-due'] = { ok: true, today: '2026-03-03', rows: [] };
  on._zvDataApply(new Set(['activity']));
  await vi.waitFor(() => expect(stage()).not.toContain('Two'));
  await send('stop');
  expect(find('.zvh')).not.toBeNull();
});

test('the dashboard’s widgets stand on the stage as they are, and go back with it', async () => {
  const main = find('#dashMain');
  const slots = { 8: { type: 'start', part: 'day' } };
  answers['/api/start/blocks'] = { ok: true, slots: {}, startBlocks: '', canRestore: false };
  answers['POST /api/start/blocks'] = { ok: true, slots, startBlocks: 'on', canRestore: true };
  on._zvsLayout('blocks');
  expect(main?.parentElement?.id).toBe('zvsBlocksHost');
  await vi.waitFor(() => expect(find('#zvsBlocksMid')?.textContent).toContain('Your old blocks'));
  expect(find('#dashSlot8')?.textContent).toContain('Your day');
  answers['POST /api/start/blocks'] = { ok: false, error: 'The disk is full.' };
  await on._zvsBlocks('restore');
  expect(find('#zvsBlocksMid')?.textContent).toContain('Your old blocks');
  answers['/api/start/ask'] = { ok: true, view: 'search', term: 'Nobody' };
  await send('bring up nobody');
  expect([main?.parentElement?.id, main?.style.display, find('#zvsBlocksMid')]).toEqual(['dashCenter', 'none', null]);
  on._zvsLayout('list');
});

test('the messages of colleagues, opened from the box of the home page, stand on the stage', async () => {
  on._zvDockPill('messages');
  expect(find('#zvsAiBox #dashThread')).not.toBeNull();
  on._zvsBack();
  expect([find('.zvh') !== null, on._ZV_DOCK.view]).toEqual([true, 'chat']);
});

test('what is typed under the home page never goes to a colleague whose conversation was left', async () => {
  const thread = { ok: true, title: 'Priya', messages: [], me: { id: 'me', email: '' } };
  Object.assign(answers, { '/api/chat/thread': thread, 'POST /api/chat/read': { ok: true }, '/api/chat/inbox': { ok: true, threads: [] } });
  await on._zvChatOpenThread('dm_priya');
  expect(on._zvChatThread).not.toBeNull();
  on._zvsBack();
  expect(on._zvChatThread).toBeNull();
  on._zvChatOpen();
  await on._zvChatOpenThread('dm_priya');
  on._zvChatClose();
  expect([on._zvChatThread, on._ZV_DOCK.view, box().placeholder]).toEqual([null, 'chat', expect.stringContaining('Type here')]);
});

test('the question before the app is shut down says what did not work, and can be answered again', async () => {
  const quit = vi.fn(() => Promise.reject(new Error('no shell')));
  Object.assign(window, { zvQuitApp: quit });
  answers['POST /api/quit-app'] = { ok: false, error: 'No desktop app runs around this server.' };
  on.shutdownServer();
  await on._zvPowerGo();
  expect(find('#zvPowerNote')?.textContent).toContain('zovira did not quit.');
  expect(find('#zvPowerGo')).toMatchObject({ disabled: false, textContent: 'Shut down' });
  Reflect.deleteProperty(window, 'zvQuitApp');

  const close = vi.spyOn(window, 'close').mockReturnValue();
  answers['POST /api/shutdown'] = { ok: false, error: 'The desktop app looks after this server: quit that instead.' };
  await on._zvPowerGo();
  expect(find('#zvPowerNote')?.textContent).toContain('quit that instead');
  // Who is refused can read why.
  await new Promise((done) => setTimeout(done, 500));
  expect(close).not.toHaveBeenCalled();
  answers['POST /api/shutdown'] = { ok: true };
  await on._zvPowerGo();
  await vi.waitFor(() => expect(find('dialog[open]')?.textContent).toContain('You can close this page.'));
  expect(close).toHaveBeenCalledOnce();
  expect(find('#zvPowerAsk')).toBeNull();
  close.mockRestore();
  find('dialog[open]')?.closest('dialog')?.close();
});

test('the state of work goes to the assistant with a question, but not from the user’s own life', async () => {
  answers['/api/start/signals'] = { ok: true, at: '', need: [{ text: '2 tasks due' }], now: [], did: [] };
  // The page may be reading them right now.
  await on._zvSignals(true);
  await on._zvSignals(true);
  const work = on._zvSignalsLine();
  on._zvModeSet('life');
  const life = on._zvSignalsLine();
  on._zvModeSet('work');
  expect([work, life]).toEqual([expect.stringContaining('2 tasks due'), '']);
});

test('a press on the product’s line opens what it tells of', async () => {
  const pressed = vi.spyOn(on, '_heroLogoClick').mockResolvedValue();
  find('#zvsHello')?.click();
  expect([pressed.mock.calls.length, on._ZV_CHAT.open]).toEqual([1, false]);
  on._zvChatNotify(1, [{ kind: 'zone', title: 'Ana opened the offer', sub: '' }]);
  expect(find('#zvsHello')?.title).toContain('click to see what happened');
  find('#zvsHello')?.click();
  expect(find('#zvChatNews')?.textContent).toContain('Ana opened the offer');
  expect([pressed.mock.calls.length, find('#zvsHello')?.dataset['zvf']]).toEqual([1, '']);
  on._zvChatClose();
  pressed.mockRestore();
});
