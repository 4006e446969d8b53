import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { saveReport } from '#insight/reports/shared/report-spec.ts';
import { recordPages } from '#book/record-page/server/door.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { readLayout } from '#book/record-page/shared/layout-routes.ts';
import { features } from '#features.server.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { type Column } from '../../shared/columns.ts';
import { columnConfig, fieldDefs, saveColumns, saveFieldDefs } from '../../shared/column-routes.ts';
import { customTypes } from '../door.ts';
import { renamedFields } from '../../shared/new-names.ts';
import { saveRule } from '#outreach/automations/shared/routes.ts';
import { saveView } from '../../shared/saved-view.ts';
import type { TypeDefinition } from '../../shared/type-definition.ts';
import { addTypeField, removeType, saveCardDesign, savePageDefault, saveType, saveTypeFields, typeList } from '../../shared/type-routes.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test('a type is defined once, changed list by list, and goes with its records', async () => {
  const app = await startApp();
  expect(await app.api(typeList, {})).toEqual({ ok: true, types: {} });
  const boat = {
    type: 'boat',
    label: 'Boats',
    fields: ['email', 'Name ', 'name'],
    relatedCards: [
      { label: 'Owners', targetType: 'contact' },
      { label: 'none', targetType: '' },
    ],
  };
  const relatedCards = [{ id: expect.stringMatching(/^rc-[\da-f]{8}$/), targetType: 'contact' }];
  const made = { fields: ['Name', 'email'], icon: 'grid', capabilities: ['related_records', 'notes', 'ai_insights'], relatedCards };
  expect(await app.api(saveType, boat)).toMatchObject({ typeDef: made });
  expect(await app.api(saveType, boat)).toMatchObject({ ok: false });
  for (const type of ['lead', 'meeting'])
    expect(await app.api(saveType, { type })).toEqual({ ok: false, error: `${type} is a built-in entity type` });
  expect(await app.api(saveType, { type: 'Boat' })).toMatchObject({ ok: false });

  expect(await app.api(saveType, { type: 'boat', label: 'Ships', edit: true })).toMatchObject({
    typeDef: { label: 'Ships', fields: ['Name', 'email'] },
  });
  await Promise.all([
    app.api(addTypeField, { type: 'boat', field: 'EMAIL' }),
    app.api(addTypeField, { type: 'boat', field: 'berths' }),
    app.api(saveTypeFields, { type: 'boat', hiddenFields: ['email'], fieldTypes: { berths: 'number' } }),
  ]);
  const { types } = (await app.api(typeList, {})) as { types: { [type: string]: object } };
  expect(types['boat']).toMatchObject({ fields: ['Name', 'email', 'berths'], hiddenFields: ['email'], fieldTypes: { berths: 'number' } });
  expect((await app.request('/api/entity-types/document/fields', { method: 'POST', body: '{"fields":[]}' })).status).toBe(404);

  for (const id of ['b1', 'b2']) await app.store.put(tableName('boat'), { id });
  for (const entityType of ['boat', 'company'])
    await app.api(saveView, { action: 'save', view: { name: 'Named', entityType, colFilters: { name: 'x' }, sort: null } });
  const quay = { fieldTypes: { moored: 'ref:boat', any: 'ref:boat,contact' }, relatedCards: [{ label: 'Boats', targetType: 'boat' }] };
  await app.api(saveType, { type: 'quay', fields: ['moored', 'any'], ...quay });
  const rule = { name: 'New boat', trigger: { type: 'record.created', entity: 'boat' }, actions: ['task'] };
  await app.api(saveRule, { op: 'save', rule });
  expect(await app.api(removeType, { type: 'boat' })).toEqual({ ok: true, recordsDeleted: 2 });
  const left = { quay: expect.objectContaining({ fieldTypes: { any: 'ref:boat,contact' }, relatedCards: [] }) };
  expect([await app.api(typeList, {}), app.store.count(tableName('boat'))]).toEqual([{ ok: true, types: left }, 0]);
  expect(app.store.getAll('automation').find(({ name }) => name === 'New boat')).toMatchObject({ enabled: false });
  // Nothing could open or delete a view of a list that is gone.
  expect(app.store.getAll('saved_view').map(({ entityType }) => entityType)).toEqual(['company']);
});

test('a type that has the name of a table of the app from earlier goes without what the table holds', async () => {
  const app = await startApp();
  await app.use(customTypes).change((types) => types.set('folder', { type: 'folder', label: 'Folders' } as TypeDefinition));
  await app.store.put('folder', { id: 'trips', name: 'Trips', kind: 'expense' });
  expect(await app.api(saveType, { type: 'folder', label: 'Binders', edit: true })).toMatchObject({ typeDef: { label: 'Binders' } });
  expect(await app.api(removeType, { type: 'folder' })).toEqual({ ok: true, recordsDeleted: 0 });
  expect([app.store.count('folder'), await app.api(typeList, {})]).toEqual([1, { ok: true, types: {} }]);
});

