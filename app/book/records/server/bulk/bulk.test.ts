import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { bulkTags, bulkUpdate, retryBounced, type BulkResult, type BulkUpdate } from '../../shared/bulk-routes.ts';
import { saveCustomColumns } from '../../shared/column-routes.ts';
import { saveType } from '../../shared/type-routes.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test('a change of 500 records of which some fail goes on, and tells how many and which', async () => {
  const app = await startApp();
  const ids = Array.from({ length: 500 }, (_, at) => `c${at}`);
  const missing = new Set(['c3', 'c250', 'c499']);
  for (const id of ids) if (!missing.has(id)) await app.store.put('company', { id, companyName: id });
  const answered = (await app.api(bulkUpdate, { type: 'company', ids, field: 'rating', mode: 'set', value: 'A' })) as BulkResult;
  expect(answered).toMatchObject({ ok: true, total: 500, succeeded: 497, failed: 3 });
  expect(answered.results.flatMap(({ ok, error }, at) => (ok ? [] : [`${ids[at]}: ${error}`]))).toEqual(
    [...missing].map((id) => `${id}: This record was not found.`),
  );
  expect(app.store.getAll('company').every(({ rating }) => rating === 'A')).toBe(true);

  const boat = { id: 'b1', crew: [{ name: 'Ana' }] };
  await app.store.put(tableName('boat'), boat);
  const change: BulkUpdate = { type: tableName('boat'), ids: ['b1'], field: 'crew', mode: 'set', value: 'Ben' };
  expect(await app.api(bulkUpdate, change)).toMatchObject({ ok: false });
  expect(app.store.get(tableName('boat'), 'b1')).toMatchObject(boat);
});

test('only the fields of a type can be changed on many records, a status only to one that there is', async () => {
  const app = await startApp();
  await app.store.put('contact', { id: 'p1' });
  await app.store.put('scheduled_email', { id: 's1', contactId: 'p1', status: 'pending' });
  await app.api(saveCustomColumns, { replace: true, customColumns: ['Hobby'] });
  const set = (field: string, value: string, mode: BulkUpdate['mode'] = 'set'): Promise<object> =>
    app.api(bulkUpdate, { type: 'contact', ids: ['p1'], field, mode, value });
  for (const field of ['id', 'companyId', 'createdAt', 'emailsSent', 'unknown'])
    expect(await set(field, 'x'), field).toMatchObject({ ok: false });
  expect(await set('status', 'gone fishing')).toMatchObject({ ok: false });
  for (const [field, value] of [
    ['Hobby', 'chess'],
    ['status', 'Opt-Out'],
    ['textConsent', 'yes'],
  ] as const)
    expect(await set(field, value)).toMatchObject({ succeeded: 1 });
  expect(app.store.get('contact', 'p1')).toMatchObject({ Hobby: 'chess', status: 'opt-out', textConsent: 'yes' });
  await expect.poll(() => app.store.get('scheduled_email', 's1')?.status).toBe('cancelled');
  // Whoever opted out stays so, whatever is said of many at once.
  expect(await set('status', 'active')).toMatchObject({ succeeded: 0, results: [{ error: expect.stringContaining('opted out') }] });
  expect(await set('textConsent', '', 'clear')).toMatchObject({ succeeded: 1 });
  expect(app.store.get('contact', 'p1')).toMatchObject({ status: 'opt-out', textConsent: '' });
});

test('deals that were moved together tell where each stood; those that were there already have nothing to take back', async () => {
  const app = await startApp();
  const stood = { stage: 'Proposal', stageEnteredAt: '2026-03-01', stageHistory: [{ stage: 'Proposal', at: '2026-03-01' }] };
  await app.store.put('opportunity', { id: 'd1', name: 'Ice house', ...stood });
  await app.store.put('opportunity', { id: 'd2', name: 'Dock doors', stage: 'Negotiation' });
  const move = async (value: string): Promise<unknown[]> => {
    const sent: BulkUpdate = { type: 'opportunity', ids: ['d1', 'd2'], field: 'stage', mode: 'set', value };
    return ((await app.api(bulkUpdate, sent)) as BulkResult).results.map((result) => result.stood);
  };
  expect(await move('Negotiation')).toEqual([stood, undefined]);
  expect(await move('Closed Lost')).toEqual([undefined, undefined]);
});

test('accounts are taken back from whoever has them, under whichever name a record holds its owner', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', accountOwner: 'Idris' });
  await app.store.put('company', { id: 'c2', companyName: 'Orme', nam: 'Idris' });
  await app.api(bulkUpdate, { type: 'company', ids: ['c1', 'c2'], field: 'nam', mode: 'clear', value: '' });
  for (const id of ['c1', 'c2']) expect(app.store.get('company', id)).toMatchObject({ accountOwner: '', accountTeam: [] });
});

