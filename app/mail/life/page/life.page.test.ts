import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import type { MailBill, MailOrder } from '../shared/commerce.ts';
import { addressText } from '../shared/address-text.ts';

let served: Served;
const page = (): HTMLElement => document.getElementById('place')!;
beforeAll(async () => {
  openFrame();
  served = serve({});
  await import('./second-half.ts');
  Object.assign(window, { _zvUiMode: () => 'life', _entityDetailState: null });
});
beforeEach(() => {
  openFrame();
  document.body.insertAdjacentHTML('beforeend', '<div id="place"></div>');
  served.asked.length = 0;
});

const about = {
  emailId: 'm',
  subject: '<i>Bill</i>',
  accountEmail: '',
  domain: 'x.example',
  companyId: '',
  at: '2026-03-01',
  seenAt: '2026-03-01',
  amount: 1200.5,
};
const bill: MailBill = { id: 'b', payee: 'City', due: '2026-03-09', payUrl: 'javascript:alert(1)', status: 'open', ...about };
const order: MailOrder = {
  id: 'o',
  retailer: 'Amazon',
  orderNo: '1 2',
  tracking: [{ carrier: 'UPS Ground', number: '1Z9', url: '' }],
  status: 'shipped',
  ...about,
};
const none = { count: 0, total: 0, bills: [], orders: [] };

test('bills stand by when they are due; a paid one fades and a dismissed one goes, but only once that is stored', async () => {
  const groups = {
    overdue: { count: 1, total: 1200.5, bills: [bill] },
    thisWeek: none,
    nextWeek: none,
    thisMonth: none,
    later: none,
    undated: none,
  };
  served.answers['/api/bills/brief'] = { ok: true, groups, count: 1, grandTotal: 1200.5 };
  await on._billsOpen(page());
  const shown = page().querySelector<HTMLElement>('[data-life]')!;
  expect(page().textContent).toContain('$1,200.50');
  expect([page().textContent?.includes('<i>Bill</i>'), page().querySelector('a[href^="javascript"]')]).toEqual([true, null]);
  const [, paid] = [...shown.querySelectorAll<HTMLButtonElement>('.life-acts button')];
  served.answers['/api/bill/status'] = { ok: false, error: 'no' };
  await on._cmBillStatus('b', 'paid', paid!);
  expect(shown.style.opacity).toBe('');
  served.answers['/api/bill/status'] = { ok: true, was: 'open' };
  await on._cmBillStatus('b', 'paid', paid!);
  expect([shown.style.opacity, paid!.isConnected]).toEqual(['0.5', false]);
  await on._cmBillStatus('b', 'dismissed', shown.querySelector('.life-acts button:last-child')!);
  expect(shown.isConnected).toBe(false);
  document.querySelector<HTMLElement>('#toasts > :last-child .acts button')!.click();
  await expect.poll(() => page().querySelector<HTMLElement>('[data-life]')?.style.opacity).toBe('');
  expect(served.asked.findLast(({ path }) => path === '/api/bill/status')?.body).toEqual({ id: 'b', status: 'open' });
  expect(on._billsBriefBodyHtml({ groups: { ...groups, overdue: none } }).text).toContain('No bills due');
});

test('parcels and orders lead to the pages of their carriers and shops', () => {
  const links = document.createElement('div');
  links.innerHTML = on._cmOrderRow(order, true).text;
  expect([...links.querySelectorAll('a')].map(({ href }) => href)).toEqual([
    'https://www.amazon.com/gp/your-account/order-details?orderID=1%202',
    'https://www.ups.com/track?tracknum=1Z9',
  ]);
  expect([on._trkUrl('USPS', '9')?.includes('usps'), on._trkUrl('', '9'), on._orderUrl('Corner Shop', '9')]).toEqual([true, '', '']);
});

test('a bill’s mail can be closed and paid from its head', async () => {
  on._inboxRenderMsgFull = () => html`<p>Amount due</p>`;
  served.answers['/api/inbox/message'] = { ok: true, message: { id: 'm' } };
  const controls = async (payUrl: string): Promise<unknown[]> => {
    await on._billViewEmail('m', payUrl);
    const dialog = document.querySelector<HTMLDialogElement>('#billEmail')!;
    const found = [dialog.querySelector('header button')?.ariaLabel, dialog.querySelector('p')?.previousElementSibling?.textContent];
    dialog.close();
    return found;
  };
  expect([await controls(''), await controls('https://pay.example')]).toEqual([
    ['Close', undefined],
    ['Close', 'Pay →'],
  ]);
});

