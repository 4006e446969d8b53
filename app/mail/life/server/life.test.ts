import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Refused } from '#core/shared/route.ts';
import { tableName } from '#core/shared/records.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { features } from '#features.server.ts';
import { contactSearch } from '#book/contacts/shared/contact-search.ts';
import { morningBrief } from '#day/briefs/shared/morning-brief.ts';
import { heldMeetings } from '#day/meetings/shared/after.ts';
import { listCalls } from '#day/meetings/shared/calls.ts';
import { startFuzzy } from '#day/start/shared/ask.ts';
import { startList } from '#day/start/shared/records.ts';
import { autoDrafts } from '#mail/composer/shared/routes.ts';
import type { Email } from '#mail/mailbox/shared/message.ts';
import * as routes from '../shared/commerce.ts';
import * as places from '../shared/places.ts';
import * as receipts from '../shared/receipt.ts';
import { billGroupOf } from './commerce/briefs.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
});
afterAll(() => app.close());

const dayMs = 86_400_000;
const ago = (days: number): string => new Date(Date.now() - days * dayMs).toISOString();
const ahead = (days: number): string => localDay(new Date(inDays(days)));
function granted<Answer extends object>(answer: Answer | Refused): Answer {
  if ('error' in answer) throw new Error(answer.error);
  return answer as Answer;
}
function receive(id: string, from: string, date: string, subject: string, body: string, more: Partial<Email> = {}): Promise<unknown> {
  return app.store.put('email', { id, from, addr: from, date, subject, body, dir: 'in', accountEmail: 'me@gmail.com', ...more });
}
async function scan(): Promise<routes.ScanProgress | undefined> {
  expect(await app.api(routes.startScan, {})).toEqual({ ok: true });
  await expect.poll(async () => granted(await app.api(routes.scanStatus, {})).busy).toBe(false);
  return granted(await app.api(routes.scanStatus, {})).progress;
}

test('a shop’s mails give one order with its parcel, a biller’s one bill, and a second scan changes nothing', async () => {
  const shop = 'orders@mail.tarnshop.example';
  await receive('m1', shop, ago(4), 'Order confirmation #TS-4471', 'Thank you. Order number TS-4471. Order total: $1,048.50');
  await receive('m2', shop, ago(2), 'Your order TS-4471 has shipped', 'Order number TS-4471. UPS 1Z999AA10123456784');
  await receive('m3', shop, ago(1), 'Your package is out for delivery', 'UPS 1Z999AA10123456784 arrives today.');
  const pay = '<p>Amount due: $82.10</p><a href="https://pay.cityenergy.example/?a=1&amp;b=2"><b>Pay now</b></a>';
  for (const [id, at] of [
    ['b1', 6],
    ['b2', 1],
  ] as const)
    await receive(id, 'bill@cityenergy.example', ago(at), 'Your bill is ready', `Amount due: $82.10. Due date: ${ahead(-1)}`, {
      html: pay,
    });
  await receive('f1', 'ann@gmail.com', ago(1), 'Your order is on the way', 'I left order number AB-1234 at the door');
  for (const days of [62, 31, 1]) await receive(`s${days}`, 'hi@tunes.example', ago(days), 'Your receipt', 'Plan $9.99. Total $9.99');

  expect(await scan()).toEqual({ orders: 1, bills: 1, error: '' });
  expect(await scan()).toEqual({ orders: 1, bills: 1, error: '' });
  const { groups } = granted(await app.api(routes.ordersBrief, { mode: 'life' }));
  expect(groups.outForDelivery).toMatchObject({
    count: 1,
    total: 1048.5,
    orders: [
      {
        orderNo: 'TS-4471',
        emailId: 'm3',
        tracking: [{ carrier: 'UPS', number: '1Z999AA10123456784', url: expect.stringContaining('track') }],
      },
    ],
  });
  const due = granted(await app.api(routes.billsBrief, {}));
  expect([due.count, due.grandTotal, due.groups.overdue.bills[0]]).toMatchObject([
    1,
    82.1,
    { emailId: 'b2', payUrl: 'https://pay.cityenergy.example/?a=1&b=2' },
  ]);
  expect(granted(await app.api(receipts.listReceipts, { mode: 'work' }))).toMatchObject({ receipts: [], elsewhere: true });
  const { subscriptions } = granted(await app.api(routes.subscriptionsBrief, {}));
  expect(subscriptions).toMatchObject([{ amount: 9.99, every: 'month', usageBilled: false }]);
  const { notices } = granted(await app.api(routes.lifeNotices, {}));
  expect(notices).toMatchObject([{ kind: 'package' }, { kind: 'bill', detail: expect.stringMatching(/^\$82\.10 · [A-Z][a-z]{2} \d+/) }]);
});

