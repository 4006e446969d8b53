import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openBoard, section } from '../testing.ts';

const toasts = (): string[] => [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent);
const pill = (status: string): string => {
  const holder = document.createElement('div');
  holder.innerHTML = String(on._ccStatusBadge(status));
  return `${holder.textContent} ${holder.querySelector('.pill')?.className.replace('pill ', '') ?? ''}`.trim();
};

test('a contact’s status reads as a person would say it; an ordinary one says nothing', async () => {
  await openBoard([]);
  expect(['Opt-Out ', 'Active', '', 'bounced', 'inactive', 'constructor'].map(pill)).toEqual([
    'Opted out red',
    '',
    '',
    'Bounced muted',
    'No longer there muted',
    'Constructor muted',
  ]);
});

test('who left is marked only once the server says so', async () => {
  const { answers, asked } = await openBoard([], 'contact');
  answers['/api/entity/contact/bulk-update'] = { ok: true, results: [{ ok: false, error: 'Locked by a colleague.' }] };
  await on._edToggleInactive();
  expect([toasts(), on._entityDetailState?.record['status']]).toEqual([['Status update failed'], undefined]);
  answers['/api/entity/contact/bulk-update'] = { ok: true, results: [{ ok: true }] };
  await on._edToggleInactive();
  await on._edToggleInactive();
  const sent = asked.filter(({ path }) => path.endsWith('bulk-update')).map(({ body }) => body);
  expect(sent.slice(1)).toEqual([
    { ids: ['b-1'], field: 'status', mode: 'set', value: 'inactive' },
    { ids: ['b-1'], field: 'status', mode: 'clear', value: '' },
  ]);
  expect(toasts().slice(1)).toEqual(['Marked inactive', 'Reactivated']);
});

test('the word on a customer goes round: on, off, and what the data says', async () => {
  const { answers, asked } = await openBoard([], 'company');
  let override = '';
  const status = (): object => ({ ok: true, isCustomer: override !== 'off', auto: true, activeContracts: 2, products: [], override });
  answers['GET /api/company-customer'] = status;
  answers['POST /api/company-customer'] = (sent: { override: string }) => ((override = sent.override), { ok: true });
  await on._edLoadCustomerStatus('b-1');
  const button = (): HTMLElement => document.getElementById('edCustBtn')!;
  expect([button().textContent, document.getElementById('edCustPill')?.title]).toEqual(['✓ Customer', '2 active contracts']);
  for (const label of ['✓ Customer', 'Not a customer', '✓ Customer']) {
    button().click();
    await vi.waitFor(() => expect([button().textContent, button().dataset['override']]).toEqual([label, override]));
  }
  expect(
    asked.flatMap(({ path, body }) => (path === '/api/company-customer' && body ? [(body as { override: string }).override] : [])),
  ).toEqual(['on', 'off', '']);
});

test('a place of the user’s own life is offered neither customer status nor a report', async () => {
  const offered = async (): Promise<boolean[]> => {
    await openBoard([], 'company');
    return ['#edCustBtn', '.rcx-acts'].map((part) => document.querySelector(part) !== null);
  };
  expect(await offered()).toEqual([true, true]);
  const mode = vi.spyOn(on, '_zvUiMode').mockReturnValue('life');
  expect(await offered()).toEqual([false, false]);
  mode.mockRestore();
});