test('no record loses its name with many others', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow' });
  await app.store.put('opportunity', { id: 'o1', name: 'Roof' });
  for (const [type, id, field] of [
    ['company', 'c1', 'companyName'],
    ['opportunity', 'o1', 'name'],
  ] as const) {
    const change: BulkUpdate = { type, ids: [id], field, mode: 'clear', value: '' };
    expect(await app.api(bulkUpdate, change)).toMatchObject({ succeeded: 0, results: [{ error: expect.stringContaining('left empty') }] });
    expect((app.store.get(type, id) as unknown as Record<string, unknown>)[field]).not.toBe('');
  }
});

test('many records are moved to another one by its name, with their links', async () => {
  const app = await startApp();
  const [season, rider] = [tableName('season'), tableName('rider')];
  await app.api(saveType, { type: 'season', label: 'Seasons' });
  await app.api(saveType, { type: 'rider', label: 'Riders', fields: ['name', 'season'], fieldTypes: { season: 'ref:season' } });
  for (const id of ['old', 'new']) await app.store.put(season, { id, name: `The ${id} one` });
  await app.store.put(rider, { id: 'r1', name: 'Mara', season: 'The old one', seasonRef: 'season:old' });
  await app.store.link('r1', 'old');
  const move = (value: string): Promise<object> => app.api(bulkUpdate, { type: rider, ids: ['r1'], field: 'season', mode: 'set', value });
  expect(await move('the NEW one')).toMatchObject({ succeeded: 1 });
  expect(app.store.get(rider, 'r1')).toMatchObject({ season: 'The new one', seasonRef: 'season:new' });
  expect(app.store.getLinked('r1')).toEqual(['new']);
  await move('some day');
  expect(app.store.get(rider, 'r1')).toMatchObject({ season: 'some day', seasonRef: '' });
});

test('tags are added as typed and taken off whatever their capitals', async () => {
  const app = await startApp();
  const boat = tableName('boat');
  await app.store.put(boat, { id: 'b1', tags: 'Old, vip' });
  await app.store.put(boat, { id: 'b2', tags: ['VIP'] });
  expect(await app.api(bulkTags, { type: boat, ids: ['b1', 'b2', 'none'], add: ['VIP'], remove: ['old'] })).toEqual({
    ok: true,
    updated: 1,
  });
  expect([app.store.get(boat, 'b1')?.['tags'], app.store.get(boat, 'b2')?.['tags']]).toEqual([['vip'], ['VIP']]);
  // One that is taken off and typed anew is written as it was typed.
  await app.api(bulkTags, { type: boat, ids: ['b1'], add: ['Vip'], remove: ['vip'] });
  expect(app.store.get(boat, 'b1')?.['tags']).toEqual(['Vip']);
});

test('a mail that came back goes to the next address, until none is left', async () => {
  const app = await startApp();
  const addresses = ['a.berg@x.example', 'ana@x.example'];
  await app.store.put('contact', {
    id: 'p1',
    email: addresses[0],
    status: 'bounced',
    emailCandidates: addresses.map((address) => ({ address })),
  });
  const sent = { to: addresses[0], subject: 'Hello', body: 'Words', sentAt: '2026-01-02', status: 'sent', sequenceId: 'seq1', stepNum: 2 };
  await app.store.put('email_send', { id: 'm1', contactId: 'p1', ...sent });
  const retry = (): Promise<object> => app.api(retryBounced, { contactIds: ['p1', 'none'] });
  expect(await retry()).toMatchObject({ results: [{ ok: true }, { ok: false }] });
  expect(app.store.get('contact', 'p1')).toMatchObject({
    email: 'ana@x.example',
    status: '',
    emailCandidates: [{ deliverable: 'bounced' }, {}],
  });
  const again = {
    contactId: 'p1',
    sequenceId: 'seq1',
    stepNum: 2,
    inlineSubject: 'Hello',
    inlineBody: 'Words',
    status: 'pending',
    resendOfSendId: 'm1',
  };
  expect(app.store.getAll('scheduled_email')).toMatchObject([again]);
  // The address that the mail goes to now is good until it comes back, too.
  expect(await retry()).toMatchObject({ results: [{ ok: false }, {}] });
  expect(app.store.get('contact', 'p1')).toMatchObject({ email: 'ana@x.example', status: '' });
  await app.store.patch('contact', 'p1', { status: 'bounced' });
  expect(await retry()).toMatchObject({ results: [{ exhausted: true }, {}] });
  expect(app.store.get('contact', 'p1')?.status).toBe('undeliverable');
});
