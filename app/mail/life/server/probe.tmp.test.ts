import { test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
const dayMs = 86_400_000;
const ago = (days: number): string => new Date(Date.now() - days * dayMs).toISOString();
const day = (days: number): string => localDay(new Date(Date.now() + days * dayMs));
const us = (days: number): string =>
  new Date(Date.now() + days * dayMs).toLocaleDateString('en-US', { month: 'long', day: 'numeric', year: 'numeric' });
test('probe', async () => {
  const app = await startTestApp(features);
  let n = 0;
  const mail = (from: string, days: number, subject: string, body: string, more = {}) =>
    app.store.put('email', {
      id: `m${++n}`,
      from,
      addr: from.replace(/.*</, '').replace('>', ''),
      date: ago(days),
      subject,
      body,
      dir: 'in',
      accountEmail: 'me@gmail.com',
      ...more,
    });
  // old bills, all paid by autopay
  for (const m of [1, 2, 3, 4, 5, 6]) {
    await mail(
      'bill@cityenergy.example',
      m * 30 + 20,
      'Your bill is ready',
      `Amount due: $8${m}.10. Due date: ${us(-m * 30)}. Autopay is on.`,
    );
    await mail('bill@cityenergy.example', m * 30, 'Payment received', `We received your payment of $8${m}.10. Thank you.`);
  }
  // current bill, then a reminder without an amount, then one in words
  await mail('billing@waterworks.example', 10, 'Your bill is ready', `Amount due: $45.00. Due date: ${us(3)}.`);
  await mail('billing@waterworks.example', 2, 'Reminder: your payment is due soon', `Your payment is due on ${us(3)}. Pay now.`);
  await mail('billing@waterworks.example', 0, 'Reminder: payment due in 3 days', `Balance due: $45.00. Pay in 3 days.`);
  // card
  await mail(
    'card@bigbank.example',
    5,
    'Your statement is ready',
    `New balance: $1,240.11 Minimum payment due: $35.00 Payment due date: ${us(12)}`,
  );
  await mail('card@bigbank.example', 1, 'Your payment is due', `Minimum payment due: $35.00. New balance: $1,240.11. Due ${us(12)}`);
  // euro
  await mail('rechnung@telco.example', 1, 'Your invoice is ready', `Amount due: 49,90 €. Due date: 2027-01-12. Save $5.00 with e-billing.`);
  await mail('rechnung@net.example', 1, 'Your invoice is ready', `Amount due: €1.249,90. Due date: 31/01/2027`);
  await mail('hydro@ca.example', 1, 'Your bill is ready', `Montant / amount due: 1 249,90 $. Due date: 15 January 2027`);
  // credit
  await mail('bill@gascorp.example', 1, 'Your bill is ready', `Amount due: $0.00. You have a credit balance of $23.10. No payment is due.`);
  await mail('bill@gascorp2.example', 1, 'Your statement is ready', `Credit note. Amount due: -$23.10. Credit of $23.10 was applied`);
  // order, with the carrier's own mails
  await mail('orders@lampshop.example', 4, 'Order confirmation #LS-4471', 'Thank you. Order number LS-4471. Order total: $48.50');
  await mail('orders@lampshop.example', 3, 'Your order LS-4471 has shipped', 'Order number LS-4471. UPS 1Z999AA10123456784');
  await mail('mcinfo@ups-like.example', 2, 'Your package is on its way', 'Tracking number 1Z999AA10123456784 from LAMPSHOP');
  await mail('mcinfo@ups-like.example', 0, 'Your package was delivered', 'Tracking number 1Z999AA10123456784');
  await mail('orders@lampshop.example', 0, 'Refund receipt for your order LS-4471', 'We refunded $48.50 to your card');
  // subscription cancelled
  for (const d of [70, 40, 10]) await mail('hi@tunes.example', d, 'Your receipt from Tunes', 'Plan $9.99. Total $9.99');
  await mail('hi@tunes.example', 3, 'Your subscription has been cancelled', 'You will not be charged again.');
  // read receipt from a colleague
  await mail('ann@customer.example', 3, 'Read receipt: our offer of $4,000.00', 'Your message was read. $4,000.00');
  await mail('ann@customer.example', 3, 'Please confirm receipt of the contract', 'See the attached. $12,000.00');
  await mail('ann@customer.example', 3, 'Re: payment received?', 'Was the payment received? $12,000.00');
  // platform senders
  await mail('"Lina Ceramics" <receipts@stripe-like.example>', 3, 'Your receipt from Lina Ceramics #2201', 'Amount paid $64.00');
  await mail('"Bo Knives" <receipts@stripe-like.example>', 3, 'Your receipt from Bo Knives #2202', 'Amount paid $164.00');
  await app.request('/api/consumer/backfill', { method: 'POST', body: '{}' });
  for (;;) {
    const s = (await (await app.request('/api/consumer/backfill-status')).json()) as any;
    if (!s.busy) {
      console.log(JSON.stringify(s));
      break;
    }
    await new Promise((r) => setTimeout(r, 200));
  }
  const b = (await (await app.request('/api/bills/brief?mode=life')).json()) as any;
  for (const [g, v] of Object.entries<any>(b.groups)) for (const x of v.bills) console.log('BILL', g, x.payee, x.amount, x.due, x.subject);
  const o = (await (await app.request('/api/orders/brief?mode=life')).json()) as any;
  for (const [g, v] of Object.entries<any>(o.groups))
    for (const x of v.orders)
      console.log('ORDER', g, x.retailer, x.amount, x.orderNo, x.status, x.subject, x.tracking.map((t: any) => t.number).join());
  const s = (await (await app.request('/api/subscriptions/brief?mode=life')).json()) as any;
  for (const x of s.subscriptions) console.log('SUB', JSON.stringify(x));
  const r = (await (await app.request('/api/receipts?mode=life')).json()) as any;
  for (const x of r.receipts) console.log('RCPT', x.payee, x.amount, x.date, x.subject);
  console.log('NOTICES', JSON.stringify(await (await app.request('/api/life/notices')).json()));
  console.log(day(0));
  await app.close();
});