test('a field that gets another name keeps its values, its kind and its place, and so do views and rules', async () => {
  const app = await startApp();
  const [type, { store }] = [tableName('machine'), app];
  const fields = ['name', 'installed', 'customer', 'note'];
  await app.api(saveType, { type, fields, fieldTypes: { installed: 'date', customer: 'ref:company' } });
  await store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  await store.put(type, { id: 'm1', name: 'Chiller', installed: '2024-03-01', customer: 'Marsvik Seafood', customerRef: 'company:c1' });
  const { columns } = (await app.api(columnConfig, { type })) as { columns: Column[] };
  await app.api(saveColumns, { type, columns: columns.map((one) => (one.key === 'customer' ? { ...one, label: 'Who' } : one)) });
  const view = { name: 'New', entityType: type, colFilters: { installed: 'x' }, sort: { field: 'installed', dir: 'asc' } } as const;
  await app.api(saveView, { action: 'save', view });
  const rule = {
    name: 'Moved',
    enabled: true,
    trigger: { type: 'field.changed', entity: type, field: 'installed' },
    actions: [{ type: 'task' }],
  };
  await app.api(saveRule, { op: 'save', rule });
  const conditions = [{ field: 'installed', op: 'nempty' }];
  await store.put('list', { id: 'l1', name: 'Fitted', rules: { entityType: type, conditions } });
  const query = { type, filters: [{ field: 'installed', op: 'nonempty' }], sort: { field: 'installed' }, fields: ['name', 'customer'] };
  await store.put('summary_page', { id: 's1', title: 'Machines', cards: [{ id: 'c', kind: 'query', query }] });
  const spec = {
    entity: type,
    filters: query.filters,
    fields: query.fields,
    groupBy: 'customer',
    agg: { op: 'count', field: '' },
    limit: 9,
  };
  await app.api(saveReport, { record: { name: 'Fitted', spec: { ...spec, sort: null } } });
  const known = { key: 'installed', entityType: type, label: 'Installed' };
  await app.api(saveFieldDefs, { set: { [`${type}:installed`]: known } });
  const layout = [{ type: 'cc_1', ccKind: 'blocks' as const, ccBlocks: [{ id: 'b', key: 'installed', label: 'Installed' }] }];
  await app.use(recordPages).arrange(type, layout);

  const now = ['name', 'installed on', 'owner', 'note'];
  const renamed = renamedFields(fields, now);
  expect(renamed).toEqual({ installed: 'installed on', customer: 'owner' });
  expect(await app.api(saveType, { type, fields: now, fieldTypes: {}, renamed, edit: true })).toMatchObject({
    typeDef: { fields: now, fieldTypes: { 'installed on': 'date', owner: 'ref:company' } },
  });
  const record = store.get(type, 'm1');
  expect(record).toMatchObject({ 'installed on': '2024-03-01', owner: 'Marsvik Seafood', ownerRef: 'company:c1', companyId: 'c1' });
  for (const gone of ['installed', 'customer', 'customerRef']) expect(record).not.toHaveProperty(gone);
  expect(store.getAll('saved_view')).toMatchObject([{ colFilters: { 'installed on': 'x' }, sort: { field: 'installed on' } }]);
  const after = (await app.api(columnConfig, { type })) as { columns: Column[] };
  expect(after.columns.slice(0, 3)).toMatchObject([
    { key: 'name' },
    { key: 'installed on', label: 'Installed on' },
    { key: 'owner', label: 'Who' },
  ]);
  expect(store.getAll('automation').filter(({ name }) => name === 'Moved')).toMatchObject([{ trigger: { field: 'installed on' } }]);
  expect(store.getAll('activity')).toEqual([]);
  const { layout: cards } = (await app.api(readLayout, { type })) as { layout: LayoutEntry[] };
  const others = JSON.stringify([store.get('list', 'l1'), store.get('summary_page', 's1'), store.getAll('saved_report'), cards]);
  expect(others).not.toMatch(/"(installed|customer)"/i);
  expect(await app.api(fieldDefs, {})).toMatchObject({
    fieldDefs: { [`${type}:installed on`]: { key: 'installed on', label: 'Installed on' } },
  });
  expect(others.match(/"(installed on|owner)"/g)).toHaveLength(8);
});