test('what the user marked stays marked after a scan, and can be taken back', async () => {
  const [order] = await app.store.find('mail_order');
  const [bill] = await app.store.find('mail_bill');
  const listed = async (): Promise<number[]> => [
    granted(await app.api(routes.ordersBrief, {})).groups.outForDelivery.count,
    granted(await app.api(routes.billsBrief, {})).count,
  ];
  const mark = async (ordered: routes.OrderState, billed: routes.BillState): Promise<[routes.OrderState, routes.BillState]> => [
    granted(await app.api(routes.markOrder, { id: order!.id, status: ordered })).was,
    granted(await app.api(routes.markBill, { id: bill!.id, status: billed })).was,
  ];
  const before = await mark('dismissed', 'paid');
  await scan();
  expect(await listed()).toEqual([0, 0]);
  // Until it is taken back.
  expect(await mark(...before)).toEqual(['dismissed', 'paid']);
  expect(await listed()).toEqual([1, 1]);
  await mark('dismissed', 'paid');
  expect(await app.api(routes.markBill, { id: 'gone', status: 'paid' })).toMatchObject({ ok: false });
});

test('sorting gives each shop an account with its kind, and leaves what the user chose', async () => {
  const sorted = granted(await app.api(places.inferPlaces, {}));
  expect(sorted).toMatchObject({ provisioned: 3, stamped: 2 });
  const listed = granted(await app.api(places.listPlaces, {})).places;
  const energy = listed.find(({ detail }) => detail.includes('cityenergy'))!;
  expect([listed.length, energy.kind]).toEqual([3, 'utility']);
  expect(granted(await app.api(places.placeDigest, { companyId: energy.id })).days.map(({ gist }) => gist)).toEqual(['1 bill', '1 bill']);
  expect(await app.api(places.savePlaceKinds, { kinds: [{ key: 'pets', label: 'Pets' }] })).toMatchObject({ ok: true });
  expect(await app.api(places.setPlaceKind, { companyId: energy.id, kind: 'nothing' })).toMatchObject({ ok: false });
  expect(await app.api(places.setPlaceKind, { companyId: energy.id, kind: 'pets' })).toEqual({ ok: true });
  expect(granted(await app.api(places.inferPlaces, {}))).toMatchObject({ provisioned: 0, stamped: 0 });
  expect(app.store.get('company', energy.id)?.placeKind).toBe('pets');
  expect(granted(await app.api(places.listPeople, {})).people.length).toBeGreaterThan(2);
});

