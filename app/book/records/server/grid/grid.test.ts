import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { columnConfig, customColumns, resetColumns, saveColumns, saveCustomColumns, saveFieldDefs } from '../../shared/column-routes.ts';
import { gridRows, recordsOf, type GridRows } from '../../shared/grid-rows.ts';
import { quickFilters } from '../../shared/quick-filters.ts';
import { relatedIds } from '../../shared/related-ids.ts';
import { saveType } from '../../shared/type-routes.ts';
import { removeView, savedViews, saveView, type SavedView } from '../../shared/saved-view.ts';
import { makeFirstLists } from './read-list.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test('a grid gets the fields it shows, counted ones among them, and nothing twice', async () => {
  const app = await startApp();
  await app.store.put('company', {
    id: 'c1',
    companyName: 'Harlow',
    companyUrl: 'harlow.example',
    accountOwner: 'Ana',
    'Fleet size': 12,
  } as { id: string });
  const quoted = 'the "second", \\2';
  await app.store.put('company', { id: quoted, companyName: '[draft' });
  await app.store.put('contact', { id: 'p0', companyId: quoted });
  await app.store.put('contact', { id: 'p1', companyId: 'c1', email: 'ana@harlow.example' });
  await app.store.put('email_send', { id: 'm1', contactId: 'p1', to: 'ana@harlow.example', sentAt: '2026-01-05T09:00:00Z' });
  const fields = ['companyName', 'contactsCount', 'emailsSent', 'accountTeam', 'nam', 'Fleet size'];
  const ask = { type: 'company', fields: JSON.stringify(fields) } as const;
  // While they are counted for the first time, rows may come without the counts.
  await expect
    .poll(async () => recordsOf((await app.api(gridRows, ask)) as GridRows))
    .toEqual([
      {
        id: 'c1',
        companyName: 'Harlow',
        contactsCount: 1,
        emailsSent: 1,
        accountTeam: [{ name: 'Ana', isOwner: true }],
        nam: 'Ana',
        'Fleet size': 12,
      },
      { id: quoted, companyName: '[draft', contactsCount: 1, emailsSent: 0 },
    ]);

  const path = `/api/grid/rows?type=company&fields=${encodeURIComponent(ask.fields)}`;
  const tag = (await app.request(path)).headers.get('etag') ?? '';
  const again = async (): Promise<number> => (await app.request(path, { headers: { 'if-none-match': tag } })).status;
  expect(await again()).toBe(304);
  await app.store.put('contact', { id: 'p2', companyId: quoted });
  await expect.poll(again).toBe(200);
  expect((await app.request('/api/grid/rows?type=company&fields=name')).status).toBe(400);
});

test('columns are saved, reset, and told from fields that users added', async () => {
  const app = await startApp();
  const type = 'company';
  expect(await app.api(saveColumns, { type, columns: [{ key: 'rating', width: 1000 }, { key: 'id' }] })).toMatchObject({
    ok: true,
    columns: [{ key: 'rating', width: 800, order: 0 }],
  });
  const refused = { ok: false, error: expect.stringContaining('columns must be an array') };
  expect(await app.api(saveColumns, { type, columns: {} as never })).toMatchObject(refused);
  const config = {
    columns: expect.arrayContaining([expect.objectContaining({ key: 'rating' })]),
    readonlyFields: expect.arrayContaining(['emailsSent']),
  };
  expect(await app.api(columnConfig, { type })).toMatchObject(config);
  expect(await app.api(resetColumns, { type })).toHaveProperty('columns.0', {
    key: 'companyName',
    label: 'Company',
    visible: true,
    width: 140,
    order: 0,
  });

  await app.api(saveFieldDefs, { set: { 'company:fleet': { dataType: 'number' }, 'company:old': {} } });
  expect(await app.api(saveFieldDefs, { remove: ['company:old'] })).toEqual({
    ok: true,
    fieldDefs: { 'company:fleet': { dataType: 'number' } },
  });
  await app.api(saveCustomColumns, { replace: true, customColumns: ['Hobby'] });
  await app.api(saveCustomColumns, { replace: true, companyColumns: ['fleet'] });
  expect(await app.api(customColumns, {})).toMatchObject({
    customColumns: ['Hobby'],
    columns: ['Hobby'],
    companyColumns: ['fleet'],
    fieldDefs: { 'company:fleet': {} },
  });
});

