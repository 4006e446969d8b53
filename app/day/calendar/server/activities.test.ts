import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { removeType, saveType } from '#book/records/shared/type-routes.ts';
import { features } from '#features.server.ts';
import { agenda } from '#day/start/server/door.ts';
import { tasksDue } from '#day/start/shared/tasks-due.ts';
import { activitiesFor, activityList, createActivity, settleActivity, updateActivity } from '../shared/activity-routes.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  await app.store.put('contact', { id: 'Cont-1', companyId: 'Comp-1' });
  await app.store.put('opportunity', { id: 'Opp-1', companyId: 'Comp-1' });
});
afterAll(() => app.close());

async function add(activity: object): Promise<string> {
  const answer = await app.api(createActivity, { action: 'create', activity });
  return answer.ok ? answer.activity.id : '';
}

test('an account’s activities are also those of its people and deals', async () => {
  const own = await add({ companyId: 'Comp-1' });
  const person = await add({ contactIds: ['Cont-0', 'Cont-1'] });
  const deal = await add({ oppId: 'Opp-1' });
  await add({ companyId: 'Comp-2' });
  const found = async (query: object): Promise<string[]> => {
    const answer = await app.api(activityList, query);
    return answer.ok ? answer.activities.map(({ id }) => id) : [];
  };
  expect(new Set(await found({ companyId: 'Comp-1', rollup: '1' }))).toEqual(new Set([own, person, deal]));
  expect(await found({ companyId: 'Comp-1' })).toEqual([own, deal]);
  expect(await found({ contactId: 'Cont-1' })).toEqual([person]);
  expect(await found({})).toHaveLength(4);
  const ofLead = await add({ contactId: 'Lead-1' });
  expect(await found(activitiesFor('lead', 'Lead-1'))).toEqual([ofLead]);
});

test('what somebody had to do at their former company stays there, but for meetings; a division’s is its parent’s too', async () => {
  for (const [id, parentCompanyId] of [['Comp-new'], ['Comp-old'], ['Comp-part', 'Comp-new']] as const)
    await app.store.put('company', { id, companyName: id, ...(parentCompanyId && { parentCompanyId }) });
  await app.store.put('contact', { id: 'Cont-moved', firstName: 'Dana', companyId: 'Comp-new' });
  const task = (companyId: string, subject: string, more: object = {}): Promise<string> =>
    add({ companyId, contactId: 'Cont-moved', subject, ...more });
  const before = await task('Comp-old', 'Import their catalogue');
  const met = await task('Comp-old', 'Kick-off', { activityType: 'meeting', meetingStart: '2026-02-03T10:00:00.000Z' });
  const part = await task('Comp-part', 'Count the stock');
  const found = async (type: string, id: string): Promise<Set<string>> => {
    const answer = await app.api(activityList, activitiesFor(type, id));
    return new Set(answer.ok ? answer.activities.map((one) => one.id) : []);
  };
  expect(await found('company', 'Comp-new')).toEqual(new Set([met, part]));
  expect(await found('company', 'Comp-old')).toEqual(new Set([before, met]));
  expect(await found('contact', 'Cont-moved')).toEqual(new Set([before, met, part]));
});

test('a partner is an account too, and tasks name whatever they are about', async () => {
  await app.store.put(tableName('partner'), { id: 'Part-1', companyName: 'Harbor' } as { id: string });
  await app.store.put('contact', { id: 'Cont-3', partnerId: 'Part-1' });
  const own = await add({ entityType: 'partner', entityId: 'Part-1', status: 'open' });
  const person = await add({ contactId: 'Cont-3' });
  const answer = await app.api(activityList, activitiesFor('partner', 'Part-1'));
  expect(answer.ok && answer.activities.map(({ id }) => id).toSorted()).toEqual([own, person].toSorted());
  expect(await app.api(activityList, { open: '1' })).toMatchObject({ activities: [{ id: own, _companyName: 'Harbor' }] });
  await app.store.remove('activity', own);
});

test('the calendar has the tasks of its mode, and the meetings of both', async () => {
  await app.store.put('company', { id: 'vet', companyName: 'Vet', space: 'life' });
  await app.store.put('company', { id: 'account', companyName: 'Marsvik' });
  await app.store.put('contact', { id: 'buyer', companyId: 'account' });
  const day = { dueDate: '2031-05-06', activityType: 'task', status: 'open' };
  await add({ ...day, subject: 'pay', companyId: 'vet' });
  await add({ ...day, subject: 'visit', companyId: 'vet', activityType: 'meeting', meetingStart: `${day.dueDate}T10:00:00` });
  await add({ ...day, subject: 'quote', contactId: 'buyer' });
  await add({ ...day, subject: 'post' });
  const subjects = async (mode: string): Promise<unknown[]> => {
    const answer = await app.api(activityList, { from: day.dueDate, to: day.dueDate, mode });
    return answer.ok ? answer.activities.map(({ subject }) => subject).toSorted() : [];
  };
  expect([await subjects('work'), await subjects('life')]).toEqual([
    ['post', 'quote', 'visit'],
    ['pay', 'post', 'visit'],
  ]);
});

