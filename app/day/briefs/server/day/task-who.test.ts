import { expect, test } from 'vitest';
import { openTestStore } from '#core/server/store/testing.ts';
import { _taskWhoCtx, _taskWhoWhere } from './task-who.ts';

test('a task finds its people and companies, and a name set for one request stays in it', async () => {
  const store = openTestStore();
  await store.put('contact', { id: 'p1', firstName: 'Ana', lastName: 'Berg' });
  await store.put('contact', { id: 'p2', email: 'ben@x.example' });
  await store.put('lead', { id: 'p2', name: 'Ben' });
  await store.put('company', { id: 'c1', name: 'Harlow' });
  const who = _taskWhoCtx(store);
  expect(['p1', 'p2'].map((id) => who.nameOf(who.peopleById.get(id)!))).toEqual(['Ana Berg', 'Ben']);
  const leadsTo = (task: object): string => _taskWhoWhere(task, who).linkedType;
  expect([{ mentions: [{ type: 'lead', id: 'p2' }] }, { contactId: 'p2' }, { contactId: 'p1' }].map(leadsTo)).toEqual([
    'lead',
    'lead',
    'contact',
  ]);
  who.coById.set('c2', 'Corvane');
  expect(['c1', 'c2', 'c3'].map((id) => who.coById.get(id))).toEqual(['Harlow', 'Corvane', undefined]);
  expect(_taskWhoCtx(store, { nameOf: () => 'x' }).coById.get('c2')).toBeUndefined();
});