test('a receipt’s file lands in its month’s folder, never over another, and the record adds it up', async () => {
  await app.store.put('company', { id: 'vet', companyName: 'Vet', space: 'life' });
  const sent = { companyId: 'vet', payee: '../../Vet', name: '../x.pdf', mime: 'application/pdf', date: '2026-03-05' };
  const upload = async (data: string): Promise<receipts.Receipt> =>
    granted(await app.api(receipts.uploadReceipt, { ...sent, data: `data:application/pdf;base64,${Buffer.from(data).toString('base64')}` }))
      .receipt;
  const [first, second] = [await upload('one'), await upload('two')];
  for (const [{ filePath = '' }, text] of [
    [first, 'one'],
    [second, 'two'],
  ] as const) {
    expect(filePath).toMatch(/^receipts\/2026\/03\/[^/]+\.pdf$/);
    expect(readFileSync(join(app.dataDir, filePath), 'utf8')).toBe(text);
  }
  expect(existsSync(join(app.dataDir, 'receipts/2026/x.pdf'))).toBe(false);
  const photo = { ...sent, companyId: '', mime: 'image/heic', data: `data:image/heic;base64,${Buffer.from('photo').toString('base64')}` };
  const { receipt } = granted(await app.api(receipts.uploadReceipt, { ...photo, name: 'IMG_0042.HEIC' }));
  const opened = await app.request(`/api/receipt/file?id=${receipt.id}`);
  expect([opened.headers.get('content-disposition'), await opened.text()]).toEqual([expect.stringMatching(/^attachment.*HEIC/), 'photo']);
  expect(await app.api(receipts.uploadReceipt, { ...photo, name: 'list.docx', mime: '', data: 'data:;base64,AAAA' })).toMatchObject({
    ok: false,
  });
  expect(await app.api(receipts.updateReceipt, { id: first.id, amount: '$1,200.50', date: '2026-03-04' })).toEqual({ ok: true });
  expect(await app.api(receipts.updateReceipt, { id: first.id, amount: 'lots' })).toMatchObject({ ok: false });
  expect(await app.api(receipts.updateReceipt, { id: second.id, amount: '€12,50' })).toEqual({ ok: true });
  expect(app.store.get(tableName('mail_receipt'), second.id)).toMatchObject({ amount: null, asked: '€12,50' });
  expect(app.store.get('company', 'vet')).toMatchObject({ costTotal: 1200.5, receiptCount: 2 });
  expect(await (await app.request(`/api/receipt/file?id=${second.id}`)).text()).toBe('two');
  await app.store.put(tableName('mail_receipt'), { id: 'outside', filePath: '../../etc/passwd' });
  expect((await app.request('/api/receipt/file?id=outside')).status).toBe(404);
});

test.each([
  ['2026-03-10', 'overdue'],
  ['2026-03-11', 'thisWeek'],
  ['2026-03-15', 'thisWeek'],
  ['2026-03-16', 'nextWeek'],
  ['2026-03-23', 'thisMonth'],
  ['2026-04-01', 'later'],
  ['', 'undated'],
])('on Wednesday the 11th a bill due on %s stands under %s', (due, group) =>
  expect(billGroupOf(due, new Date(2026, 2, 11, 9))).toBe(group),
);

test('an order that was cancelled or sent back is neither on its way nor to be returned', async () => {
  const shop = 'orders@wrenlamps.example';
  for (const no of ['WL-1001', 'WL-1002'])
    await receive(`o${no}`, shop, ago(28), `Order confirmation #${no}`, `Order number ${no}. Total: $80.00`);
  const returnable = async (): Promise<number> =>
    granted(await app.api(routes.lifeNotices, {})).notices.filter(({ title }) => /return window.*wrenlamps/i.test(title)).length;
  await scan();
  expect(await returnable()).toBe(2);
  await receive('c1', shop, ago(1), 'Your order WL-1001 has been cancelled', 'Order number WL-1001.');
  const refund = (id: string, sum: string): Promise<unknown> =>
    receive(id, shop, ago(1), 'Refund for your order WL-1002', `We refunded ${sum}. Order number WL-1002.`);
  await refund('c2', '$10.00');
  await scan();
  expect(await returnable()).toBe(1);
  await refund('c3', '$80.00');
  await scan();
  expect([await returnable(), granted(await app.api(routes.ordersBrief, {})).groups.ordered.count]).toEqual([0, 0]);
  await receive('oWL-1003', shop, ago(28), 'Order confirmation #WL-1003', 'Order number WL-1003. Total: $80.00');
  await scan();
  expect(await returnable()).toBe(1);
  await receive('c4', shop, ago(1), 'We received your return', 'Order number WL-1003. Your refund of $80.00 is on its way.');
  await scan();
  expect(await returnable()).toBe(0);
});

