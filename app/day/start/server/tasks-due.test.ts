import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { saveField } from '#book/records/shared/record-routes.ts';
import { features } from '#features.server.ts';
import { eveningWrap, morningBrief } from '#day/briefs/shared/morning-brief.ts';
import { activityList } from '#day/calendar/shared/activity-routes.ts';
import { agenda } from './agenda.ts';
import { actOnTask, tasksDue } from '../shared/tasks-due.ts';

test('what is due by today, the oldest first, each with the names that its subject leaves out', async () => {
  const app = await startTestApp(features);
  const day = (away: number): string => localDay(new Date(inDays(away)));
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik Seafood' });
  await app.store.put('contact', { id: 'p1', firstName: 'Dana', lastName: 'Castell', companyId: 'c1' });
  await app.store.put('opportunity', { id: 'o1', name: 'Cold room', companyId: 'c1' });
  const tasks = {
    today: { subject: 'Call Dana Castell', dueDate: `${day(0)}T23:59:00`, entityType: 'contact', entityId: 'p1' },
    late: { subject: 'Send the quote', dueDate: day(-3), status: 'open', entityType: 'opportunity', entityId: 'o1' },
    later: { subject: 'Next week', dueDate: day(7) },
    done: { subject: 'Done', dueDate: day(-1), status: 'done' },
    meeting: { subject: 'Visit', dueDate: day(0), meetingStart: new Date().toISOString() },
  };
  for (const [id, task] of Object.entries(tasks)) await app.store.put('activity', { id, ...task });
  expect(await app.api(tasksDue, {})).toMatchObject({
    rows: [
      { id: 'late', due: day(-3), overdue: true, who: 'Cold room · Marsvik Seafood', ref: { type: 'opportunity', id: 'o1' } },
      { id: 'today', due: day(0), overdue: false, who: 'Marsvik Seafood' },
    ],
  });
  const named = async (): Promise<string[]> =>
    ((await app.api(tasksDue, {})) as { rows: readonly { who: string }[] }).rows.map(({ who }) => who);
  await app.store.patch('opportunity', 'o1', { name: 'Two cold rooms' });
  expect(await named()).toEqual(['Two cold rooms · Marsvik Seafood', 'Marsvik Seafood']);
  await app.store.patch('company', 'c1', { companyName: 'Marsvik' });
  expect(await named()).toEqual(['Two cold rooms · Marsvik', 'Marsvik']);
  await app.store.put('activity', { id: 'wordless', activityType: 'call', dueDate: day(-9), contactId: 'p1' });
  expect(await app.api(tasksDue, {})).toMatchObject({ rows: [{ subject: 'Call', who: 'Dana Castell · Marsvik' }, {}, {}] });
  await app.close();
});

test('a task that a colleague gives the user by name is the user’s to do, and one that they give away tells who does it', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ userName: 'Elin Quill' });
  const task = { syncedFromInstall: 'inst_ben', dueDate: '2026-01-02', status: 'open' };
  await app.store.put('activity', { id: 'given', subject: 'Call Dana', assignee: 'elin quill', ...task });
  await app.store.put('activity', { id: 'his', subject: 'Call Tomas', ...task });
  expect(await app.api(tasksDue, {})).toMatchObject({ rows: [{ id: 'given' }] });
  expect(await app.api(activityList, { open: '1' })).toMatchObject({ activities: [{ id: 'given' }] });
  await app.store.put('activity', { id: 'away', subject: 'Call Ines', assignee: 'Ben Alder', dueDate: '2026-01-03', status: 'open' });
  expect(await app.api(tasksDue, {})).toMatchObject({ rows: [{ who: '' }, { id: 'away', who: 'for Ben Alder' }] });
  expect(await app.api(eveningWrap, {})).toMatchObject({ open: [{ doneBy: '' }, { doneBy: 'for Ben Alder' }] });
  expect(await app.api(morningBrief, {})).toMatchObject({ today: [{}, { doneBy: 'for Ben Alder' }] });
  expect(await app.api(activityList, { open: '1' })).toMatchObject({
    activities: expect.arrayContaining([expect.objectContaining({ id: 'away', _doneBy: 'for Ben Alder' })]),
  });
  // Whoever does it has it among what got done.
  await app.store.patch('activity', 'away', { status: 'done', completedAt: new Date().toISOString() });
  expect(await app.api(eveningWrap, {})).toMatchObject({ tasksDone: 0 });
  await app.close();
});

test('a task that is ticked off in a list was done today, and one that is opened again was not', async () => {
  const app = await startTestApp(features);
  await app.store.put('activity', { id: 't1', subject: 'Call Dana', status: 'open', dueDate: '2026-01-02' });
  const doneToday = async (status: string): Promise<number> => {
    await app.api(saveField, { entityType: 'activity', entityId: 't1', field: 'status', value: status });
    return (await app.use(agenda)()).done.get(localDay(new Date())) ?? 0;
  };
  expect([await doneToday('Completed'), await doneToday('open')]).toEqual([1, 0]);
  // Another window lists it still.
  await app.store.patch('activity', 't1', { status: 'done', completedAt: '2026-01-02T09:00:00Z' });
  expect(await app.api(actOnTask, { id: 't1', action: 'tomorrow' })).toMatchObject({ ok: false });
  expect(await app.api(actOnTask, { id: 't1', action: 'done' })).toMatchObject({ ok: true });
  expect(app.store.get('activity', 't1')).toMatchObject({ dueDate: '2026-01-02', completedAt: '2026-01-02T09:00:00Z' });
  await app.close();
});