test('a view keeps the filters that narrow something, for a type that has a grid', async () => {
  const app = await startApp();
  const view = {
    name: 'Salem',
    entityType: 'company',
    colFilters: { companyCity: { op: 'eq', val: 'Salem' }, rating: { op: 'contains', val: '' } },
  };
  const { id } = ((await app.api(saveView, { action: 'save', view })) as { view: SavedView }).view;
  await app.api(saveView, { action: 'save', view: { ...view, id, name: 'Salem, MA', sort: { field: 'rating', dir: 'desc' } } });
  expect(await app.api(savedViews, {})).toMatchObject({
    ok: true,
    views: [{ id, name: 'Salem, MA', colFilters: { companyCity: { val: 'Salem' } }, sort: { field: 'rating' } }],
  });
  expect(app.store.get('saved_view', id)?.colFilters).not.toHaveProperty('rating');
  expect(await app.api(saveView, { action: 'save', view: { ...view, entityType: 'constructor' } })).toMatchObject({ ok: false });
  expect([await app.api(removeView, { action: 'delete', id }), await app.api(removeView, { action: 'delete', id })]).toMatchObject([
    { ok: true },
    { ok: false },
  ]);
});

test('one press leaves the own records, or those of a status', async () => {
  const app = await startApp();
  await app.saveConfig({ userName: 'Ana Berg' });
  const deals = [
    ['Won', 'Closed Won', 'Ana Berg'],
    ['Open', 'Proposal', 'ana berg'],
    ['Other', 'Qualified', 'Ben'],
  ] as const;
  for (const [id, stage, owner] of deals) await app.store.put('opportunity', { id, stage, owner });
  expect(await app.api(quickFilters, { type: 'opportunity' })).toEqual({
    ok: true,
    total: 3,
    defaultMine: false,
    chips: [
      { key: 'owner', label: 'Mine', n: 2, value: 'Ana Berg', mine: true, icon: 'target' },
      { key: 'stage', label: 'Open', n: 2, vals: ['Proposal', 'Qualified'], status: true },
      { key: 'stage', label: 'Won', n: 1, vals: ['Closed Won'], status: true },
    ],
  });
  for (const [id, status] of Object.entries({ a: 'new', b: 'New', c: 'new', d: 'Won' })) await app.store.put('lead', { id, status });
  expect(await app.api(quickFilters, { type: 'lead' })).toMatchObject({
    chips: [
      { label: 'New', n: 3, vals: ['new', 'New'] },
      { label: 'Won', n: 1 },
    ],
  });
  expect(await app.api(quickFilters, { type: 'quay' })).toEqual({ ok: true, total: 0, defaultMine: false, chips: [] });
  // As people name the fields of their own types.
  await app.api(saveType, { type: 'machine', fields: ['name', 'Assigned to', 'Stage'] });
  await app.store.put(tableName('machine'), Object.assign({ id: 'm' }, { 'Assigned to': 'Ana Berg', Stage: 'Fitted' }));
  expect(await app.api(quickFilters, { type: 'machine' })).toMatchObject({
    chips: [
      { key: 'Assigned to', label: 'Mine', n: 1 },
      { key: 'Stage', label: 'Fitted', n: 1 },
    ],
  });
  await app.api(saveType, { type: 'rental', fields: ['name', 'Miejsce', 'Stan'], fieldTypes: { Stan: 'pill' } });
  await app.store.put(tableName('rental'), Object.assign({ id: 'r' }, { Miejsce: 'Gdynia', Stan: 'Wypożyczone' }));
  expect(await app.api(quickFilters, { type: 'rental' })).toMatchObject({ chips: [{ key: 'Stan', label: 'Wypożyczone', n: 1 }] });
  // The people of partners stand with their partner, not in the list.
  await app.store.put('contact', { id: 'ann', status: 'replied' });
  await app.store.put('contact', { id: 'bo', status: 'replied', partnerId: 'p' });
  expect(await app.api(quickFilters, { type: 'contact' })).toMatchObject({ total: 1, chips: [{ label: 'Replied', n: 1 }] });
  // Lists say in columns of their own who opted out.
  await app.store.put('contact', { id: 'cy', status: 'opt-out' });
  await app.store.put('contact', Object.assign({ id: 'di' }, { Unsubscribed: 'yes' }));
  expect(await app.api(quickFilters, { type: 'contact' })).toMatchObject({ chips: [{ label: 'Opt-out', n: 2 }, { label: 'Replied' }] });
  // Another list may have given them a status since.
  await app.store.patch('contact', 'di', { status: 'Open' });
  expect(await app.api(quickFilters, { type: 'contact' })).toMatchObject({
    chips: [{ label: 'Opt-out', n: 2 }, {}, { label: 'Open', n: 1 }],
  });
  await app.store.put('company', { id: 'a', customerOverride: 'on' });
  await app.store.put('company', { id: 'b' });
  await app.store.put('company', { id: 'c', space: 'life' });
  expect(await app.api(quickFilters, { type: 'company', mode: 'work' })).toMatchObject({
    total: 2,
    chips: [
      { label: 'Customers', n: 1 },
      { label: 'Prospects', n: 1 },
    ],
  });
  // One account's owner was written as its manager, and both are the same.
  for (const [id, field] of [
    ['harlow', 'accountOwner'],
    ['marsvik', 'nam'],
  ] as const)
    await app.store.put('company', { id, companyName: id, [field]: 'Ana Berg' });
  expect(await app.api(quickFilters, { type: 'company' })).toMatchObject({ chips: [{ label: 'Mine', n: 2 }, {}, {}] });
});