test('a bill is listed once, with what its reminders name, until it is paid or settled long ago', async () => {
  const open = async (payee: string): Promise<unknown[]> =>
    Object.values(granted(await app.api(routes.billsBrief, {})).groups).flatMap(({ bills }) =>
      bills.flatMap((bill) => (bill.payee.toLowerCase() === payee ? [[bill.amount, bill.due]] : [])),
    );
  const water = 'billing@birchwater.example';
  await receive('w0', water, ago(100), 'Your bill is ready', `Amount due: $44.00. Due date: ${ahead(-80)}`);
  await receive('w1', water, ago(9), 'Your bill is ready', `Amount due: $45.00. Due date: ${ahead(3)}`);
  await receive('w2', water, ago(1), 'Your payment is due soon', `Your payment is due on ${ahead(3)}.`);
  await receive('w3', water, ago(0), 'Reminder: payment due in 3 days', 'Balance due: $45.00.');
  await receive(
    'e1',
    'bill@ferntel.example',
    ago(1),
    'Your invoice from December 2098 is ready',
    'Amount due: 49,90 €. Due date: 15 January 2099. Save $5.00.',
  );
  await app.saveConfig({ orgName: 'Quill & Co' });
  const own = 'Amount due $900.00 Due date: January 15, 2099';
  await receive('e0', 'invoices@fernbooks.example', ago(1), 'Invoice 2201 from Quill & Co', own);
  await receive('e2', 'bill@ferngas.example', ago(1), 'Your bill is ready', 'Amount due: $0.00. Credit balance $23.10');
  const card = 'Statement balance: $1,204.55. Minimum payment due: $35.00. Payment due date: January 14, 2099.';
  await receive('e3', 'bill@ferncard.example', ago(1), 'Your credit card statement is available', card);
  await receive(
    'e4',
    'bill@fernloan.example',
    ago(1),
    'Reminder: your payment of $54.20 is due',
    'Please pay on or before January 15, 2099.',
  );
  await scan();
  expect(await open('quill & co')).toEqual([]);
  expect([await open('birchwater'), await open('ferntel'), await open('ferngas')]).toEqual([[[45, ahead(3)]], [[null, '2099-01-15']], []]);
  expect([await open('ferncard'), await open('fernloan')]).toEqual([[[1204.55, '2099-01-14']], [[54.2, '2099-01-15']]]);
  await receive('w4', water, ago(0), 'Payment received', 'We received your payment of $45.00.');
  await scan();
  await scan();
  expect(await open('birchwater')).toEqual([]);
  const power = 'facturen@fernstroom.example';
  for (const [id, at, sum] of [
    ['n1', 9, '€ 186,40'],
    ['n2', 5, '€ 21,10'],
  ] as const)
    await receive(id, power, ago(at), 'Je factuur staat klaar', `Te betalen bedrag: ${sum} uiterlijk ${at}-1-2099.`);
  await receive('n3', power, ago(0), 'Bedankt voor je betaling', 'We hebben € 186,40 ontvangen.');
  await scan();
  expect(await open('fernstroom')).toEqual([[null, '2099-01-05']]);
});

test('the carrier’s mails tell of the shop’s order, also where they came first', async () => {
  const [carrier, parcel] = ['notice@larkparcel.example', '1Z999AA10123456799'];
  await receive('p1', 'orders@fernlamps.example', ago(4), 'Order confirmation #FL-1001', 'Order number FL-1001. Order total: $48.50');
  await receive('p2', carrier, ago(3), 'Your package is on its way', parcel);
  await receive('p3', 'orders@fernlamps.example', ago(2), 'Your order FL-1001 has shipped', `Order number FL-1001. ${parcel}`);
  await receive('p4', carrier, ago(1), 'Out for delivery', parcel);
  await scan();
  const orders = (await app.store.find('mail_order')).filter(({ tracking }) => tracking.some(({ number }) => number === parcel));
  expect(orders).toMatchObject([{ retailer: 'Fernlamps', orderNo: 'FL-1001', status: 'out for delivery', amount: 48.5 }]);
});

test('people and bills keep to the mailboxes of the mode, and an empty page tells of the others', async () => {
  await receive('h1', 'buyer@harbourlight.example', ago(1), 'Our offer', 'When can we meet?', { accountEmail: 'me@mywork.example' });
  const names = async (mode: string): Promise<boolean> =>
    granted(await app.api(places.listPeople, { mode })).people.some(({ id }) => id.includes('harbourlight'));
  expect([await names('work'), await names('life')]).toEqual([true, false]);
  await receive('h2', 'jonas@outlook.com', ago(1), 'Dinner', 'On Saturday?', { from: 'Jonas Brekke <jonas@outlook.com>' });
  const { people } = granted(await app.api(places.listPeople, {}));
  expect(people.find(({ id }) => id === 'em:jonas@outlook.com')).toMatchObject({ name: 'Jonas Brekke', detail: 'jonas@outlook.com' });
  expect(granted(await app.api(routes.billsBrief, { mode: 'work' }))).toMatchObject({ count: 0, elsewhere: true });
  expect(granted(await app.api(routes.subscriptionsBrief, { mode: 'work' }))).toMatchObject({ subscriptions: [], elsewhere: true });
});

