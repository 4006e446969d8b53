import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import type { ColumnFilter } from '#book/records/shared/column-filter.ts';
import { runDataReport } from '#insight/reports/shared/data-report.ts';
import { runReport } from '#insight/reports/shared/report-spec.ts';
import type { List, ListItem } from '../shared/list.ts';
import { evaluateList } from '../shared/rule-routes.ts';
import { lists } from './door.ts';

async function startApp(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}

test('a list holds its linked records, its pasted links and what its filters match, each once', async () => {
  const app = await startApp();
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyUrl: 'www.harlow.example/about', companyCity: 'Salem' });
  await app.store.put('company', { id: 'c2', companyName: 'Corvane', companyCity: 'Salem', rating: 4 });
  await app.store.put('contact', { id: 'p1', firstName: 'Ana', companyId: 'c1' });
  await app.store.put('contact', { id: 'p2', firstName: 'Ben', email: 'ben@brightwater.example' });
  await app.store.put('contact', { id: 'p3', firstName: 'Cem', email: 'cem@gmail.com' });
  for (const id of ['c1', 'p1', 'p2', 'p3', 'gone']) await app.store.link('l1', id);

  const { _listItemsFor } = app.use(lists);
  const pasted = { name: 'HARLOW', url: 'https://harlow.example', domain: 'harlow.example', note: 'twice' };
  const list: List = {
    id: 'l1',
    items: [pasted, { ...pasted, name: 'Shop' }],
    entityType: 'company',
    colFilters: { companyCity: { op: 'eq', val: 'salem' } },
  };
  const named = (items: ListItem[]): string[] => items.map(({ name, url }) => `${name} ${url}`);
  expect(named(await _listItemsFor(list, 'list'))).toEqual([
    'Harlow https://www.harlow.example/about',
    'Ana https://www.harlow.example/about',
    'Ben https://brightwater.example',
    'Cem ',
    'Shop https://harlow.example',
    'Corvane ',
  ]);
  const records = (await _listItemsFor(list, 'list')).map(({ record }) => record && `${record.type} ${record.id}`);
  expect(records).toEqual(['company c1', 'contact p1', 'contact p2', 'contact p3', undefined, 'company c2']);
  expect(named(await _listItemsFor({ ...list, items: [], colFilters: { rating: { op: 'gt', value: 3 } as never } }))).toEqual(['Corvane ']);
  expect(await _listItemsFor({ ...list, items: [], entityType: 'constructor' })).toEqual([]);
});

test('a box that is ticked is found by the word that lists show, and leads are reported by it', async () => {
  const app = await startApp();
  for (const [id, attended] of Object.entries({ ana: true, ben: false, cy: undefined }))
    await app.store.put('lead', { id, name: id, attended });
  const by = async (filter: ColumnFilter): Promise<string[]> =>
    (await app.use(lists)._listItemsFor({ id: 'x', entityType: 'lead', colFilters: { attended: filter } })).map(({ name }) => name!);
  expect([await by({ vals: ['true'] }), await by({ op: 'eq', val: 'No' })]).toEqual([['ana'], ['ben']]);

  const place = { listId: 'l1', listType: tableName('list') };
  const conditions = [{ field: 'attended', op: 'eq', value: 'Yes' }];
  await app.store.put('list', { id: 'l1', rules: { entityType: 'lead', conditions } });
  expect(await app.api(evaluateList, place)).toMatchObject({ count: 1, matched: [{ name: 'ana' }] });

  const filters = [{ field: 'attended', op: 'nonempty' }];
  const spec = {
    entity: 'lead',
    fields: ['attended'],
    filters,
    groupBy: 'attended',
    agg: { op: 'sum', field: 'attended' },
    sort: null,
    limit: 9,
  };
  expect(await app.api(runReport, { spec })).toMatchObject({
    rows: [{ attended: 'Yes' }, { attended: 'No' }],
    groups: [
      { key: 'Yes', value: 1 },
      { key: 'No', value: 0 },
    ],
  });
});

test('people are listed and reported by the name of their sequence', async () => {
  const app = await startApp();
  await app.store.put('sequence', { id: 's1', name: 'Harvest' });
  const conditions = [{ field: 'currentSequence', op: 'eq', value: 'harvest' }];
  await app.store.put('list', { id: 'l1', rules: { entityType: 'contact', autoGrow: true, conditions } });
  await app.store.put('contact', { id: 'ana', firstName: 'Ana', currentSequence: 's1' });
  await app.store.put('contact', { id: 'ben', firstName: 'Ben' });
  await expect.poll(() => app.store.getLinked('l1')).toEqual(['ana']);
  expect(await app.api(evaluateList, { listId: 'l1', listType: tableName('list') })).toMatchObject({ count: 1 });
  const report = await app.api(runDataReport, { entityType: 'contact', fields: ['firstName'], groupBy: 'currentSequence' });
  expect(report).toMatchObject({ groups: [{ key: 'Harvest' }, { key: '(empty)' }] });
});

test('a report finds a state by its letters and by its name', async () => {
  const app = await startApp();
  for (const companyState of ['Oregon', 'WA', 'Idaho'])
    await app.store.put('company', { id: companyState, companyName: companyState, companyState });
  const filters = [{ field: 'companyState', op: 'in', value: 'OR, Washington' }];
  const spec = { entity: 'company', fields: ['companyName'], filters, groupBy: '', agg: { op: 'count', field: '' }, sort: null, limit: 9 };
  expect(await app.api(runReport, { spec })).toMatchObject({ total: 2 });
  const asked = { entityType: 'company', filters: { companyState: { op: 'eq', value: 'or' } } };
  expect(await app.api(runDataReport, asked)).toMatchObject({ records: [{ id: 'Oregon' }] });
});

test('a list made of filters stops at 300 members', async () => {
  const app = await startApp();
  for (let at = 0; at < 310; at += 1) await app.store.put('lead', { id: `l${at}`, name: `Lead ${Math.max(at, 5)}` });
  const items = await app.use(lists)._listItemsFor({ id: 'x', entityType: 'lead', colFilters: { name: 'lead' } });
  expect(items).toHaveLength(300);
  expect(items.at(-1)?.name).toBe('Lead 304');
});

test('lists are kept in the types that are named for them, else in the built-in one once it is used', async () => {
  const app = await startApp();
  const { _listTypes, _listsEntityType } = app.use(lists);
  expect([_listTypes(), _listsEntityType()]).toEqual([['list'], '']);
  await app.store.put('list', { id: 'l1' });
  expect(_listsEntityType()).toBe('list');
  const types = { prospectlist: { label: 'Prospects' }, tasks: { label: 'Checklists' }, lists: { type: 'my_lists', label: 'Targets' } };
  await app.store.put('entity_def', { id: 'custom-entity-registry', types });
  expect([_listTypes(), _listsEntityType()]).toEqual([['list', 'prospectlist', 'my_lists'], 'my_lists']);
  expect(app.use(lists)._listFindRec(tableName('list'), 'l1')).toMatchObject({ id: 'l1' });
});