test('a task for nobody that is made in life mode is no work', async () => {
  const day = '2031-06-07';
  const headers = { 'content-type': 'application/json', 'x-zv-window': 'one', 'x-zv-mode': 'life' };
  for (const about of [{ subject: 'present' }, { subject: 'quote', companyId: 'account' }]) {
    const activity = { ...about, dueDate: day, activityType: 'task', status: 'open' };
    await app.request(createActivity.path, { method: 'POST', headers, body: JSON.stringify({ action: 'create', activity }) });
  }
  const subjects = async (query: object): Promise<unknown[]> => {
    const answer = await app.api(activityList, query);
    return answer.ok ? answer.activities.flatMap(({ subject, dueDate }) => (dueDate === day ? [subject] : [])) : [];
  };
  const inMonth = (mode: string): Promise<unknown[]> => subjects({ from: day, to: day, mode });
  expect([await inMonth('work'), await inMonth('life'), await subjects({ open: '1', mode: 'work' })]).toEqual([
    ['quote'],
    ['present'],
    ['quote'],
  ]);
  expect((await app.use(agenda)()).tasks.flatMap(({ subject, dueDate }) => (dueDate === day ? [subject] : []))).toEqual(['quote']);
});

test('a task made of a mail is called the same everywhere, and is its writer’s', async () => {
  await app.store.put('contact', { id: 'Cont-2', firstName: 'Dana', email: 'dana@marsvik.example', companyId: 'Comp-1' });
  const sent = { type: 'task', title: 'Send the quote', dueDate: '2026-01-02', status: 'open', contactEmail: 'Dana@marsvik.example' };
  const id = await add({ ...sent, companyId: '' });
  const place = { contactId: 'Cont-2', companyId: 'Comp-1' };
  expect(app.store.get('activity', id)).toMatchObject({ activityType: 'task', subject: 'Send the quote', ...place });
  expect(await app.api(tasksDue, {})).toMatchObject({ rows: [{ id, subject: 'Send the quote', who: 'Dana' }] });
});

test('a meeting that is given another day keeps its hour and its length', async () => {
  const at = (day: number, hour: number, minute = 0): string => new Date(2026, 2, day, hour, minute).toISOString();
  const activityId = await add({ dueDate: '2026-03-04', meetingStart: at(4, 14), meetingEnd: at(4, 14, 45) });
  expect(await app.api(updateActivity, { action: 'update', activityId, updates: { dueDate: '2026-03-31' } })).toMatchObject({
    activity: { meetingStart: at(31, 14), meetingEnd: at(31, 14, 45) },
  });
  expect(
    await app.api(updateActivity, { action: 'update', activityId, updates: { dueDate: '2026-04-01', meetingStart: '', meetingEnd: '' } }),
  ).toMatchObject({
    activity: { meetingStart: '', dueDate: '2026-04-01' },
  });
});

test('an all-day meeting that is given an hour is at that hour', async () => {
  const day = { dueDate: '2031-05-12', meetingStart: '2031-05-12T00:00:00.000Z', meetingEnd: '2031-05-13T00:00:00.000Z' };
  const activityId = await add({ ...day, allDay: true, subject: 'Fair', activityType: 'meeting' });
  const slot = { meetingStart: '2031-05-12T13:00:00.000Z', meetingEnd: '2031-05-12T13:30:00.000Z', meetingTime: '13:00' };
  expect(await app.api(updateActivity, { action: 'update', activityId, updates: { subject: 'The fair' } })).toMatchObject({
    activity: { allDay: true },
  });
  expect(await app.api(updateActivity, { action: 'update', activityId, updates: slot })).toMatchObject({ activity: { allDay: false } });
});

