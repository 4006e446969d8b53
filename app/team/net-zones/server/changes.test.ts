import { expect, test } from 'vitest';
import type { SignedChange } from '../shared/change.ts';
import { applyOp, opFrom } from './changes.ts';
import { newZone } from './engine.ts';

const ben = { email: 'ben@harbor.example', name: 'Ben' };

test('a form arrives with every answer, each under its whole question', () => {
  const question = 'Which temperature must the cold room hold on the hottest day of the year';
  const fields = Object.fromEntries(Array.from({ length: 30 }, (_, at) => [`${question}, shelf ${at}?`, `${at} °C`]));
  expect(opFrom({ kind: 'form', formTitle: 'Your site', fields }, ben, 0)).toMatchObject({ fields });
});

test('a step that stands in a plan for some readers alone is ticked, and one that the page lacks is not', () => {
  const zone = newZone({
    id: 'a'.repeat(32),
    title: '',
    role: 'member',
    status: 'live',
    owner: { email: 'ann@quill.example', name: 'Ann' },
  });
  const taskId = 'bid_Bid-4f0c9a1b2d3e4f5a6b7c';
  zone.payload = { tasks: [], blocks: [{ kind: 'tasks', audIds: ['Cont-1'], rows: [{ id: taskId, label: 'Approve the estimate' }] }] };
  const tick = (id: string): unknown => applyOp(zone, opFrom({ kind: 'task', taskId: id, done: true }, ben, 0) as SignedChange);
  expect(tick('none')).toBeUndefined();
  expect(tick(taskId)).toMatchObject({ taskId, label: 'Approve the estimate', done: true });
  expect(zone.taskState).toMatchObject({ [taskId]: { done: true, name: 'Ben' } });
});