test('a payment service’s receipts are their shops’, money that came back is no payment, and a cancelled plan ends', async () => {
  await receive('q1', 'receipts@stripe.com', ago(2), 'Your receipt from Lina Ceramics #2201-9', 'Amount paid $64.00');
  await receive('q2', 'shop@fernlamps.example', ago(2), 'Refund receipt', 'We refunded $48.50');
  for (const days of [64, 33, 3]) await receive(`q${days}`, 'hi@fernradio.example', ago(days), 'Your receipt', 'Total $7.77');
  await scan();
  const plans = async (): Promise<number> =>
    granted(await app.api(routes.subscriptionsBrief, {})).subscriptions.filter(({ amount }) => amount === 7.77).length;
  const paid = granted(await app.api(receipts.listReceipts, {})).receipts;
  expect(['q1', 'q2'].map((id) => paid.find(({ emailId }) => emailId === id)?.payee)).toEqual(['Lina Ceramics', undefined]);
  expect(await plans()).toBe(1);
  await receive('q4', 'hi@fernradio.example', ago(1), 'Your membership has been cancelled', 'Good bye.');
  expect(await plans()).toBe(0);
});

test('a subscription in another currency is known by its sum as it is written', async () => {
  for (const days of [62, 31, 1])
    await receive(`eu${days}`, 'hi@fernmusic.example', ago(days), 'Your receipt', 'Premium €10.99. Total €10.99');
  await scan();
  const { subscriptions } = granted(await app.api(routes.subscriptionsBrief, {}));
  expect(subscriptions.filter(({ payee }) => payee === 'Fernmusic')).toMatchObject([
    { amount: null, asked: '€10.99', every: 'month', usageBilled: false },
  ]);
});

test('what belongs to a place of the user’s own life, or waits in their private mailbox, stands in no list of work', async () => {
  await app.saveConfig({ gmailEmail: 'me@quill.example', extraInboxes: [{ email: 'elin@gmail.com', appPassword: 'x' } as never] });
  const now = new Date().toISOString();
  for (const [side, name] of [
    ['life', 'Zorvane'],
    ['work', 'Mirqual'],
  ] as const) {
    const [companyId, fromAccount] = [`Comp-${side}`, side === 'life' ? 'elin@gmail.com' : 'me@quill.example'];
    await app.store.put('company', { id: companyId, companyName: name, space: side });
    await app.store.put('contact', { id: `Cont-${side}`, companyId, firstName: name, lastName: 'Nurse', email: `n@${name}.example` });
    await app.store.put('lead', { id: `Lead-${side}`, companyId, name, email: `l@${name}.example` });
    await app.store.put('transcript', { id: `Call-${side}`, companyId, title: name, status: 'done', createdAt: now });
    const held = { activityType: 'meeting', status: 'done', meetingStart: now, companyId } as const;
    await app.store.put('activity', { id: `Held-${side}`, ...held, subject: name });
    await app.store.put('email_send', {
      id: `Prep-${side}`,
      companyId,
      status: 'pending',
      kind: 'auto_draft',
      subject: name,
      to: 'a@b.example',
    });
    await app.store.put('email_send', {
      id: `Own-${side}`,
      fromAccount,
      status: 'pending',
      kind: 'user_draft',
      subject: name,
      to: 'a@b.example',
    });
  }
  const mode = 'work';
  const lists = {
    people: await app.api(contactSearch, { q: 'Nurse', mode }),
    typed: await app.api(startList, { type: 'contact', q: 'Nurse' }),
    drafts: await app.api(autoDrafts, { mode }),
    calls: await app.api(listCalls, { mode }),
    held: await app.api(heldMeetings, {}),
    brief: await app.api(morningBrief, {}),
    near: [await app.api(startFuzzy, { q: 'Zorvame', mode }), await app.api(startFuzzy, { q: 'Mirqaul', mode })],
  };
  const told = Object.entries(lists).map(([list, answer]) => [list, ...new Set(JSON.stringify(answer).match(/Zorvane|Mirqual/g))]);
  expect(told).toEqual(Object.keys(lists).map((list) => [list, 'Mirqual']));
  expect(
    granted(await app.api(autoDrafts, { mode: 'life' }))
      .drafts.map(({ id }) => id)
      .toSorted(),
  ).toEqual(['Own-life', 'Prep-life']);
});

