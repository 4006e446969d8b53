import { expect, test } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { tasksDue } from '#day/start/shared/tasks-due.ts';
import { eveningWrap } from '#day/briefs/shared/morning-brief.ts';
import { activityList, settleActivity, updateActivity } from '#day/calendar/shared/activity-routes.ts';
import { exchange, startTeam } from '../../../../../services/cloud/testing-team.ts';

test('a task that is given to a colleague by name stands on their list alone, and what they do with it is known to who gave it', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'cal@quill.example']);
  const [ann, ben, cal] = team.installs as readonly TestApp[] as [TestApp, TestApp, TestApp];
  const everyone = async (): Promise<void> => {
    await exchange(ann, ben, cal);
    await exchange(ann, ben, cal);
  };
  const toDo = async (app: TestApp): Promise<string[]> => {
    const due = await app.api(tasksDue, {});
    return due.ok ? due.rows.map(({ subject }) => subject) : [due.error];
  };
  const statuses = (): unknown[] => [ann, ben, cal].map(({ store }) => store.get('activity', 'Act-1')?.status);

  await ben.store.put('company', { id: 'Comp-1', companyName: 'Marsvik' });
  await everyone();
  const task = { activityType: 'task', status: 'open', subject: 'Call them', companyId: 'Comp-1', dueDate: '2026-01-02' };
  await ben.store.put('activity', { id: 'Act-1', ...task, assignee: 'Cal' });
  await ben.store.put('activity', { id: 'Act-2', ...task, subject: 'Ben’s own' });
  await everyone();
  expect([statuses(), await toDo(cal)]).toEqual([[undefined, 'open', 'open'], ['Call them']]);
  const calendar = await cal.api(activityList, { from: '2026-01-01', to: '2026-01-31' });
  expect(calendar.ok && calendar.activities.map(({ subject }) => subject)).toEqual(['Call them']);

  await cal.store.patch('activity', 'Act-1', { notes: 'On Monday' });
  await everyone();
  expect(ben.store.get('activity', 'Act-1')).toMatchObject({ notes: 'On Monday', assignee: 'Cal' });

  await cal.store.patch('activity', 'Act-1', { assignee: 'Ann' });
  await everyone();
  expect([statuses(), await toDo(ann)]).toEqual([['open', 'open', undefined], ['Call them']]);

  await ann.api(settleActivity, { action: 'complete', activityId: 'Act-1' });
  await everyone();
  expect(statuses()).toEqual(['done', 'done', 'done']);
  expect(await ann.api(eveningWrap, {})).toMatchObject({ tasksDone: 1 });
  expect(cal.store.get('activity', 'Act-1')).toMatchObject({ subject: 'Call them', notes: 'On Monday' });

  await ann.api(settleActivity, { action: 'reopen', activityId: 'Act-1' });
  await everyone();
  expect(statuses()).toEqual(['open', 'open', undefined]);

  await ben.store.patch('activity', 'Act-1', { assignee: 'Cal' });
  await everyone();
  expect(statuses()).toEqual([undefined, 'open', 'open']);
});

test('who gives a task to a colleague without its account hears that it never reaches them', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'cal@quill.example']);
  const [ann, ben, cal] = team.installs as readonly TestApp[] as [TestApp, TestApp, TestApp];
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Marsvik', shareWith: [ann.loadConfig().installId!] });
  await ben.store.put('activity', { id: 'Act-1', activityType: 'task', status: 'open', subject: 'Call them', companyId: 'Comp-1' });
  const give = async (assignee: string): Promise<object> =>
    ben.api(updateActivity, { action: 'update', activityId: 'Act-1', updates: { assignee } });
  expect(await give('Cal')).toMatchObject({ ok: true, missedBy: 'Cal' });
  await exchange(ann, ben, cal);
  expect(cal.store.get('activity', 'Act-1')).toBeNull();
  for (const reached of ['Ann', 'Ben', 'Somebody', '']) expect(await give(reached)).not.toHaveProperty('missedBy');
});
