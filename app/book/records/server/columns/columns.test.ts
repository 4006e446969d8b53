import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { fieldSource } from '../../shared/column-routes.ts';
import { saveType } from '../../shared/type-routes.ts';
import { columns } from '../door.ts';
import { records } from '../index.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp([records]);
  onTestFinished(() => app.close());
  return app;
}

test('the fields that users added are taken over from the old file once, and saved list by list', async () => {
  const app = await startApp();
  writeFileSync(join(app.dataDir, 'contact_data.json'), JSON.stringify({ customColumns: ['Hobby'], companyColumns: 'broken' }));
  const registry = app.use(columns);
  expect(registry.loadCustomColumnRegistry()).toMatchObject({
    customColumns: ['Hobby'],
    companyColumns: [],
    fieldDefs: {},
    migrated: true,
  });
  registry.loadCustomColumnRegistry();
  expect(app.lines.filter((line) => line.startsWith('[col-registry]'))).toHaveLength(1);

  const fieldDefs = { 'company:fleet': { dataType: 'number' } };
  await registry.saveCustomColumnRegistry({ companyColumns: ['fleet'], fieldDefs });
  await registry.saveCustomColumnRegistry({ leadColumns: [], fieldDefs: 'broken' });
  expect(registry.loadCustomColumnRegistry()).toMatchObject({ customColumns: ['Hobby'], companyColumns: ['fleet'], fieldDefs });
});

test('fields that an import brought in say where from', async () => {
  const app = await startApp();
  const at = '2026-03-01T10:00:00Z';
  await app.use(columns).saveCustomColumnRegistry({
    fieldDefs: {
      'company:fleet': { source: 'Pipeline CRM', updatedAt: at },
      'company:own': { label: 'Own' },
      '__proto__:x': { source: 'x' },
    },
  });
  expect((await app.api(fieldSource, {})) as object).toMatchObject({
    ok: true,
    types: { company: { fleet: { label: 'Pipeline CRM', at } } },
  });
  expect({}).not.toHaveProperty('x');
});

test('an unreadable old file leaves the registry empty and unwritten', async () => {
  const app = await startApp();
  writeFileSync(join(app.dataDir, 'contact_data.json'), '{');
  expect(app.use(columns).loadCustomColumnRegistry().customColumns).toEqual([]);
  expect(app.store.count('entity_def')).toBe(0);
});

test('a list offers the fields of its type, those added and those that its oldest and newest records carry', async () => {
  const app = await startApp();
  const { getEntityAvailableFields, saveCustomColumnRegistry } = app.use(columns);
  await saveCustomColumnRegistry({ customColumns: ['Hobby'] });
  for (let at = 0; at <= 210; at += 1) {
    const unshown = { empty: '', nothing: null, _mark: 1, title: 'x', history: [{ stage: 'x' }], map: { at: '' } };
    const carried: { [at: number]: object } = {
      99: { 'Account Owner': 'Ana', hobbies: ['Chess'], ...unshown },
      105: { between: 'x' },
      210: { Tier: 'Gold' },
    };
    await app.store.put('contact', { id: `c${at}`, ...carried[at] } as { id: string });
  }
  const fields = getEntityAvailableFields('contact');
  expect(fields.slice(0, 2)).toEqual(['firstName', 'lastName']);
  expect(fields).toEqual(expect.arrayContaining(['Hobby', 'Account Owner', 'hobbies', 'Tier']));
  for (const field of ['between', 'empty', 'nothing', '_mark', 'id', 'title', 'history', 'map', 'pastClientSince'])
    expect(fields).not.toContain(field);

  const accountTeam = [{ name: 'Ana', isOwner: true }];
  await app.store.put('company', { id: 'co', companyName: 'Harlow', accountTeam, orgMap: [{ x: 1 }] } as { id: string });
  const shown = app
    .use(columns)
    .loadEntityColumnConfig('company')
    .columns.filter(({ visible }) => visible);
  expect(shown.map(({ key }) => key)).toContain('accountTeam');
  expect(getEntityAvailableFields('company')).not.toContain('orgMap');

  await app.store.put('entity_def', { id: 'custom-entity-registry', types: { buyer_zone: { fields: ['name', 'budget'] } } });
  expect(getEntityAvailableFields('contact')).toContain('pastClientSince');
  expect(getEntityAvailableFields('buyer_zone')).toEqual(['name', 'budget']);
  expect(getEntityAvailableFields('constructor')).toEqual([]);

  const boat = { type: tableName('boat'), label: 'Boats', fields: ['name', 'berth'] };
  await app.api(saveType, boat);
  await app.store.put(boat.type, { id: 'b1', name: 'Alma', berth: 'A 4', flag: 'NO' });
  await app.api(saveType, { ...boat, fields: ['name'], edit: true });
  expect(getEntityAvailableFields(boat.type)).toEqual(expect.arrayContaining(['name', 'flag']));
  expect(getEntityAvailableFields(boat.type)).not.toContain('berth');
  await app.api(saveType, { ...boat, edit: true });
  expect(getEntityAvailableFields(boat.type)).toContain('berth');
});