test('a bill is of whom its sender calls itself, and paid once the payment is confirmed', async () => {
  const from = 'billing@alerts.comcast.net';
  await receive('isp1', from, ago(9), 'Your internet bill is ready', `Amount due $89.99 Due date: ${ahead(3)}`, {
    fromName: 'ComCast Billing',
  });
  await scan();
  const billed = async (): Promise<unknown> => (await app.store.find('mail_bill', { domain: 'comcast.net' }))[0];
  expect(await billed()).toMatchObject({ payee: 'ComCast', amount: 89.99, status: 'open' });
  await receive('isp2', from, ago(2), 'We have not received your payment', 'Payment amount $89.99');
  await scan();
  expect(await billed()).toMatchObject({ status: 'open' });
  await receive('isp3', from, ago(1), 'We’ve received your credit card payment', 'Payment amount $89.99');
  await scan();
  expect(await billed()).toMatchObject({ status: 'paid' });
});

test.each([
  ['Verizon', 'bills@verizonwireless.com', 'Your bill is ready', 'Verizon'],
  ['Waagen Müller GmbH', 'rechnung@waagen-mueller.example', 'Ihre Rechnung 1188', 'Waagen Müller'],
  ['Dr. Lee Dental', 'billing@leedental.example', 'New statement available', 'Lee Dental'],
  ['City of Tacoma', 'noreply@invoicecloud.net', 'Utility bill available', 'City of Tacoma'],
  ['Hale Plumbing', 'quickbooks@notification.intuit.com', 'Reminder: your invoice is due', 'Hale Plumbing'],
])('the bill of %s from %s is theirs', async (fromName, from, subject, payee) => {
  await receive(from, from, ago(1), subject, `Amount due $61.20 Due date: ${ahead(9)}`, { fromName });
  await scan();
  expect(await app.store.find('mail_bill', { emailId: from })).toMatchObject([{ payee, amount: 61.2 }]);
});

test('an order that a shop system confirms is the shop’s, and so is its place', async () => {
  for (const [shop, no] of [
    ['Little Lamp Shop', 2042],
    ['Oak & Ink', 1007],
  ] as const) {
    const from = `store+${no}@t.shopifyemail.com`;
    await receive(shop, from, ago(1), `Order #${no} confirmed`, 'Thank you for your purchase! Total $61.00', { fromName: shop });
  }
  await scan();
  await app.api(places.inferPlaces, {});
  const orders = await app.store.find('mail_order', { domain: 'shopifyemail.com' });
  const homes = orders.map(({ retailer, companyId }) => [retailer, app.store.get('company', companyId)?.companyName]);
  expect(homes.toSorted()).toEqual([
    ['Little Lamp Shop', 'Little Lamp Shop'],
    ['Oak & Ink', 'Oak & Ink'],
  ]);
});

test('who bills the user’s work is no place of their own life, where they have a mailbox for each', async () => {
  await app.saveConfig({ gmailEmail: 'me@quill.example', extraInboxes: [{ email: 'me@gmail.com', appPassword: 'x' } as never] });
  const bill = 'Amount due $58.00 Due date: January 15, 2099';
  await receive('wb1', 'billing@mooroffice.example', ago(1), 'Your bill is ready', bill, { accountEmail: 'me@quill.example' });
  await receive('wb2', 'billing@moorgas.example', ago(1), 'Your bill is ready', bill);
  const visit = 'Your appointment is on 12 January at 10:20.';
  await receive('wb3', 'info@moordental.example', ago(1), 'Afspraakbevestiging controle', visit, {
    from: 'Moor Dental <info@moordental.example>',
  });
  await receive('wb4', 'ann@moorbuyer.example', ago(1), 'Re: our appointment', visit);
  await receive('wb5', 'ann@moorclient.example', ago(1), 'Appointment on Friday', visit, { accountEmail: 'me@quill.example' });
  await scan();
  await app.api(places.inferPlaces, {});
  const listed = granted(await app.api(places.listPlaces, { mode: 'life' })).places.map(({ name }) => name);
  expect(listed.filter((name) => name.startsWith('Moor')).toSorted()).toEqual(['Moor Dental', 'Moorgas']);
});
