import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { linkRecords } from '#book/records/shared/record-routes.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { changeDeal, contentCalendar, cutsOf, dealMoneyOf, mediaKit, repurpose } from '../shared/creator.ts';

test('a deal’s money and dates are read from its words, and "unpaid" is not paid', () => {
  const deal = {
    id: 'd',
    status: 'Unpaid',
    rate: '1,000',
    paidSoFar: 400,
    deliverables: 'A\n\nB',
    deliverablesDone: '[1]',
    paymentDue: '2026-03-04',
  };
  expect(dealMoneyOf(deal, '2026-03-02')).toMatchObject({
    balance: 600,
    paidUp: false,
    deliverables: [
      { i: 0, text: 'A', done: false },
      { i: 1, text: 'B', done: true },
    ],
    dates: [{ key: 'paymentDue', days: 2 }],
  });
  expect(dealMoneyOf({ ...deal, paidSoFar: 1000 }, '2026-03-02').paidUp).toBe(true);
  const typed = { id: 'd2', status: 'Signed', rate: '5k', paidSoFar: '$1,200 so far', publishBy: '5.3.2026' };
  expect(dealMoneyOf(typed, '2026-03-02')).toMatchObject({ balance: 3800, dates: [{ key: 'publishBy', days: 3 }] });
});

test('a piece that is linked on a channel’s page stands in its calendar, and one of another channel stays there', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.api(installPack, { id: 'content_creators' });
  for (const id of ['lathe', 'other']) await app.store.put('creator_channel', { id, name: id });
  await app.store.put('content_piece', { id: 'bench', name: 'Bench' });
  const link = (fromId: string): Promise<unknown> =>
    app.api(linkRecords, { type: tableName('creator_channel'), action: 'link', fromId, toId: 'bench' });
  await link('lathe');
  await link('other');
  expect(await app.api(contentCalendar, { type: 'creator_channel', id: 'lathe' })).toMatchObject({ backlog: [{ id: 'bench' }] });
  expect(await app.api(contentCalendar, { type: 'creator_channel', id: 'other' })).toMatchObject({ backlog: [] });
});

test('what a brand got stays ticked when its deliverables are written anew', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('brand_deal', { id: 'd', deliverables: 'A video\nTwo Shorts\nA post', deliverablesDone: [1] });
  const done = async (deliverables: string): Promise<string[]> => {
    const deal = await app.store.patch('brand_deal', 'd', { deliverables });
    return dealMoneyOf(deal!, '2026-03-02').deliverables.flatMap((line) => (line.done ? line.text : []));
  };
  expect(await done('A call\nA video\nTwo Shorts\nA post')).toEqual(['Two Shorts']);
  expect(await done('A call\nA video\nThree Shorts\nA post')).toEqual(['Three Shorts']);
  expect(await done('A video\nA post')).toEqual([]);
});

test('cuts stay with their piece and its channel, where others have the same name', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  for (const id of ['tube', 'gram']) {
    await app.store.put('creator_channel', { id, name: 'Lathe' });
    await app.store.put('content_piece', { id: `of-${id}`, name: 'Shelf', channel: 'Lathe', channelRef: `creator_channel:${id}` });
  }
  // Two windows at once.
  await Promise.all([app.api(repurpose, { id: 'of-tube' }), app.api(repurpose, { id: 'of-tube' })]);
  expect(await app.api(cutsOf, { id: 'of-tube' })).toMatchObject({ cuts: { length: 5 } });
  expect(app.store.getLinked('tube')).toHaveLength(5);
  expect(await app.api(cutsOf, { id: 'of-gram' })).toMatchObject({ cuts: [] });
  expect(await app.api(contentCalendar, { type: 'creator_channel', id: 'gram' })).toMatchObject({ counts: { total: 1 } });
});

test('five cuts are planned once, also after a rename; the calendar has whole weeks', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  await store.put('creator_channel', { id: 'c', name: 'Lathe', followers: 900 });
  const day = (offset: number): string => new Date(Date.now() + offset * 86_400_000).toISOString().slice(0, 10);
  await store.put('content_piece', { id: 'p', name: 'Shelf', channel: 'Lathe', status: 'Published', publishDate: day(-1), views: 10 });
  await store.put('content_piece', { id: 'q', name: 'Stool', channel: 'c', status: 'Scheduled', publishDate: day(-90) });
  expect(await app.api(repurpose, { id: 'p' })).toMatchObject({ made: { length: 5 }, existing: [] });
  await store.patch('content_piece', 'p', { name: 'A shelf' });
  expect(await app.api(repurpose, { id: 'p' })).toMatchObject({ made: [], existing: { length: 5 } });
  const cuts = await app.api(cutsOf, { id: 'p' });
  expect(cuts).toMatchObject({ parent: null, cuts: { length: 5 } });
  const calendar = await app.api(contentCalendar, { type: 'creator_channel', id: 'c' });
  expect(calendar).toMatchObject({
    weeks: [{ pieces: [{ id: 'p' }] }],
    backlog: { length: 5 },
    counts: { total: 7, published: 1, late: 1 },
  });

  await store.put('brand_deal', { id: 'd', brand: 'Glue', channel: 'Lathe', status: 'Signed', rate: 50 });
  expect(await app.api(changeDeal, { id: 'd', patch: { status: ' Paid ', rate: 9 } })).toMatchObject({ money: { rate: 50, paidUp: true } });
  expect(await app.api(mediaKit, { id: 'c' })).toMatchObject({
    brands: ['Glue'],
    top: [{ id: 'p' }],
    channel: { followers: 900 },
    totals: { pieces: 1, views: 10 },
  });
});