test('Ask opens the chat on the record, else the card that answers, wherever it is', async () => {
  section('ai_insights', { label: 'AI Insights', renderEntity: () => on._raw('<textarea></textarea>') });
  const pages = {
    type: '__pages',
    pages: [
      { id: 'a', label: 'Overview' },
      { id: 'b', label: 'Analysis' },
    ],
  };
  const card = { type: 'ai_insights', enabled: true, page: 'b', x: 1, y: 1, w: 12, h: 2 };
  await openBoard([card, pages], 'company');
  on._zvHeaderAsk();
  await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'));
  expect(document.querySelector('.ed-tab-on')?.textContent).toBe('Analysis');

  document.body.insertAdjacentHTML('beforeend', '<button id="zvChatLaunch"></button><div id="zvChatDock"><input id="dashInput" /></div>');
  const [openChat, showView] = [vi.fn(), vi.fn()];
  Object.assign(window, { _zvChatOpen: openChat, _zvDockShow: showView, _zvChatCtxSet: vi.fn(), _ZV_CHAT: { open: false } });
  on._zvHeaderAsk();
  const dock = document.getElementById('zvChatDock')!;
  expect([dock.className, openChat.mock.calls.length, showView.mock.calls]).toEqual(['zvAskRing', 1, [['chat']]]);
  vi.useFakeTimers();
  on._zvHeaderAsk();
  vi.advanceTimersByTime(5000);
  on._zvHeaderAsk();
  vi.advanceTimersByTime(5000);
  vi.useRealTimers();
  expect(dock.className).toBe('zvAskRing');
  document.getElementById('dashInput')?.dispatchEvent(new KeyboardEvent('keydown'));
  expect(dock.className).toBe('');

  document.getElementById('zvChatLaunch')?.remove();
  await openBoard([pages], 'company');
  on._zvHeaderAsk();
  await vi.waitFor(() => expect(toasts()).toEqual(['Add the AI Insights card']));
  expect(on._zvHeaderQuickActions({ type: 'boat', id: 'x', record: { id: 'x' } })).toBe('');
});

test('a search for somebody to write to drops the answer of an older one', async () => {
  const { answers, asked } = await openBoard([]);
  const slow = Promise.withResolvers<object>();
  document.body.insertAdjacentHTML('beforeend', '<div id="found"></div>');
  const found = document.getElementById('found')!;
  answers['/api/allcontacts'] = () => slow.promise;
  const older = on._oneoffContactSearch('ada', 'found');
  answers['/api/allcontacts'] = { contacts: [{ id: 'c1', firstName: 'Bo', lastName: '"Ace" Li', email: 'bo@x.example' }] };
  await on._oneoffContactSearch('bo', 'found');
  slow.resolve({ contacts: [{ id: 'c2', firstName: 'Ada' }] });
  await older;
  expect(found.textContent).toContain('Bo "Ace" Li');
  asked.length = 0;
  await on._oneoffContactSearch('b', 'found');
  expect([found.textContent, asked.length]).toEqual(['', 0]);
  const open = vi.fn();
  Object.assign(window, { _openEntityEngageModal: open });
  Object.assign(on._entityContactObjs, { 'bo@x.example': { name: 'Bo' } });
  on._entityComposeContact('c1', 'bo@x.example', 'Other');
  expect([open.mock.calls, on._entityContactObjs['bo@x.example']?.name]).toEqual([[['email', ['bo@x.example'], undefined]], 'Bo']);
});

test('a lead’s head tells what became of the mail to them, and writes to them', async () => {
  const { answers } = await openBoard([], 'lead');
  answers['/api/tracking/summary'] = { ok: true, sends: 2, opens: 5, clicks: 1 };
  const line = (): string =>
    [...document.querySelectorAll('[data-ld-trk]')].map((value) => `${value.textContent} ${value.nextElementSibling?.textContent}`).join();
  const drawAnew = async (): Promise<void> => (on._zvLeadTrkReset('b-1'), on._entityDetailRefresh());
  await drawAnew();
  await drawAnew();
  await vi.waitFor(() => expect(line()).toBe('5 1 click · 2 sent'));
  answers['/api/tracking/summary'] = { ok: true, sends: 0, opens: 5, clicks: 1 };
  await on._entityDetailRefresh();
  expect(line()).toBe('5 1 click · 2 sent');

  on._entityDetailState!.record['email'] = 'ann@sea.example';
  const compose = vi.fn().mockRejectedValueOnce(new Error('broken'));
  Object.assign(window, { _mailCompose: compose });
  await on._zvLeadEmail('b-1');
  expect(toasts().at(-1)).toBe('The email could not be opened');
  compose.mockClear();
  await on._zvLeadEmail('b-1');
  await on._zvLeadEmail('other');
  expect(compose.mock.calls.map(([mail]) => mail?.to)).toEqual(['ann@sea.example', '']);
  // The page that stands open tells of it at once.
  compose.mock.calls[0]?.[0].onSent();
  await vi.waitFor(() => expect(line()).toBe('— nothing sent yet'));
});
