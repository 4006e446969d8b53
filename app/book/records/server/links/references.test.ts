import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { _refTypesOf, readRef, refSearch, setRef } from '../../shared/ref-routes.ts';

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
});