test('a new list shows no ids of other records, and nothing that its type hides', async () => {
  const app = await startApp();
  const walk = { fields: ['name', 'day', 'guideKey', 'badgeId'], hiddenFields: ['guideKey'] };
  await app.store.put('entity_def', { id: 'custom-entity-registry', types: { walk } });
  await app.store.put(
    'walk' as 'contact',
    { id: 'w', name: 'Harbour', homeIds: ['Home-1'], guideContactId: 'c', guideRef: 'contact:c' } as { id: string },
  );
  const { columns: all } = app.use(columns).loadEntityColumnConfig('walk' as 'contact');
  expect(all.map(({ key }) => key)).toEqual(expect.arrayContaining(['guideKey', 'homeIds', 'guideContactId']));
  expect(all.map(({ key }) => key)).not.toContain('guideRef');
  const shown = all.filter(({ visible }) => visible).map(({ key }) => key);
  expect(shown.slice(0, 3)).toEqual(['name', 'day', 'badgeId']);
  for (const key of ['guideKey', 'homeIds', 'guideContactId']) expect(shown).not.toContain(key);
});

test('a saved configuration is cleaned, and fields that come later stand hidden at its end', async () => {
  const app = await startApp();
  const { loadEntityColumnConfig, saveCustomColumnRegistry, saveEntityColumnConfig } = app.use(columns);
  const sent = [
    { key: 'sku', width: 10, order: 5, visible: true },
    { key: 'name', width: 5000, order: 2, label: 'N'.repeat(90) },
    { key: 'price', width: '300', order: 2, visible: 1 },
    { key: 'id', order: 0 },
    null,
  ];
  const { columns: saved } = await saveEntityColumnConfig('product', sent);
  expect(saved).toEqual([
    { key: 'name', width: 800, order: 0, label: 'N'.repeat(80), visible: false },
    { key: 'price', width: 140, order: 1, label: 'Price', visible: true },
    { key: 'sku', width: 40, order: 2, label: 'SKU', visible: true },
  ]);
  await expect(saveEntityColumnConfig('product', {})).rejects.toThrow('columns must be an array');

  await saveCustomColumnRegistry({ productColumns: ['shelf'] });
  const shown = (): string[] =>
    loadEntityColumnConfig('product')
      .columns.filter(({ visible }) => visible)
      .map(({ key }) => key);
  expect(shown()).toEqual(['price', 'sku']);
  expect(loadEntityColumnConfig('product').columns.map(({ key }) => key)).toContain('shelf');
  await app.store.patch('entity_def', 'column-config:product', { customColsV: undefined });
  expect(shown()).toEqual(['price', 'sku', 'shelf']);
});

test('a list heads a field as the user called it, unless they wrote another heading', async () => {
  const app = await startApp();
  const { loadEntityColumnConfig, saveCustomColumnRegistry, saveEntityColumnConfig } = app.use(columns);
  const heading = (): string | undefined => loadEntityColumnConfig('company').columns.find(({ key }) => key === 'ustidnr')?.label;
  await saveCustomColumnRegistry({ companyColumns: ['ustidnr'] });
  for (const label of ['USt-IdNr.', 'USt-ID']) {
    await saveEntityColumnConfig('company', loadEntityColumnConfig('company').columns);
    await saveCustomColumnRegistry({ fieldDefs: { 'company:ustidnr': { label } } });
    expect(heading()).toBe(label);
  }
  await saveEntityColumnConfig(
    'company',
    loadEntityColumnConfig('company').columns.map((column) => (column.key === 'ustidnr' ? { ...column, label: 'VAT' } : column)),
  );
  expect(heading()).toBe('VAT');
});

test('the owner of an account is one column, called as on its page', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c', companyName: 'Marsvik', accountOwner: 'Ann' });
  const owners = (): string[][] =>
    app
      .use(columns)
      .loadEntityColumnConfig('company')
      .columns.flatMap(({ key, label }) => (/owner|manager/i.test(label) ? [[key, label]] : []));
  expect(owners()).toEqual([['nam', 'Owner']]);
});

test('columns that were saved when the app still offered a field of its own leave that one out', async () => {
  const app = await startApp();
  const { loadEntityColumnConfig, saveEntityColumnConfig } = app.use(columns);
  const saved = await saveEntityColumnConfig('company', [{ key: 'companyName' }]);
  await app.store.put('entity_def', { ...saved, columns: [...saved.columns, { ...saved.columns[0], key: 'shareWith' }] });
  const keys = loadEntityColumnConfig('company').columns.map(({ key }) => key);
  expect([keys[0], keys.includes('shareWith')]).toEqual(['companyName', false]);
});
