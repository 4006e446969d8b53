import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import { features } from '#features.server.ts';
import { queryMeta, queryRecords } from '../shared/query.ts';
import { changePages, summaryPages } from '../shared/summary-page.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  const deals = [
    ['Fish', 'Closed Won', '$1,200'],
    ['Salt', 'LOST', '300'],
    ['Nets', 'Won, Lost', ''],
    ['Ropes', 'Proposal', '900.5'],
  ];
  for (const [at, [name, stage, amount]] of deals.entries())
    await app.store.put('opportunity', { id: `Opp-${at}`, name: name!, stage: stage!, amount: amount! });
});
afterAll(() => app.close());

test.each([
  [[{ field: 'stage', op: 'in', value: 'Closed Won, Closed Lost' }], ['Salt', 'Fish']],
  [[{ field: 'amount', op: 'gt', value: '500' }], ['Ropes', 'Fish']],
  [[{ field: 'amount', op: 'lt', value: '1000' }], ['Salt', 'Ropes']],
  [[{ field: 'amount', op: 'empty' }, { field: '' }], ['Nets']],
])('%j finds %j', async (filters, names) => {
  const found = await app.api(queryRecords, { type: 'opportunity', filters, sort: { field: 'amount' }, fields: ['name'] });
  expect(found).toMatchObject({ ok: true, rows: names.map((name) => ({ name })), total: names.length });
});

test('people are counted and shown by where outreach to them stands, as in their list', async () => {
  await app.store.put('sequence', { id: 's1', name: 'Spring' });
  for (const person of [{ id: 'p1', currentSequence: 's1' }, { id: 'p2' }, { id: 'p3', status: 'Replied' }])
    await app.store.put('contact', person);
  const asked = { type: 'contact', filters: [{ field: 'status', op: 'ne', value: 'Not enrolled' }], fields: ['status'] };
  const rows = [
    { id: 'p1', status: 'Active: Spring' },
    { id: 'p3', status: 'Replied' },
  ];
  expect(await app.api(queryRecords, asked)).toMatchObject({ rows });
  await app.store.patch('sequence', 's1', { name: 'Fair' });
  expect(await app.api(queryRecords, asked)).toMatchObject({ rows: [{ status: 'Active: Fair' }, {}] });
});

test('an aggregate reads amounts as they are written, and follows the table', async () => {
  const asked = { type: 'opportunity', filters: [], limit: 0, aggregate: { agg: 'sum', field: 'amount' } } as const;
  expect(await app.api(queryRecords, { ...asked, filters: [] })).toMatchObject({ aggregate: { value: 2400.5 }, count: 4 });
  await app.store.patch('opportunity', 'Opp-2', { amount: '$100' });
  expect(await app.api(queryRecords, { ...asked, filters: [] })).toMatchObject({ aggregate: { value: 2500.5 } });
  await app.store.patch('opportunity', 'Opp-2', { amount: '' });
  expect(await app.api(queryRecords, { ...asked, filters: [] })).toMatchObject({ aggregate: { value: 2400.5, of: 3 }, count: 4 });
  await app.store.patch('opportunity', 'Opp-2', { amount: '$100' });
  expect(await app.api(queryRecords, { type: 'opp; drop' })).toMatchObject({ ok: false });
  // An account that turns out to be private takes its deal along.
  await app.store.put('company', { id: 'c1', companyName: 'Elm Clinic' });
  await app.store.patch('opportunity', 'Opp-2', { companyId: 'c1' });
  expect(await app.api(queryRecords, { ...asked, filters: [] })).toMatchObject({ count: 4 });
  await app.store.patch('company', 'c1', { space: 'life' });
  expect(await app.api(queryRecords, { ...asked, filters: [] })).toMatchObject({ aggregate: { value: 2400.5 }, count: 3 });
});

test('a card finds the deals of a quarter by its name, as lists and reports do', async () => {
  const own = await startTestApp(features);
  onTestFinished(() => own.close());
  const now = new Date();
  for (const [id, months] of [
    ['now', 0],
    ['before', -3],
  ] as const)
    await own.store.put('opportunity', { id, name: id, closeDate: localDay(new Date(now.getFullYear(), now.getMonth() + months, 1)) });
  const named = async (op: string, value: string): Promise<string[]> => {
    const answer = await own.api(queryRecords, { type: 'opportunity', filters: [{ field: 'closeDate', op, value }] });
    return answer.ok ? answer.rows.map(({ id }) => id) : [];
  };
  expect([await named('eq', 'this quarter'), await named('eq', 'Last quarter'), await named('lt', 'this quarter')]).toEqual([
    ['now'],
    ['before'],
    ['before'],
  ]);
});

test('the fields of a type are told, and pages are kept whole when two windows change them', async () => {
  const meta = await app.api(queryMeta, { type: 'opportunity' });
  expect(meta).toMatchObject({ types: expect.arrayContaining([{ type: 'company', label: 'Companies' }]) });
  expect('fields' in meta && meta.fields).toContainEqual({ key: 'amount', label: 'Amount', dataType: 'number' });
  const made = await app.api(changePages, { action: 'upsert', page: { title: 'Mondays', cards: [] } });
  const id = 'page' in made ? made.page!.id : '';
  await app.api(changePages, { action: 'upsert', page: { id, title: 'Tuesdays', cards: [{ id: 'a', kind: 'metric', w: 4 }] } });
  expect(await app.api(summaryPages, {})).toMatchObject({ pages: [{ id, title: 'Tuesdays', cards: [{ id: 'a', w: 4 }] }] });
  const before = { title: 'Tuesdays', cards: [{ id: 'a', kind: 'metric', w: 4 }] } as const;
  const change = (title: string, cards: object[]): object =>
    app.api(changePages, { action: 'upsert', page: { id, title, cards: cards as never }, before: { ...before, cards: [...before.cards] } });
  await change('Tuesdays', [{ id: 'a', kind: 'metric', w: 6 }]);
  await change('Fridays', [{ id: 'b', kind: 'ai' }, before.cards[0]]);
  expect(await app.api(summaryPages, {})).toMatchObject({ pages: [{ title: 'Fridays', cards: [{ id: 'b' }, { id: 'a', w: 6 }] }] });
  await app.api(changePages, { action: 'remove', id });
  expect(await app.api(changePages, { action: 'upsert', page: { id, title: 'Tuesdays', cards: [] } })).toMatchObject({ ok: false });
});

test('in the morning a card counts the days anew, though nothing was written over night', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  vi.setSystemTime(new Date(2026, 2, 3, 18));
  await app.store.put('activity', { id: 'a1', subject: 'Call', dueDate: '2026-03-04' });
  const asked = { type: 'activity', filters: [{ field: 'dueDate', op: 'eq', value: 'today' }] };
  expect(await app.api(queryRecords, asked)).toMatchObject({ total: 0 });
  vi.setSystemTime(new Date(2026, 2, 4, 8));
  expect(await app.api(queryRecords, asked)).toMatchObject({ total: 1 });
});

test('a field that was taken off a type is no choice of a card any more', async () => {
  const type = tableName('rental');
  await app.api(saveType, { type, fields: ['name', 'days', 'price'] });
  await app.store.put(type, Object.assign({ id: 'r1', name: 'R-1' }, { days: 5, price: 90 }));
  await app.api(saveType, { type, fields: ['name', 'price'], edit: true });
  const { fields } = (await app.api(queryMeta, { type })) as { fields: { key: string }[] };
  expect(fields.map(({ key }) => key)).toEqual(expect.arrayContaining(['name', 'price']));
  expect(fields.map(({ key }) => key)).not.toContain('days');
});
