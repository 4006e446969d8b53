import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { setRef } from '#book/records/shared/ref-routes.ts';
import { closedAt } from '../shared/closed-at.ts';
import { _closedDayOf } from '../shared/stages.ts';

test('what hangs on a field of a deal changes with it, whoever writes', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  const place = { entityType: 'opportunity', entityId: 'd1' } as const;
  const set = (key: string, value: string): Promise<object> => app.api(saveFieldValue, { ...place, key, value });
  await store.put('contact', { id: 'p1', firstName: 'Ada', lastName: 'Berg', email: 'ada@berg.example' });
  await store.put('opportunity', {
    id: 'd1',
    stage: 'Qualified',
    stageHistory: '[{"stage":"Qualified","at":"2026-01-01"}]',
    amount: 100,
    product: 'Logger',
    productIds: ['x'],
    contactId: 'p0',
  });

  await set('amount', '250.5');
  await set('stage', 'Proposal');
  const { stageEnteredAt: at } = store.get('opportunity', 'd1')!;
  expect(store.get('opportunity', 'd1')).toMatchObject({
    amount: 250.5,
    productIds: ['x'],
    stageHistory: [{ stage: 'Qualified' }, { stage: 'Proposal', at, from: 'Qualified' }],
  });
  await store.patch('opportunity', 'd1', { stage: 'Negotiation', stageEnteredAt: '2026-02-02' });
  expect(store.get('opportunity', 'd1')?.stageHistory).toHaveLength(2);
  await set('stage', ' proposal');
  expect(store.get('opportunity', 'd1')).toMatchObject({ stage: 'Proposal', stageHistory: [{}, {}, { from: 'Negotiation' }] });
  for (const [given, kept] of [
    ['renewal', 'Renewal'],
    ['add-on', 'Add-on'],
    ['Expansion', 'Expansion'],
  ] as const)
    expect([await set('businessType', given), store.get('opportunity', 'd1')?.businessType]).toMatchObject([{ ok: true }, kept]);
  await set('product', 'Gateway');
  await app.api(setRef, { ...place, key: 'contactName', refType: 'contact', refId: 'p1' });
  expect(store.get('opportunity', 'd1')).toMatchObject({ contactId: 'p1', contactName: 'Ada Berg', contactEmail: 'ada@berg.example' });
  expect(store.get('opportunity', 'd1')).not.toHaveProperty('productIds');

  // Won late on New Year's Eve, a deal stays December's for whoever reads it further east, or later from there.
  await set('closeDate', '2999-01-31');
  await set('stage', 'Closed Won');
  const won = store.get('opportunity', 'd1')!;
  expect(won.closedDay).toBe(localDay(new Date(won.stageEnteredAt!)));
  const made = await store.put('opportunity', { id: 'd2', stage: 'Closed Won' });
  expect(made.closedDay).toBe(localDay(new Date(made.stageEnteredAt!)));
  const elsewhere = { ...won, stageEnteredAt: '2027-01-01T01:15:00Z', closedDay: '2026-12-31' };
  const history = { stageHistory: [{ stage: 'Closed Won', at: elsewhere.stageEnteredAt }] };
  expect([_closedDayOf(elsewhere), closedAt({ ...elsewhere, ...history })]).toEqual(['2026-12-31', '2026-12-31']);
});

test('a picked reason and its words agree, wherever either is changed; the seller’s own words stay', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  await store.put('opportunity', { id: 'd1', stage: 'Proposal' });
  await store.patch('opportunity', 'd1', { stage: 'lost', closeReason: 'Price', lostReason: 'Price' });
  for (const [change, closeReason, lostReason] of [
    [{ closeReason: 'Timing' }, 'Timing', 'Timing'],
    [{ lostReason: 'budget' }, 'Budget', 'budget'],
    [{ lostReason: 'They froze all spending' }, 'Budget', 'They froze all spending'],
    [{ closeReason: 'Timing' }, 'Timing', 'They froze all spending'],
  ] as const) {
    await store.patch('opportunity', 'd1', change);
    expect(store.get('opportunity', 'd1')).toMatchObject({ stage: 'Closed Lost', closeReason, lostReason });
  }
  expect(await store.put('opportunity', { id: 'd2', stage: 'won' })).toMatchObject({ stage: 'Closed Won' });
});