test('a kind of the user’s own is added to the whole list, and never sent when that could not be read', async () => {
  served.answers['/api/place-kinds'] = { ok: false, error: 'busy' };
  const create = async (name: string): Promise<void> => {
    await on._placeKindPick('p', 'shop', page());
    // A menu lays out the rows that stand in it directly.
    expect(document.querySelector('.menu > #placeKindNew')).not.toBeNull();
    on._placeKindNewRow('p');
    document.querySelector<HTMLInputElement>('#placeKindName')!.value = name;
    await on._placeKindCreate('p');
  };
  await create('Pets & Vet');
  expect(served.asked.some(({ body }) => body)).toBe(false);
  expect(document.getElementById('toasts')?.textContent).toContain('could not be read');
  const kinds = [{ key: 'shop', label: 'Shop', icon: 'store', sections: [], builtin: true }];
  Object.assign(served.answers, {
    '/api/place-kinds': (body?: { kinds: object[] }) => ({ ok: true, kinds: body?.kinds ?? kinds }),
    '/api/place/kind': { ok: true },
    '/api/places': { ok: true, places: [] },
  });
  await create('Pets & Vet');
  const sent = served.asked.filter(({ body }) => body).map(({ body }) => body);
  expect(sent).toEqual([{ kinds: [...kinds, { key: 'petsvet', label: 'Pets & Vet' }] }, { companyId: 'p', kind: 'petsvet' }]);
});

test('a receipt is corrected in its row, and stays open when that fails', async () => {
  served.answers['/api/subscriptions/brief'] = { ok: true, subscriptions: [] };
  served.answers['/api/receipts'] = { ok: true, receipts: [{ id: 'r', payee: 'Vet', amount: null, date: '2026-03-01T10:00' }] };
  await on._billsOpen(page());
  await on._billsSetTab('receipts');
  on._rcptToggle('r');
  const inputs = [...document.querySelectorAll<HTMLInputElement>('#rcptEd_r input')];
  expect(inputs.map(({ value }) => value)).toEqual(['Vet', '', '2026-03-01', '']);
  inputs[1]!.value = '12';
  served.answers['/api/receipt/update'] = { ok: false, error: 'full' };
  await on._rcptSave('r');
  expect([served.asked.at(-1)?.body, inputs[1]!.isConnected]).toEqual([{ id: 'r', amount: '12' }, true]);
  // What was typed is there again after a look at another tab.
  await on._billsSetTab('subs');
  await on._billsSetTab('receipts');
  expect(document.querySelectorAll<HTMLInputElement>('#rcptEd_r input')[1]?.value).toBe('12');
});

test('the scan is followed to its end', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  served.answers['/api/consumer/backfill'] = { ok: true };
  served.answers['/api/consumer/backfill-status'] = { ok: true, busy: false, progress: { orders: 1, bills: 2, error: '' } };
  const pressed = document.createElement('button');
  const scan = on._billsScanGo(pressed);
  await vi.advanceTimersByTimeAsync(10);
  expect([pressed.disabled, pressed.textContent]).toEqual([true, 'Scanning…']);
  await vi.advanceTimersByTimeAsync(1500);
  vi.useRealTimers();
  await scan;
  expect([pressed.disabled, document.getElementById('toasts')?.textContent?.includes('1 order(s), 2 bill(s) found.')]).toEqual([
    false,
    true,
  ]);
});

test.each([
  [{ companyAddress: '12 Main St, springfield IL', city: 'Springfield', state: 'IL', zip: '62701' }, '12 Main St, springfield IL, 62701'],
  [{ address: '1 Springfield Rd', companyCity: 'Spring' }, '1 Springfield Rd, Spring'],
  [{ zip: '62701' }, '62701'],
  [{}, ''],
])('%j is on the map as %s', (record, address) => expect(addressText(record)).toBe(address));
