import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName, type Table } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { _refTypesOf, readRef, refSearch, setRef } from '../../shared/ref-routes.ts';
import { linkRecords } from '../../shared/record-routes.ts';
import { saveType } from '../../shared/type-routes.ts';

test('a field names the types it may point at, and a reference the record', () => {
  expect(['ref', 'ref:', 'ref:contact', 'ref:contact,company', undefined].map(_refTypesOf)).toEqual([
    ['contact'],
    ['contact'],
    ['contact'],
    ['contact', 'company'],
    ['contact'],
  ]);
  expect([readRef('contact:a:b'), readRef('Ada'), readRef(undefined)]).toEqual([['contact', 'a:b'], undefined, undefined]);
});

test('what a field shows, what it points at and the link change together', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  const home = tableName('listing');
  await store.put(home, { id: 'l1', name: 'Harbor Lane', agent: 'someone', buyerRef: 'contact:p1' });
  await store.put('contact', { id: 'p1', firstName: 'Ada', lastName: 'Berg' });
  await store.put('company', { id: 'c1', companyName: 'Berg & Sons' });
  const point = (given: object): Promise<object> => app.api(setRef, { entityType: home, entityId: 'l1', key: 'agent', ...given });
  expect(await point({ refType: 'contact', refId: 'p1' })).toMatchObject({
    ok: true,
    record: { agent: 'Ada Berg', agentRef: 'contact:p1' },
  });
  expect(store.getLinked('l1')).toEqual(['p1']);
  expect(await point({ refType: 'contact', refId: 'gone' })).toMatchObject({ ok: false });
  await store.patch('contact', 'p1', { lastName: 'Bergholm' });
  await expect.poll(() => store.get(home, 'l1')).toMatchObject({ agent: 'Ada Bergholm', agentRef: 'contact:p1' });
  await store.patch(home, 'l1', { name: 'Harbor Lane 2' });
  expect(store.get(home, 'l1')).toMatchObject({ agentRef: 'contact:p1' });
  expect(await store.patch(home, 'l1', { agent: 'Bo' })).toMatchObject({ agent: 'Bo', agentRef: '', buyerRef: 'contact:p1' });
  await point({ refType: 'company', refId: 'c1' });
  expect(store.getLinked('l1').toSorted()).toEqual(['c1', 'p1']);
  expect(await point({})).toMatchObject({ record: { agent: '', agentRef: '' } });
  expect(store.getLinked('l1')).toEqual(['p1']);

  const found = await app.api(refSearch, { types: 'contact,company', q: 'berg' });
  expect(found).toMatchObject({
    ok: true,
    results: [
      { type: 'contact', id: 'p1', name: 'Ada Bergholm' },
      { type: 'company', id: 'c1' },
    ],
  });
  await store.put('contact', { id: 'p2', firstName: 'Cy', lastName: 'Dahl', companyId: 'c1', company: 'Berg & Sons' });
  const firm = await app.api(refSearch, { types: 'contact,company', q: 'berg & sons' });
  expect(firm).toMatchObject({ results: [{ id: 'c1' }, { id: 'p2' }] });
  const father = { id: 'p3', firstName: 'Cy', lastName: 'Dahl', companyId: 'c1', company: 'Berg & Sons', email: 'senior@berg.example' };
  await store.put('contact', father);
  const dahls = await app.api(refSearch, { types: 'contact', q: 'dahl' });
  expect(dahls.ok && dahls.results.map(({ sub }) => sub).toSorted()).toEqual(['Berg & Sons', 'Berg & Sons · senior@berg.example']);
});

