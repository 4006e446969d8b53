import { expect, test } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { publishTestZone } from '#zones/hub/server/testing.ts';
import { pullZone } from '#zones/hub/shared/zone.ts';
import { startWorld } from '../testing.ts';

test('a customer approves on a project’s page what stands there, and the contractor can’t do it for them', async () => {
  await using world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.store.put(tableName('project'), { id: 'p1', name: 'Cold Room 4' });
  for (const id of ['c1', 'c2', 'c3']) await app.store.put(tableName('change_order'), { id, projectId: 'p1', status: 'Pending' });
  const rows = ['co_c1', 'co_c2'].map((id) => ({ id, label: 'Approve it' }));
  const team = [{ name: 'Ann', email: 'ann@quill.example' }];
  await app.store.put('partner', { id: 'sub', name: 'Corvane' });
  await app.store.put('contact', { id: 'pia', firstName: 'Pia', email: 'pia@corvane.example', partnerId: 'sub' });
  const project = { entityType: 'project', entityId: 'p1', team, partnerIds: ['pia'], blocks: [{ kind: 'tasks', rows }], tasks: rows };
  const { id, ask } = await publishTestZone(app, project);
  const viewers = Object.entries(app.store.get('prospect_room', id)?.content?.viewers ?? {});
  const refOf = (name: string): string => viewers.find(([, one]) => one.name === name)?.[0] ?? '';
  const tick = (ref: string, name: string, taskId: string) => ask('roomDelta', { ref, name, dev: ref, kind: 'task', taskId, done: true });
  await tick(refOf('Pia'), 'Pia', 'co_c2');
  await tick(refOf('Elin Berg'), 'Elin Berg', 'co_c1');
  await tick(refOf('Ann'), 'Ann', 'co_c2');
  await tick(refOf('Elin Berg'), 'Elin Berg', 'co_c3');
  await app.api(pullZone, { id });
  const states = ['c1', 'c2', 'c3'].map((order) => app.store.get(tableName('change_order'), order)?.['status']);
  expect(states).toEqual(['Approved', 'Pending', 'Pending']);

  // The contractor asks again for what has changed: the tick of before approves nothing more.
  await app.store.patch(tableName('change_order'), 'c1', { status: 'Pending', signedBy: '' });
  await tick(refOf('Elin Berg'), 'Elin Berg', 'co_c2');
  await app.api(pullZone, { id });
  expect(['c1', 'c2'].map((order) => app.store.get(tableName('change_order'), order)?.['status'])).toEqual(['Pending', 'Approved']);
});
