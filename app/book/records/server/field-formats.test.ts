import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { normalizeFields } from '../shared/record-routes.ts';
import { saveType } from '../shared/type-routes.ts';
import { columns, fieldFormats, receipts, rows } from './door.ts';
import { records } from './index.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp([records]);
  onTestFinished(() => app.close());
  return app;
}

test('a definition decides a field, then the type, then its name; a new one counts from the next write on', async () => {
  const app = await startApp();
  await app.store.put('entity_def', {
    id: 'custom-entity-registry',
    types: { boat: { fieldTypes: { length: 'Number', Draft: 'number', rank: 'score', share: 'text' } } },
  });
  const { _fieldFormatFor } = app.use(fieldFormats);
  const formats = ['Length', 'draft', 'Draft', 'rank', 'share', 'price', 'constructor'].map((field) => _fieldFormatFor('boat', field));
  expect(formats).toEqual(['number', undefined, 'number', 'number', undefined, 'currency', undefined]);

  const boat = tableName('boat');
  expect(await app.store.put(boat, { id: 'b1', length: '1,200', share: '50 %' })).toMatchObject({ length: 1200, share: '50 %' });
  await app.use(columns).saveCustomColumnRegistry({ fieldDefs: { 'boat:share': { dataType: 'Percent' } } });
  expect(await app.store.put(boat, { id: 'b2', share: '50 %' })).toMatchObject({ share: 50 });
  await app.use(columns).saveCustomColumnRegistry({ fieldDefs: { 'boat:flaeche': { dataType: 'number', label: 'Fläche' } } });
  expect(app.use(fieldFormats).readTyped('boat', { flaeche: 'viel' })).toMatch(/^Fläche: “viel” is no number/);
  await app.use(columns).saveCustomColumnRegistry({ fieldDefs: { 'boat:share': { dataType: 'Percent' } } });

  expect(await app.api(normalizeFields, {})).toEqual({ ok: true, rowsFixed: 1, valsFixed: 1 });
  expect(app.store.get(boat, 'b1')).toMatchObject({ share: 50 });
  expect(await app.api(normalizeFields, {})).toEqual({ ok: true, rowsFixed: 0, valsFixed: 0 });
  expect(app.lines.filter((line) => line.startsWith('[field-formats]'))).toEqual(['[field-formats] normalized 1 value(s) across 1 row(s)']);
});

test('what was typed before a field held days or money is put in form once it does', async () => {
  const app = await startApp();
  const lease = { type: tableName('lease'), label: 'Leases', fields: ['name', 'from', 'rent'] };
  await app.api(saveType, lease);
  await app.store.put(lease.type, { id: 'l1', from: '01.02.2027', rent: '1.250,50 €' });
  await app.store.put(lease.type, { id: 'l2', from: '3/4/2027', rent: 'free' });
  await app.api(saveType, { ...lease, edit: true, fieldTypes: { from: 'date', rent: 'currency' } });
  await vi.waitFor(() => expect(app.store.get(lease.type, 'l1')).toMatchObject({ from: '2027-02-01', rent: 1250.5 }));
  // It may be a day in March or in April.
  expect(app.store.get(lease.type, 'l2')).toMatchObject({ from: '3/4/2027', rent: 'free' });
});

test('a record costs what its receipts add up to now', async () => {
  const app = await startApp();
  const receipt = tableName('mail_receipt');
  const filed = { entityType: 'event', entityId: 'e1' };
  await app.store.put(tableName('event'), { id: 'e1' });
  await app.store.put(receipt, { id: 'r1', ...filed, amount: '10.005' });
  await app.store.put(receipt, { id: 'r2', ...filed, amount: 0.001 });
  await app.store.put(receipt, { id: 'r3', ...filed, amount: 7, status: 'dismissed' });
  const { _zvReceiptsRollup } = app.use(receipts);
  expect(await _zvReceiptsRollup(tableName('event'), 'e1')).toEqual({ total: 10.01, count: 2 });
  expect(app.store.get(tableName('event'), 'e1')).toMatchObject({ costTotal: 10.01, receiptCount: 2 });
  for (const id of ['r1', 'r2']) await app.store.remove(receipt, id);
  await _zvReceiptsRollup(tableName('event'), 'e1');
  expect(app.store.get(tableName('event'), 'e1')).toMatchObject({ costTotal: 0, receiptCount: 0 });
});

test('the server selects the records that a grid with the same filters shows, in its order', async () => {
  const app = await startApp();
  const companies = [
    { id: 'a', companyName: 'Alpha', accountTeam: [{ name: 'Ana', isOwner: true }], 'Fleet size': 12 },
    { id: 'b', companyName: 'Beta', AccountTeam: 'Ana Berg', 'Fleet size': 9 },
    { id: 'c', companyName: 'Gamma', accountTeam: [{ name: 'Ben' }], 'Fleet size': 40 },
    { id: 'd' },
  ];
  for (const company of companies) await app.store.put('company', company as { id: string });
  const { select } = app.use(rows);
  expect(await select('company', { filters: { accountTeam: 'ana', icpScore: { op: 'gt', val: '' } } })).toEqual(['a', 'b']);
  expect(
    await select('company', { filters: { 'Fleet size': { op: 'notempty' } }, sort: { field: 'Fleet size', dir: 'desc' }, most: 2 }),
  ).toEqual(['c', 'a']);
  expect(await select('company', { sort: { field: 'companyName' } })).toEqual(['d', 'a', 'b', 'c']);

  await app.store.put('sequence', { id: 's1', name: 'Cold rooms' });
  for (const contact of [{ id: 'p1', currentSequence: 's1' }, { id: 'p2', status: 'replied' }, { id: 'p3' }])
    await app.store.put('contact', contact);
  expect(await select('contact', { filters: { status: 'active: cold' } })).toEqual(['p1']);
  expect(await select('contact', { filters: { status: { vals: ['Not enrolled', 'replied'] } } })).toEqual(['p2', 'p3']);
});