test('a field that was taken off a type comes back with its values, whatever its capitals are now', async () => {
  const app = await startApp();
  const type = tableName('rental');
  await app.api(saveType, { type, fields: ['name', 'days'], fieldTypes: { days: 'number' } });
  await app.api(saveType, { type, fields: ['name'], fieldTypes: {}, edit: true });
  expect(await app.api(addTypeField, { type, field: 'Days' })).toMatchObject({ ok: true });
  const answer = await app.api(typeList, {});
  expect(answer.ok && answer.types['rental']).toMatchObject({ fields: ['name', 'days'], removedFields: [] });
});

test('a field that moved, went or came is not taken for a renamed one', () => {
  const before = ['name', 'a', 'b', 'c'];
  for (const now of [
    ['name', 'c', 'a', 'b'],
    ['name', 'a', 'c'],
    ['name', 'a', 'b', 'c', 'd'],
    ['name', 'b', 'c', 'd'],
  ])
    expect(renamedFields(before, now)).toEqual({});
});

test('the first partner or event switches its type on, as it was arranged by then; others wait for the user', async () => {
  const app = await startApp();
  expect(await app.api(saveCardDesign, { type: tableName('ticket'), cardLayout: { hero: ['name'] } })).toMatchObject({ ok: false });
  expect(await app.api(saveCardDesign, { type: tableName('partner'), cardLayout: { hero: ['region'] } })).toMatchObject({ ok: true });
  await app.api(addTypeField, { type: 'partner', field: 'tier' });
  for (const type of ['partner', 'marketing_event', 'ticket', 'company'])
    await app.store.put(tableName(type), { id: type, name: 'Marsvik' });
  const { types } = (await app.api(typeList, {})) as { types: object };
  expect(types).toEqual({
    partner: expect.objectContaining({
      cardLayout: expect.objectContaining({ hero: ['region'] }),
      fields: expect.arrayContaining(['website', 'tier']),
    }),
    marketing_event: expect.objectContaining({ label: 'Events', capabilities: expect.arrayContaining(['event']) }),
  });
});

test('the design of a card is kept within its bounds, for built-in types in the configuration', async () => {
  const app = await startApp();
  await app.api(saveType, { type: 'boat' });
  const groups = [
    {
      label: 'Size',
      fields: [
        ['length', 0],
        ['beam', 12],
        ['draft', 2.4],
      ],
    },
    {},
  ];
  const sent = { density: 'tight', accent: 'red', band: 'slim', hero: ['a', 'b', 'c', 'd', 'e', 'f'], groups };
  const kept = {
    v: 1,
    theme: 'custom',
    accent: '',
    density: 'comfortable',
    groupStyle: 'ruled',
    band: 'slim',
    headMap: 'on',
    hero: ['a', 'b', 'c', 'd'],
    groups: [
      {
        label: 'Size',
        fields: [
          ['length', 4],
          ['beam', 12],
          ['draft', 4],
        ],
      },
    ],
  };
  expect(await app.api(saveCardDesign, { type: 'boat', cardLayout: sent })).toEqual({ ok: true, cardLayout: kept });
  expect(await app.api(saveCardDesign, { type: 'opportunity', cardLayout: sent })).toEqual({ ok: true, cardLayout: kept });
  await app.api(writeConfig, { coreCardLayouts: {} });
  expect(app.loadConfig().coreCardLayouts).toEqual({ opportunity: kept });
  await app.api(saveCardDesign, { type: 'opportunity', cardLayout: null });
  await app.api(saveCardDesign, { type: 'boat', cardLayout: null });
  expect(app.loadConfig().coreCardLayouts).toEqual({});
  expect(await app.api(typeList, {})).not.toHaveProperty('types.boat.cardLayout');
  await app.api(savePageDefault, { pageCards: ['notes'], relatedCards: [{ label: 'Owners', targetType: 'contact' }] });
  expect(await app.api(typeList, {})).toMatchObject({
    pageDefault: { pageCards: ['notes'], ccCards: [], relatedCards: [{ targetType: 'contact' }] },
  });
  expect(await app.api(saveType, { type: 'quay' })).toMatchObject({
    typeDef: { relatedCards: [{ label: 'Owners', targetType: 'contact' }] },
  });
  expect(await app.api(readLayout, { type: 'quay' })).toMatchObject({
    layout: [{ type: 'entity_details' }, { type: 'notes', enabled: true }],
  });
  await app.api(saveType, { type: 'pier', ccCards: ['cc_1'] });
  expect(await app.api(readLayout, { type: 'pier' })).toMatchObject({
    layout: [{ type: 'entity_details' }, { type: 'notes' }, { type: 'cc_1' }],
  });
  await app.api(saveType, { type: 'list' });
  expect(await app.api(readLayout, { type: 'list' })).toMatchObject({
    layout: [{ type: 'list_members' }, { type: 'related_records' }, {}, {}, {}],
  });
  await app.api(removeType, { type: 'quay' });
  expect(await app.api(readLayout, { type: 'quay' })).toEqual({ ok: true, layout: null });
});
