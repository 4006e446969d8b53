import { expect, test } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { startAgentApp } from '../../../../tests/kit/agents.ts';
import { dayFrom } from '#ai/agents/shared/days.ts';

test('what is due or overdue becomes a task once, and again when its date moves', async () => {
  const app = await startAgentApp();
  const [deals, inDays] = [tableName('brand_deal'), (days: number) => dayFrom(Date.now(), days)];
  await app.store.put(deals, { id: 'a', brand: 'Birch', draftDue: inDays(3), publishBy: inDays(4) });
  await app.store.put(deals, {
    id: 'b',
    name: 'Oak',
    status: 'Invoiced',
    invoiceNumber: '7',
    paymentDue: inDays(-1),
    draftDue: inDays(-9),
  });
  await app.store.put(deals, { id: 'c', status: 'Invoiced', paymentDue: inDays(0) });
  await app.store.put(deals, { id: 'd', status: 'Paid', draftDue: inDays(0) });
  await app.store.put(deals, { id: 'e', status: 'Invoiced', rate: 900, paidSoFar: '900', paymentDue: inDays(-5) });
  await app.store.put(deals, { id: 'f', brand: 'Elm', status: 'Deposit paid', invoiceNumber: '8', paymentDue: inDays(-4) });
  await app.store.put(tableName('content_piece'), { id: 'p', name: 'Reel', status: 'Scheduled', publishDate: inDays(-2) });
  const titles = async () => (await app.runFor('creator')).map(({ title }) => title);
  expect(await titles()).toEqual([
    'Chase invoice 8 — Elm — 4 days overdue',
    'Publish or reschedule: Reel — 2 days overdue',
    'Chase invoice 7 — Oak — 1 day overdue',
    'Draft to brand — Birch — due in 3 days',
  ]);
  await app.store.patch(deals, 'a', { draftDue: inDays(1) });
  expect(await titles()).toEqual(['Draft to brand — Birch — due tomorrow']);
  // Ticking off all that was agreed ends its dates.
  await app.store.patch(deals, 'a', { draftDue: inDays(2), deliverables: 'A video\nTwo posts', deliverablesDone: [0, 1] });
  expect(await titles()).toEqual([]);
});