test('a shared account leads to the records that came through it', async () => {
  const app = await startApp();
  await app.store.put(tableName('shared_room'), { id: 'r1', rootType: 'company', rootOriginId: 'c1' });
  for (const [id, room] of [
    ['p1', 'r1'],
    ['p2', 'r2'],
    ['p3', ''],
  ] as const)
    await app.store.put(tableName('contact'), { id, sharedFromRoom: room });
  const ids = (targetId: string, type: 'contact' | 'company'): Promise<object> => app.api(relatedIds, { targetId, type });
  expect([await ids('c1', 'contact'), await ids('r1', 'company'), await ids('p2', 'contact')]).toEqual(
    [['p1'], ['c1'], []].map((found) => ({ ok: true, ids: found })),
  );
});

test('the list that was opened first is read again after the next start, and nothing else', async () => {
  const app = await startApp();
  const ask = (...fields: string[]): Promise<unknown> => app.api(gridRows, { type: 'company', fields: JSON.stringify(fields) });
  await app.store.put('company', { id: 'c1', companyName: 'Harlow' });
  await ask('companyName');
  await ask('companyName', 'companyCity');
  app.store.dropKept(0);
  await makeFirstLists(app).readAhead();
  expect(app.store.dropKept(0)).toBe(1);
});

test('a list can be read while nothing can be written', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow' });
  app.store.rawExec('PRAGMA query_only = ON');
  const answer = await app.api(gridRows, { type: 'company', fields: '["companyName"]' });
  app.store.rawExec('PRAGMA query_only = OFF');
  expect(recordsOf(answer as GridRows)).toEqual([{ id: 'c1', companyName: 'Harlow' }]);
});
