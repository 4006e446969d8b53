import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { HomeCard } from '../shared/cards.ts';

let cards: HomeCard[] = [];
openFrame();
const served = serve({
  '/api/config': {},
  '/api/dashboard/cards': () => ({ ok: true, cards }),
  'PUT /api/dashboard/cards': (sent: { cards: HomeCard[] }) => ((cards = sent.cards), { ok: true }),
  'POST /api/dashboard/cards': { ok: false, error: 'The disk is full.' },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
await on.goPanel('summary');

const drawn = (): string => [...document.querySelectorAll<HTMLElement>('[data-card-id]')].map(({ dataset }) => dataset['cardId']).join('');

beforeEach(async () => {
  cards = [...'abcd'].map((id) => ({ id, title: id, cardType: 'note' }));
  await on._dashLoadPinned();
});

test('cards that could not be read are not taken for none', async () => {
  const pinned = (): string => document.querySelector('[data-zone=dashboard-right]')!.textContent;
  const fails = served.answers['/api/dashboard/cards'];
  served.answers['/api/dashboard/cards'] = { ok: false, error: 'The database is locked.' };
  await on._dashLoadPinned();
  expect([drawn(), pinned()]).toEqual(['abcd', '']);
  for (const card of document.querySelectorAll('[data-card-id]')) card.remove();
  await on._dashLoadPinned();
  expect(pinned()).toContain('Your cards could not be read.');
  served.answers['/api/dashboard/cards'] = fails;
  await on._dashLoadPinned();
  expect([drawn(), pinned()]).toEqual(['abcd', '']);
});

test('tasks that could not be read are not taken for none, and those on screen stay', async () => {
  const next = document.getElementById('dashNext')!;
  const tasks = '/api/start/tasks-due';
  next.replaceChildren();
  served.answers[tasks] = { ok: false, error: 'The database is locked.' };
  await on.goPanel('summary');
  await vi.waitFor(() => expect(next.textContent).toContain('Your tasks could not be read.'));
  served.answers[tasks] = { ok: true, today: '2026-03-03', rows: [{ id: 't1', subject: 'Call Ann', due: '2026-03-03', who: 'Ann' }] };
  await on.goPanel('summary');
  await vi.waitFor(() => expect(next.textContent).toContain('Call Ann'));
  served.answers[tasks] = { ok: false, error: 'The database is locked.' };
  await (await import('./next.ts')).showNext(next);
  expect(next.textContent).toContain('Call Ann');
});

test.each([
  ['a', 'c', 'bcad'],
  ['d', 'b', 'adbc'],
  ['a', 'gone', 'abcd'],
])('%s dropped on %s gives %s', async (moved, target, order) => {
  await on._dashReorderSaved(moved, target);
  expect(drawn()).toBe(order);
});

test('a card is moved by its menu too', async () => {
  const choose = async (id: string, label: string): Promise<void> => {
    on._dashCardMenu(document.querySelector<HTMLElement>(`[data-card-id="${id}"] .btn`)!, id);
    const entries = [...document.querySelectorAll<HTMLElement>('[role=menuitem]')];
    entries.find((one) => one.textContent?.trim() === label)!.click();
  };
  await choose('b', 'Move down');
  await vi.waitFor(() => expect(drawn()).toBe('acbd'));
  await choose('d', 'Move up');
  await vi.waitFor(() => expect(drawn()).toBe('acdb'));
  await choose('a', 'Move to the right panel');
  await vi.waitFor(() => expect(document.querySelector('[data-zone=dashboard-right]')?.textContent?.trim()).toBe('A'));
});

test('the mark is reached by key while it is lit, says what waits, and leads there', async () => {
  const mark = document.querySelector<HTMLElement>('#dashHeroLogo')!;
  const canFocus = (): boolean => (mark.focus(), document.activeElement === mark);
  const went = vi.spyOn(on, 'goPanel').mockResolvedValue(undefined as never);
  on._heroLogoSignal();
  expect(canFocus()).toBe(false);
  Object.assign(on, { _shareRed: true, _shareUpdateVersion: '2.0.0' });
  on._heroLogoSignal();
  expect([canFocus(), mark.ariaLabel]).toEqual([true, 'Update available (2.0.0)']);
  mark.click();
  expect(went).toHaveBeenCalledExactlyOnceWith('shared');
  went.mockRestore();
});

test('a title that is being typed outlives a redraw; Escape saves nothing and Enter saves it as typed', async () => {
  const rename = async (key: string): Promise<unknown[]> => {
    on._dashEditTitle('a');
    const input = Object.assign(document.querySelector('#dcht-a input')!, { value: ' New ' });
    await on._dashLoadPinned();
    const stays = document.activeElement === input;
    input.dispatchEvent(new KeyboardEvent('keydown', { key }));
    return [stays, document.getElementById('dcht-a')?.textContent];
  };
  expect(await rename('Escape')).toEqual([true, 'A']);
  expect(await rename('Enter')).toEqual([true, 'NEW']);
  await vi.waitFor(() => expect(cards[0]?.title).toBe('New'));
});

test('a note that can not be pinned says so and stays in its input', async () => {
  on._dashShowNoteInput();
  document.querySelector<HTMLTextAreaElement>('#dashNoteText')!.value = 'Call Dana';
  await on._dashPinNoteCard();
  expect(document.getElementById('toasts')?.textContent).toContain('The disk is full.');
  expect(document.querySelector<HTMLTextAreaElement>('#dashNoteText')?.value).toBe('Call Dana');
});

test('cards that were removed by mistake come back where they stood, in any order', async () => {
  const refused = served.answers['POST /api/dashboard/cards'];
  served.answers['POST /api/dashboard/cards'] = (sent: HomeCard) => (cards.push(sent), { ok: true });
  for (const id of ['b', 'c']) await on._dpRemoveCard(id);
  expect(drawn()).toBe('ad');
  for (const order of ['abd', 'abcd']) {
    const offered = document.querySelectorAll<HTMLButtonElement>('#toasts button:enabled');
    [...offered].find(({ textContent }) => textContent.includes('Undo'))?.click();
    await vi.waitFor(() => expect(drawn()).toBe(order));
  }
  served.answers['POST /api/dashboard/cards'] = refused;
});

test('an action card opens no script, data or file', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  for (const url of [' JavaScript:alert(1)', 'data:text/html,x', 'file:///etc/passwd', 'slack://open', 'harlow.example']) {
    on._dashCardStore.set('x', { id: 'x', cardType: 'action', data: { action: 'url', url } });
    await on._dashRunAction('x');
  }
  expect(open.mock.calls.map(([url]) => url)).toEqual(['slack://open', 'https://harlow.example/']);
});

test('a shortcut whose page was never chosen asks for it when it is pressed', async () => {
  on._dashCardStore.set('x', { id: 'x', title: 'Page of the app', cardType: 'action', data: { action: 'nav', nav: '' } });
  await on._dashRunAction('x');
  expect(document.querySelector('#dashCardEditModal[open]')?.textContent).toContain('Page');
  on._dceCloseEdit();
});

test('a card leads to its link, else to the page of its metric', () => {
  const given = [{ link: 'ask: Who waits? ' }, { data: { link: { panel: 'inbox' } } }, { metric: 'email_contacts' }, { metric: 'other' }];
  expect(given.map(on._dpCardLink)).toEqual([
    { kind: 'query', query: 'Who waits?' },
    { kind: 'nav', panel: 'inbox' },
    { kind: 'nav', panel: 'allcontacts' },
    undefined,
  ]);
});

test('a line of zeros lies on the axis', () => {
  expect(on._dashRenderLine([{ value: 0 }, { value: 'x' }, { value: 0 }]).text).toContain('points="28.0,62.0 140.0,62.0 252.0,62.0"');
});

test('figures that an AI wrote as text are drawn as what they say', () => {
  const points = (...values: unknown[]) =>
    /<polyline points="(.*?)"/.exec(on._dashRenderLine(values.map((value) => ({ value }))).text)?.[1];
  expect([points('$1,200', '600'), points('50%', '100 %')]).toEqual([points(1200, 600), points(50, 100)]);
});

test('what came of generating mails stands there after the redraw that follows, and so does the template', async () => {
  const contact = { email: 'ann@harlow.example', name: 'Ann', firstName: '', lastName: '', company: '', nam: '', emlType: '' };
  served.answers['/api/dashboard/summary'] = { ok: true, total: 0, byNam: {}, companies: [], sequences: [], pendingToday: [contact] };
  served.answers['/api/templates'] = { ok: true, templates: [{ rel: 'Hello.eml' }] };
  document.querySelector<HTMLDetailsElement>('#dashSummary')!.open = true;
  await on._dashLoadSummary();
  const picker = (): HTMLSelectElement => document.querySelector('#summaryTemplate')!;
  await vi.waitFor(() => expect(picker().options.length).toBe(2));
  picker().value = 'Hello.eml';
  document.getElementById('summaryGenStatus')!.textContent = '✓ Generated';
  await on._dashLoadSummary();
  expect([picker().value, document.getElementById('summaryGenStatus')?.textContent]).toEqual(['Hello.eml', '✓ Generated']);
});

test('a hot list that can’t be read says so until it can', async () => {
  const strip = document.querySelector<HTMLElement>('#dashHotList')!;
  served.answers['/api/hot-list'] = { ok: false, error: 'busy' };
  await on._dashLoadHot();
  expect([strip.hidden, strip.textContent]).toEqual([false, 'Who is hot could not be read.Try again']);
  served.answers['/api/hot-list'] = { ok: true, hot: [] };
  await on._dashLoadHot();
  expect([strip.hidden, strip.textContent]).toEqual([true, '']);
});

test('late in the day the wrap-up opens once, and no brief after it', async () => {
  const opened: string[] = [];
  vi.stubGlobal('_wrapOpen', () => opened.push('wrap-up'));
  vi.stubGlobal('_briefOpen', () => opened.push('brief'));
  served.answers['/api/home/book-state'] = { ok: true, empty: false };
  served.answers['/api/hot-list'] = { ok: true, hot: Array.from({ length: 12 }, (_, id) => ({ type: 'lead', id })) };
  localStorage.clear();
  vi.useFakeTimers({ now: new Date(2026, 2, 3, 16), toFake: ['Date', 'setTimeout'] });
  await on.loadSummary();
  await on.loadSummary();
  vi.advanceTimersByTime(700);
  vi.useRealTimers();
  await vi.waitFor(() => expect(opened).not.toEqual([]));
  expect([opened, document.querySelectorAll('.hot-chip').length]).toEqual([['wrap-up'], 10]);

  // The next morning somebody types at once.
  const states = (): number => served.asked.filter(({ path }) => path === '/api/home/book-state').length;
  const before = states();
  localStorage.clear();
  await on.loadSummary();
  document.body.dispatchEvent(new InputEvent('input', { bubbles: true }));
  await vi.waitFor(() => expect(states()).toBe(before + 1));
  await new Promise((done) => setTimeout(done, 100));
  expect(opened).toEqual(['wrap-up']);
});
