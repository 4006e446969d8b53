import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import { features } from '#features.server.ts';
import { deepDiveList } from '../shared/dd-list.ts';

test('records of any kind are listed by their latest mail, with their people, and unchanged lists are not sent again', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  const imported = { lastActivityAt: '2001-01-01T00:00:00Z' };
  await store.put('company', { id: 'c2', companyName: 'Harlow Vets', ...imported });
  await store.put('company', { id: 'c3', companyName: 'Corner Bakery', space: 'life' });
  await store.put('contact', { id: 'p1', name: 'Ann Lee', email: 'ann@marsvik.example', companyId: 'c1' });
  await store.put('contact', { id: 'p2', name: 'Bo Kay', email: 'bo@marsvik.example', companyId: 'c1' });
  const mail = { from: 'ann@marsvik.example', to: 'me@own.example', dir: 'in' as const, subject: 'Ice', companyId: 'c1' };
  await store.put('email', { id: 'm1', ...mail, date: '2999-01-01T09:00:00.000Z' });
  await app.api(saveType, { type: 'vessel', label: 'Vessels' });
  await store.put(tableName('vessel'), { id: 'v1', name: 'Solveig' });
  await store.link('v1', 'p1');
  await store.link('v1', 'c1');

  expect(await app.api(deepDiveList, { type: 'company', mode: 'work' })).toMatchObject({
    companies: [
      { id: 'c1', name: 'Marsvik Seafood', count: 2, lastActivityAt: '2999-01-01T09:00:00.000Z' },
      { id: 'c2', count: 0, lastActivityAt: '2001-01-01T00:00:00Z' },
    ],
  });
  const people = await app.request('/api/dd-list?type=contact');
  expect(((await people.json()) as { companies: object[] }).companies).toMatchObject([{ id: 'p1', name: 'Ann Lee' }, { id: 'p2' }]);
  const again = await app.request('/api/dd-list?type=contact', { headers: { 'if-none-match': people.headers.get('etag') ?? '' } });
  expect(again.status).toBe(304);
  expect(await app.api(deepDiveList, { type: 'vessel' })).toMatchObject({ companies: [{ id: 'v1', name: 'Solveig', count: 1 }] });
  const visit = { id: 'a1', companyId: 'c2', activityType: 'onsite', subject: 'Quarter visit' };
  await store.put('activity', { ...visit, status: 'done', completedAt: '2999-01-02T10:00:00.000Z' });
  await store.put('activity', { ...visit, id: 'a2', companyId: 'c1', status: 'open', date: '2999-01-03T10:00:00.000Z' });
  expect(await app.api(deepDiveList, { type: 'company', mode: 'work' })).toMatchObject({ companies: [{ id: 'c2' }, { id: 'c1' }] });
  await store.put('partner', { id: 'q1', name: 'Harbor' });
  await store.put('contact', { id: 'p3', name: 'Cy Orr', email: 'cy@harbor.example', partnerId: 'q1' });
  await store.put('email', { id: 'm2', ...mail, from: 'cy@harbor.example', companyId: 'q1', date: '2999-02-01T09:00:00.000Z' });
  const partners = [{ id: 'q1', count: 1, lastActivityAt: '2999-02-01T09:00:00.000Z' }];
  expect(await app.api(deepDiveList, { type: 'partner' })).toMatchObject({ companies: partners });
  expect(await app.api(deepDiveList, { type: 'user"; --' })).toMatchObject({ ok: false });
  await app.close();
});
