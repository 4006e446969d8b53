import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { briefExtras } from '#day/briefs/shared/morning-brief.ts';
import { features } from '#features.server.ts';
import { calendarFeeds } from '#day/calendar/shared/feeds.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { milestonesOf } from '../shared/transaction.ts';
import { recordSummary } from '#day/start/shared/records.ts';
import { datesOn } from './contract-dates.ts';

test('a deadline is one however its day was written', () => {
  const written = ['December 12, 2026', '12 Dec 2026', '12/12/2026', '2026-12-12T00:00:00.000Z'];
  for (const closingDate of written) expect(milestonesOf({ closingDate }).at(-1), closingDate).toMatchObject({ date: '2026-12-12' });
});

test('the dates of a home under contract are told until they are kept, waived or the sale is over', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate' });
  const day = (days: number): string => localDay(new Date(inDays(days, app.now())));
  const dates = {
    acceptedDate: day(-5),
    earnestMoneyDue: day(-2),
    inspectionDeadline: day(1),
    titleDeadline: day(1),
    closingDate: day(20),
  };
  const sale = { id: 'sale', name: '18 Juniper Lane', transactionStatus: 'Under contract', milestoneStatus: { title: 'waived' }, ...dates };
  await app.store.put('transaction', sale as never);
  await app.store.put('transaction', { ...sale, id: 'over', transactionStatus: 'Closed' } as never);
  await app.store.put('transaction', { id: 'bare', name: '14 Heron Way', transactionStatus: 'Under contract', acceptedDate: day(0) });
  // A colleague's contracts are told where the user's client buys or sells.
  await app.store.put('contact', { id: 'kim', firstName: 'Kim' });
  await app.store.put('contact', { id: 'lena', firstName: 'Lena', syncedFromInstall: 'inst_ann' } as never);
  for (const [id, buyer] of Object.entries({ hers: 'lena', ours: 'kim' }))
    await app.store.put('transaction', {
      id,
      name: `7 Birch Lane, ${id}`,
      transactionStatus: 'Under contract',
      financingDeadline: day(2),
      buyerRef: `contact:${buyer}`,
      syncedFromInstall: 'inst_ann',
    } as never);
  expect(await app.api(briefExtras, {})).toMatchObject({
    contractDates: [
      { title: 'Earnest money · 18 Juniper Lane', sub: '2 days overdue', overdue: true, id: 'sale' },
      { title: 'Inspection · 18 Juniper Lane', sub: 'tomorrow', overdue: false },
      { title: 'Financing · 7 Birch Lane, ours', sub: 'in 2 days', overdue: false },
      { title: 'No dates yet · 14 Heron Way', overdue: false, id: 'bare' },
    ],
  });
  expect((await datesOn(day(1), app)).map(({ entry }) => [entry.title, entry.done])).toEqual([
    ['Inspection · 18 Juniper Lane', undefined],
    ['Title review · 18 Juniper Lane', true],
  ]);
  // The calendar has them where they were moved to, without what was waived.
  await app.store.patch('transaction', 'sale', { inspectionDeadline: day(3) });
  const onCalendar = await app.api(calendarFeeds, { from: day(0), to: day(30) });
  expect(onCalendar.ok && onCalendar.events.map(({ title, start, allDay }) => [title, start.slice(0, 10), allDay])).toEqual([
    ['Inspection · 18 Juniper Lane', day(3), true],
    ['Closing · 18 Juniper Lane', day(20), true],
    ['Financing · 7 Birch Lane, ours', day(2), true],
  ]);
  // The buyer's own page tells of it, too.
  expect(await app.api(recordSummary, { type: 'contact', id: 'kim' })).toMatchObject({
    next: [{ when: day(2), kind: 'Contract', title: 'Financing · 7 Birch Lane, ours' }],
  });
  // So does its own.
  expect(await app.api(recordSummary, { type: 'transaction', id: 'sale' })).toMatchObject({
    stands: { text: 'Under contract.' },
    next: [{ title: 'Inspection · 18 Juniper Lane' }, { when: day(20) }],
  });
  await app.close();
});
