import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import { closeWeek, readWeek, type WeekPlan } from '../shared/close-week.ts';

const day = (away: number): string => localDay(new Date(inDays(away)));

test('the week lists what slipped and went quiet; one press changes each as planned, and says what it could not save', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  const put = (id: string, fields: object): Promise<unknown> =>
    store.put('activity', { id, activityType: 'task', subject: id, status: 'open', dueDate: day(-1), ...fields });
  for (const id of ['moved', 'ended', 'dropped', 'left']) await put(id, {});
  await put('later', { dueDate: day(3) });
  await put('over', { status: 'done', completedAt: new Date().toISOString() });
  await store.put('company', { id: 'c', companyName: 'Harlow' });
  const quiet = { stage: 'Proposal', stageEnteredAt: new Date(Date.now() - 40 * 86_400_000).toISOString() };
  await store.put('opportunity', { id: 'deal', name: 'Cold rooms', companyId: 'c', ...quiet });
  await store.put('opportunity', { id: 'alone', ...quiet });
  await put('call', { opportunityId: 'alone', dueDate: day(5) });

  // A call that was logged is no next step; a task is one in whatever words its first program put it.
  for (const id of ['called', 'begun']) await store.put('opportunity', { id, name: id, ...quiet });
  await store.put('activity', { id: 'log', activityType: 'call', date: `${day(-39)}T09:00:00Z`, opportunityId: 'called' });
  await put('visit', { opportunityId: 'begun', status: 'In Progress', dueDate: day(5) });

  const week = await app.api(readWeek, {});
  expect(week).toMatchObject({ week: { done: 1, slipped: 4, closedAt: '' } });
  if (!week.ok) throw new Error(week.error);
  expect(week.slipped.map(({ id }) => id).toSorted()).toEqual(['dropped', 'ended', 'left', 'moved']);
  expect(new Date(`${week.week.nextMonday}T12:00`).getDay()).toBe(1);
  expect(Object.fromEntries(week.stalling.map(({ id, company, hasTask }) => [id, [company, hasTask]]))).toEqual({
    deal: ['Harlow', false],
    alone: ['', true],
    called: ['', false],
    begun: ['', true],
  });

  const run = async (plan: WeekPlan): Promise<unknown> => {
    const answer = await app.api(closeWeek, plan);
    return answer.ok ? answer.parts.map(({ ok, text }) => [ok, text]) : answer;
  };
  const plan: WeekPlan = {
    reschedule: [
      { id: 'moved', dueDate: day(2) },
      { id: 'gone', dueDate: day(2) },
      { id: 'left', dueDate: 'soon' },
    ],
    done: ['ended', ''],
    drop: ['dropped'],
    nextSteps: [
      { oppId: 'alone', subject: ' ', dueDate: '' },
      { oppId: 'deal', subject: 'Call Harlow', dueDate: day(4) },
    ],
  };
  expect(await run(plan)).toEqual([
    [true, '1 task moved to a new day.'],
    [true, '1 task marked done.'],
    [true, '1 task dropped.'],
    [true, '2 next steps on stalling deals, as tasks.'],
  ]);
  expect(store.get('activity', 'moved')).toMatchObject({ dueDate: day(2), rescheduledAt: expect.any(String) });
  expect(store.get('activity', 'ended')).toMatchObject({ status: 'done', completedAt: expect.any(String) });
  expect(store.get('activity', 'dropped')).toMatchObject({ status: 'cancelled', cancelReason: 'dropped at the week’s close' });
  expect(store.get('activity', 'left')).toMatchObject({ status: 'open', dueDate: day(-1) });
  const added = store.getAll('activity').filter(({ source }) => source === 'close_week');
  expect(added.map(({ subject, companyId, dueDate }) => [subject, companyId, dueDate])).toEqual(
    expect.arrayContaining([
      ['Next step on the deal', undefined, day(1)],
      ['Call Harlow', 'c', day(4)],
    ]),
  );
  // What was settled elsewhere meanwhile stays so.
  await store.put('opportunity', { id: 'signed', stage: 'Closed Won' });
  expect(await run({ drop: ['ended'], nextSteps: [{ oppId: 'signed', subject: '', dueDate: '' }] })).toMatchObject([
    [null, expect.anything()],
  ]);
  expect(store.get('activity', 'ended')).toMatchObject({ status: 'done' });
  expect(await run({})).toEqual([[null, 'Nothing changed — the week is reviewed.']]);
  expect(app.loadConfig().weekClosedAt).toBeTruthy();

  // Those that got a next step make room for the rest of a long list.
  await store.remove('opportunity', 'called');
  await store.put('partner', { id: 'nordic', name: 'Nordic Cooling' });
  for (let at = 0; at < 41; at += 1) {
    await store.put('opportunity', { id: `q${at}`, ...quiet, companyId: undefined, partnerId: 'nordic' });
    if (at < 40) await put(`next-${at}`, { opportunityId: `q${at}`, dueDate: day(5) });
  }
  const rest = await app.api(readWeek, {});
  expect(rest.ok && rest.stalling.filter(({ hasTask }) => !hasTask)).toMatchObject([{ id: 'q40', company: 'Nordic Cooling' }]);
  expect(rest.ok && rest.stalling).toHaveLength(40);

  store.patch = () => Promise.reject(new Error('The disk is full'));
  expect(await run({ done: ['left'] })).toEqual([[false, '1 change could not be saved: what they were for is as it was.']]);
  await app.close();
});