test('a record of the user’s own type belongs to the account that it names, itself or by another record', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const { store } = app;
  const [machine, visit] = [tableName('machines'), tableName('visits')];
  const fieldTypes = { customer: 'ref:company', technician: 'ref:contact' };
  await app.api(saveType, { type: machine, fields: ['customer', 'technician'], fieldTypes });
  await app.api(saveType, { type: visit, fields: ['machine'], fieldTypes: { machine: 'ref:machines' } });
  await store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  await store.put('contact', { id: 'p1', firstName: 'Ada', lastName: 'Berg', companyId: 'c2' });
  await store.put(machine, { id: 'm1', name: 'Chiller' });
  await store.put(visit, { id: 'v1', name: 'Spring check' });
  const point = (entityType: Table, entityId: string, key: string, refType = '', refId = ''): Promise<object> =>
    app.api(setRef, { entityType, entityId, key, refType, refId });
  await point(machine, 'm1', 'technician', 'contact', 'p1');
  expect(store.get(machine, 'm1')).not.toHaveProperty('companyId');
  await point(machine, 'm1', 'customer', 'company', 'c1');
  await point(visit, 'v1', 'machine', machine, 'm1');
  expect([store.get(machine, 'm1'), store.get(visit, 'v1')]).toMatchObject([{ companyId: 'c1' }, { companyId: 'c1' }]);
  await point(machine, 'm1', 'customer');
  expect(store.get(machine, 'm1')).toMatchObject({ customer: '', companyId: '' });

  // On the page of a customer it is picked as theirs. Who is linked later takes nobody's place, and a person may be anybody to it.
  await store.put('company', { id: 'c2', companyName: 'Berg & Sons' });
  for (const fromId of ['c1', 'c2']) await app.api(linkRecords, { type: 'company', action: 'link', fromId, toId: 'm1' });
  expect(store.get(machine, 'm1')).toMatchObject({ customer: 'Marsvik Seafood', customerRef: 'company:c1', companyId: 'c1' });
  await point(machine, 'm1', 'technician');
  await app.api(linkRecords, { type: 'contact', action: 'link', fromId: 'p1', toId: 'm1' });
  expect(store.get(machine, 'm1')).toMatchObject({ technician: '' });
  const list = tableName('call_lists');
  await app.api(saveType, { type: list, fields: ['sponsor'], fieldTypes: { sponsor: 'ref:company' } });
  await store.put(list, { id: 'l1', name: 'Spring calls' });
  await app.api(linkRecords, { type: list, action: 'link', fromId: 'l1', toId: 'c1' });
  expect(store.get(list, 'l1')).not.toHaveProperty('sponsorRef');
});

test('what a record named before it was on file is joined to it once it is', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const deal = tableName('brand_deals');
  await app.api(saveType, { type: deal, fields: ['name', 'brand'], fieldTypes: { brand: 'ref:company' } });
  for (const [id, brand] of Object.entries({ d1: 'Tessel Bikes', d2: 'Brightwater' }))
    await app.store.put(deal, Object.assign({ id }, { brand }));
  await app.store.put('company', { id: 'c1', companyName: 'Tessel bikes' });
  await expect.poll(() => app.store.get(deal, 'd1')).toMatchObject({ brand: 'Tessel bikes', brandRef: 'company:c1' });
  expect([app.store.getLinked('c1'), app.store.getLinked('d2')]).toEqual([['d1'], []]);
});

test('a record that was written with the name of another is joined to it, however it came', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.api(installPack, { id: 'contracting', sample: false });
  const order = tableName('change_order');
  await app.store.put(tableName('project'), { id: 'j1', name: 'Pier 3' });
  for (const [id, project] of Object.entries({ o1: 'pier 3', o2: 'Pier 4' }))
    await app.store.put(order, Object.assign({ id }, { project }));
  await expect.poll(() => app.store.getLinked('j1')).toEqual(['o1']);
  expect(app.store.get(order, 'o1')).toMatchObject({ project: 'Pier 3', projectRef: 'project:j1' });
});

test('a pack’s record belongs to the customer that it names, and not to others in it', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  for (const id of ['sales', 'property_management']) await app.api(installPack, { id, sample: false });
  const [contract, property] = [tableName('contract'), tableName('property')];
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  await app.store.put(contract, { id: 'k1', name: 'Order platform' });
  await app.store.put(property, { id: 'h1', name: '4 Quay Road' });
  await app.api(setRef, { entityType: contract, entityId: 'k1', key: 'company', refType: 'company', refId: 'c1' });
  await app.api(setRef, { entityType: property, entityId: 'h1', key: 'ownerCompany', refType: 'company', refId: 'c1' });
  expect(app.store.get(contract, 'k1')).toMatchObject({ companyId: 'c1' });
  expect(app.store.get(property, 'h1')).not.toHaveProperty('companyId');
});