test('a run of days that is moved past its end keeps its length, unless an end is given', async () => {
  const activityId = await add({ dueDate: '2026-03-04', endDate: '2026-03-06' });
  const endAfter = async (updates: object): Promise<unknown> => {
    await app.api(updateActivity, { action: 'update', activityId, updates });
    return app.store.get('activity', activityId)?.endDate;
  };
  expect(await endAfter({ dueDate: '2026-03-05' })).toBe('2026-03-06');
  expect(await endAfter({ dueDate: '2026-03-28' })).toBe('2026-03-29');
  expect(await endAfter({ dueDate: '2026-04-02', endDate: '' })).toBe('');
  await app.store.patch('activity', activityId, { endDate: '2026-04-04' });
  await app.store.patch('activity', activityId, { dueDate: '2026-05-02' });
  expect(app.store.get('activity', activityId)?.endDate).toBe('2026-05-04');
});

test('an invitation that is put on the calendar twice stands there once', async () => {
  const meeting = { subject: 'Prices', meetingStart: '2031-03-04T10:00:00.000Z', meetingUrl: 'https://a.zoom.us/j/1' };
  const first = await add(meeting);
  expect(await add({ ...meeting, subject: 'Prices again' })).toBe(first);
  expect(await add({ ...meeting, meetingUrl: 'https://a.zoom.us/j/2' })).not.toBe(first);
});

test('activities are done, taken up again and deleted', async () => {
  const activityId = await add({ subject: 'Call', status: 'open' });
  await app.api(settleActivity, { action: 'complete', activityId });
  expect(app.store.get('activity', activityId)).toMatchObject({ status: 'done', completedAt: expect.any(String) });
  await app.api(settleActivity, { action: 'reopen', activityId });
  expect(app.store.get('activity', activityId)).not.toHaveProperty('completedAt');
  expect(await app.api(settleActivity, { action: 'delete', activityId })).toEqual({ ok: true });
  expect(await app.api(settleActivity, { action: 'delete', activityId })).toMatchObject({ ok: false, error: expect.any(String) });
});

test('a type of records that is deleted takes the tasks that stood on it alone', async () => {
  await app.api(saveType, { type: 'boat', label: 'Boats' });
  const boat = { entityType: 'boat', entityId: 'b1' };
  const alone = await add({ ...boat, subject: 'Paint it' });
  const shared = await add({ ...boat, subject: 'Call about it', companyId: 'Comp-8' });
  const meeting = await add({ ...boat, subject: 'Viewing', meetingStart: '2031-05-04T10:00:00.000Z' });
  await app.api(removeType, { type: 'boat' });
  expect(app.store.get('activity', alone)).toBeNull();
  for (const id of [shared, meeting]) expect(app.store.get('activity', id)).not.toHaveProperty('entityId');
});

test('what the user has to do is listed with whom it is for, without meetings and colleagues’ tasks', async () => {
  await app.store.put('company', { id: 'Comp-9', companyName: 'Harlow Foods' });
  await app.store.put('contact', { id: 'Cont-9', firstName: 'Dana', lastName: 'Castell', companyId: 'Comp-9' });
  const [id] = [
    await add({ subject: 'Samples', dueDate: '2026-03-04', contactId: 'Cont-9' }),
    await add({ contactId: 'Cont-9', status: 'done' }),
    await add({ subject: 'Tasting', dueDate: '2026-03-04', meetingStart: '2026-03-04T10:00:00', contactId: 'Cont-9' }),
    await add({ subject: 'Ben’s call', dueDate: '2026-03-04', contactId: 'Cont-9', syncedFromInstall: 'of-ben' }),
  ];
  const answer = await app.api(activityList, { open: '1' });
  expect(answer.ok && answer.activities.filter(({ contactId }) => contactId === 'Cont-9')).toMatchObject([
    { id, _contactName: 'Dana Castell', _companyName: 'Harlow Foods' },
  ]);
});

test('a meeting stands on the page of a guest who is put on file after the invitation', async () => {
  const guests = [{ email: 'kenji@oritech.example' }, { email: 'ana@port.example' }];
  const meetingStart = new Date(Date.now() + 86_400_000).toISOString();
  const meeting = await add({ activityType: 'meeting', subject: 'First call', meetingStart, attendees: guests });
  for (const [id, email] of [
    ['Cont-kenji', 'Kenji@oritech.example'],
    ['Cont-ana', 'ana@port.example'],
    ['Cont-else', 'else@port.example'],
  ] as const)
    await app.store.put('contact', { id, email, companyId: `of ${id}` });
  const onPage = async (id: string): Promise<string[]> => {
    const answer = await app.api(activityList, activitiesFor('company', `of ${id}`));
    return answer.ok ? answer.activities.map((one) => one.id) : [];
  };
  await expect.poll(() => onPage('Cont-ana')).toEqual([meeting]);
  expect([await onPage('Cont-kenji'), await onPage('Cont-else')]).toEqual([[meeting], []]);
});
