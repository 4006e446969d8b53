import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { inDays } from '#book/records/shared/calendar-day.ts';
import { features } from '#features.server.ts';
import { mailSync } from '#mail/mailbox/server/door.ts';
import { startMailbox, startSmtp } from '../../../../../services/stand-ins/mail.ts';
import { rowsOf, startSequence, statusesOf } from '../../../../../tests/kit/outreach.ts';
import { scheduleEmail } from '../../shared/enrolment.ts';
import { reflowSequence } from '../../shared/plan.ts';
import { bulkScheduled, queueCounts } from '../../shared/queue-routes.ts';
import { _anchorSpreadMs, dayMs } from '../../shared/schedule.ts';
import { sequenceLabel, sequenceList, storeSequence } from '../../shared/sequence.ts';
import { enrolment, hearAnswers, queueWorker, statusEffects } from '../door.ts';

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  return app;
}
const pass = (app: TestApp): Promise<void> => app.use(queueWorker).processScheduledEmails();
const daysOf = async (app: TestApp, id: string, from: number): Promise<(number | string)[]> =>
  (await rowsOf(app, id)).map(({ status, dueAt }) => (status === 'pending' ? Math.round((Date.parse(dueAt!) - from) / dayMs) : status!));

test.each([12, 23.75])(
  'what fell due while the computer was off goes one by one, at the distance that it had (from %s o’clock)',
  async (hour) => {
    const app = await start();
    // Nowhere are the clocks changed in the month from here on.
    const began = new Date(2030, 0, 9, 0, hour * 60).getTime();
    app.now = () => began;
    await startSequence(app, ['ann']);
    await app.store.put('contact', { id: 'ben', email: 'ben@x.io' });
    const back = inDays(30, began);
    for (const days of [2, 6])
      await app.api(scheduleEmail, { contactId: 'ben', followupId: 'Fu-1', dueAt: new Date(inDays(days, began)).toISOString() });
    app.now = () => back;
    await pass(app);
    expect([await daysOf(app, 'ann', back), await daysOf(app, 'ben', back)]).toEqual([
      ['sent', 3, 6],
      ['sent', 4],
    ]);
  },
);

test('after days with the computer off the late steps of many leave one after another, each person’s next at its distance', async () => {
  const app = await start();
  const began = Date.UTC(2030, 2, 6, 12);
  app.now = () => began;
  const people = Array.from({ length: 14 }, (_, at) => `p${at}`);
  await startSequence(app, people);
  const back = began + 30 * dayMs;
  const firsts = async (): Promise<number> =>
    (await Promise.all(people.map((id) => statusesOf(app, id)))).filter(([one]) => one === 'sent').length;
  app.now = () => back;
  await pass(app);
  expect(await firsts()).toBe(10);
  app.now = () => back + 5 * 60_000;
  await pass(app);
  expect(await firsts()).toBe(14);
  for (const id of people) expect(await daysOf(app, id, back)).toEqual(['sent', 3, 6]);
});

test('a step that was due months ago waits with those behind it until the user says that it still fits', async () => {
  const app = await start();
  const began = Date.UTC(2030, 0, 9, 12);
  app.now = () => began;
  await startSequence(app, ['ann']);
  app.now = () => began + 60 * dayMs;
  await pass(app);
  expect([await statusesOf(app, 'ann'), await app.api(queueCounts, {})]).toMatchObject([['paused', 'paused', 'paused'], { paused: 3 }]);
  const ids = (await rowsOf(app, 'ann')).map(({ id }) => id);
  await app.api(bulkScheduled, { ids, action: 'resume' });
  app.now = () => began + 60 * dayMs + 60 * 60_000;
  await pass(app);
  expect(await statusesOf(app, 'ann')).toEqual(['sent', 'pending', 'pending']);
});

test('thanks for coming don’t go by themselves a month late', async () => {
  const app = await start();
  await app.store.put(tableName('marketing_event'), { id: 'dinner', name: 'Harbor dinner', date: '2030-03-12', time: '17:00' } as never);
  const id = await startSequence(app, [], { steps: [{ stepNum: 1, followupId: 'Fu-1', anchor: 'event_day_after' }] });
  await app.store.patch('sequence', id, { eventId: 'dinner' });
  await app.store.put('contact', { id: 'ann', email: 'ann@x.io' });
  app.now = () => new Date(2030, 2, 6, 12).getTime();
  await app.use(enrolment).enroll(['ann'], id);
  app.now = () => new Date(2030, 3, 20, 12).getTime();
  await pass(app);
  expect(await statusesOf(app, 'ann')).toEqual(['paused']);
});

test('late steps that find no line keep their place, and leave one after another once there is one', async () => {
  const app = await start();
  const smtp = await startSmtp('me@quill.example');
  onTestFinished(() => smtp.close());
  await app.saveConfig({ ...smtp.settings, smtpPort: 1 });
  await startSequence(
    app,
    Array.from({ length: 14 }, (_, at) => `p${at}`),
  );
  for (const minutes of [0, 30]) {
    const woke = Date.now() + dayMs + minutes * 60_000;
    app.now = () => woke;
    if (minutes) await app.saveConfig(smtp.settings);
    await pass(app);
  }
  expect(smtp.deliveries).toHaveLength(10);
});

test('a step that waited for the computer spares the weekend, where the user sends nothing on one', async () => {
  const app = await start();
  await app.saveConfig({ sendSchedule: { tz: 'UTC', sendHour: 9, skipWeekends: true } });
  app.now = () => Date.UTC(2030, 2, 6, 12);
  await startSequence(app, ['ann']);
  const saturday = Date.UTC(2030, 2, 9, 12);
  app.now = () => saturday;
  await pass(app);
  const [first, second] = await rowsOf(app, 'ann');
  expect([first, second]).toMatchObject([{ status: 'pending', dueAt: expect.stringContaining('2030-03-11T09') }, { status: 'pending' }]);
  expect(second!.dueAt! > '2030-03-12').toBe(true);
  await app.api(bulkScheduled, { ids: [first!.id], action: 'send-now' });
  await expect.poll(() => statusesOf(app, 'ann')).toEqual(['sent', 'pending', 'pending']);
});

test('a new send schedule holds for those who wait already', async () => {
  const app = await start();
  // A Wednesday evening: the second step would go on Saturday at that hour.
  app.now = () => Date.UTC(2030, 2, 6, 21);
  await startSequence(app, ['ann']);
  app.now = () => Date.UTC(2030, 2, 6, 22);
  await pass(app);
  await app.saveConfig({ sendSchedule: { tz: 'UTC', sendHour: 9, skipWeekends: true } });
  const due = (day: number): string => new Date(Date.UTC(2030, 2, day, 9) + _anchorSpreadMs('ann')).toISOString();
  await expect.poll(async () => (await rowsOf(app, 'ann')).slice(1).map(({ dueAt }) => dueAt)).toEqual([due(11), due(14)]);
});

test('who goes on after a hold on a Sunday hears nothing before Monday, where the user sends nothing on weekends', async () => {
  const app = await start();
  await app.saveConfig({ sendSchedule: { tz: 'UTC', skipWeekends: true } });
  app.now = () => Date.UTC(2030, 2, 4, 12);
  await startSequence(app, ['ann']);
  const say = async (status: string): Promise<unknown> => {
    await app.store.patch('contact', 'ann', { status });
    return app.use(statusEffects).after('ann');
  };
  await say('paused');
  app.now = () => Date.UTC(2030, 2, 10, 12);
  await say('active');
  expect((await rowsOf(app, 'ann')).map(({ status, dueAt }) => `${status} ${dueAt?.slice(8, 10)}`)).toEqual([
    'pending 11',
    'pending 14',
    'pending 18',
  ]);
});

test('a step that shorter waits make overdue goes at the user’s hour, not at that of the edit', async () => {
  const app = await start();
  await app.saveConfig({ sendSchedule: { tz: 'UTC', sendHour: 9, skipWeekends: true } });
  app.now = () => Date.UTC(2030, 2, 4, 12);
  const id = await startSequence(app, ['ann'], { delayDays: 10 });
  app.now = () => Date.UTC(2030, 2, 4, 13);
  await pass(app);
  // A Friday evening.
  app.now = () => Date.UTC(2030, 2, 8, 22);
  await app.api(storeSequence, { id, name: 'Cold rooms', delayDays: 2 });
  await app.api(reflowSequence, { id });
  const due = (day: number): string => new Date(Date.UTC(2030, 2, day, 9) + _anchorSpreadMs('ann')).toISOString();
  expect((await rowsOf(app, 'ann')).slice(1).map(({ dueAt }) => dueAt)).toEqual([due(11), due(13)]);
});

test('a step that is put off past the next takes that along', async () => {
  const app = await start();
  await startSequence(app, ['ann']);
  const began = Date.now();
  const [, second] = await rowsOf(app, 'ann');
  await app.api(bulkScheduled, { ids: [second!.id], action: 'reschedule', addDays: 2 });
  expect(await daysOf(app, 'ann', began)).toEqual([0, 5, 6]);
  await app.api(bulkScheduled, { ids: [second!.id], action: 'reschedule', addDays: 1 });
  expect(await daysOf(app, 'ann', began)).toEqual([0, 6, 7]);
});

test('a reminder that its event has overtaken never goes, nor does an invitation to it', async () => {
  const app = await start();
  await app.store.put(tableName('marketing_event'), { id: 'dinner', name: 'Harbor dinner', date: '2030-03-12', time: '17:00' } as never);
  const steps = [
    { stepNum: 1, followupId: 'Fu-1' },
    { stepNum: 2, followupId: 'Fu-2', anchor: 'event_day_before' },
    { stepNum: 3, followupId: 'Fu-3', anchor: 'event_day_of' },
  ];
  const [reminders, invites] = [await startSequence(app, [], { steps }), await startSequence(app, [])];
  for (const id of [reminders, invites]) await app.store.patch('sequence', id, { eventId: 'dinner' });
  for (const id of ['ann', 'ben']) await app.store.put('contact', { id, email: `${id}@x.io` });
  app.now = () => new Date(2030, 2, 6, 12).getTime();
  await app.use(enrolment).enroll(['ann'], reminders);
  await app.use(enrolment).enroll(['ben'], invites);
  app.now = () => new Date(2030, 2, 6, 13).getTime();
  await pass(app);
  expect([await statusesOf(app, 'ann'), await statusesOf(app, 'ben')]).toEqual([
    ['sent', 'pending', 'pending'],
    ['sent', 'pending'],
  ]);
  const ids = (await rowsOf(app, 'ann')).map(({ id }) => id);
  expect(await app.api(bulkScheduled, { ids, action: 'reschedule', addDays: 2 })).toMatchObject({ succeeded: 0, failed: 3 });
  app.now = () => new Date(2030, 2, 12, 14).getTime();
  await pass(app);
  expect([await statusesOf(app, 'ann'), await statusesOf(app, 'ben')]).toEqual([
    ['sent', 'cancelled', 'sent'],
    ['sent', 'cancelled'],
  ]);
  app.now = () => new Date(2030, 2, 13, 9).getTime();
  await expect(app.use(enrolment).enroll(['ann'], invites)).rejects.toThrow('is over');
  const listed = async (query: { toEnroll?: '1' }): Promise<boolean> => {
    const answer = await app.api(sequenceList, query);
    return answer.ok && answer.sequences.some(({ id }) => id === invites);
  };
  expect([await listed({}), await listed({ toEnroll: '1' })]).toEqual([true, false]);
});

test('of an event that comes every month, each sequence says its day, and the thanks of the last are offered for two weeks', async () => {
  const app = await start();
  for (const date of ['2030-03-12', '2030-04-09']) {
    await app.store.put(tableName('marketing_event'), { id: date, name: 'Breakfast', date } as never);
    await app.store.put('sequence', { id: `thanks ${date}`, name: 'Breakfast Follow-up', eventId: date, postEvent: true, steps: [] });
  }
  const offered = async (day: number): Promise<string[]> => {
    app.now = () => new Date(2030, 2, day, 9).getTime();
    const answer = await app.api(sequenceList, { toEnroll: '1' });
    return answer.ok ? answer.sequences.map(sequenceLabel) : [];
  };
  const [march, april] = ['Breakfast Follow-up · Mar 12, 2030', 'Breakfast Follow-up · Apr 9, 2030'];
  expect([await offered(25), await offered(27)]).toEqual([[march, april], [april]]);
});

test('who answered while the computer slept is heard before the next step goes', async () => {
  const app = await start();
  const [smtp, mailbox] = await Promise.all([startSmtp('me@quill.example'), startMailbox()]);
  onTestFinished(async () => void (await Promise.all([smtp.close(), mailbox.close()])));
  mailbox.deliver('From: bo@x.io\r\nSubject: Welcome\r\n\r\nHello');
  await app.saveConfig({ ...mailbox.settings, ...smtp.settings });
  await startSequence(app, ['ann', 'ben']);
  // What comes after the first mail is new.
  const first = async (): Promise<unknown> => {
    await app.use(mailSync).syncNow(app.loadConfig());
    return app.store.get('tracking_mark', 'mailbox me@quill.example');
  };
  await expect.poll(first, { timeout: 60_000 }).toBeTruthy();
  const woke = Date.now() + dayMs;
  app.now = () => woke;
  mailbox.deliver(
    'From: ann@marsvik.example\r\nTo: me@quill.example\r\nSubject: Re: Hello\r\nMessage-ID: <1@x>\r\n\r\nNot now, thank you.',
  );
  await expect.poll(async () => (await pass(app), (await statusesOf(app, 'ben'))[0]), { timeout: 60_000 }).toBe('sent');
  expect((await statusesOf(app, 'ann'))[0]).toBe('paused');
  expect(smtp.deliveries.flatMap(({ to }) => to)).toEqual(['ben@marsvik.example']);
});

test('a mail that waits until its sender’s mailbox can be read says so', async () => {
  const app = await start();
  const [smtp, mailbox] = await Promise.all([startSmtp('me@quill.example'), startMailbox()]);
  onTestFinished(() => smtp.close());
  mailbox.close();
  await app.saveConfig({ ...mailbox.settings, ...smtp.settings });
  await startSequence(app, ['ann']);
  const firstOf = async (): Promise<unknown> => (await rowsOf(app, 'ann'))[0];
  const tomorrow = Date.now() + dayMs;
  app.now = () => tomorrow;
  await pass(app);
  expect(await firstOf()).toMatchObject({ status: 'pending', error: expect.stringContaining('a connection to your mailbox') });
  // One that stays away holds nothing up for long.
  app.now = () => tomorrow + 4 * 60_000;
  await pass(app);
  expect(await firstOf()).toMatchObject({ status: 'sent' });
  expect(await firstOf()).not.toHaveProperty('error');
});

test('a look into the mailboxes through which the computer slept is followed by another', async () => {
  const app = await start();
  const { syncNow } = app.use(mailSync);
  const woke = Date.now() + dayMs;
  const looks = vi.spyOn(app.use(mailSync), 'syncNow').mockImplementationOnce((config) => {
    app.now = () => woke;
    return syncNow(config);
  });
  expect([await app.use(hearAnswers)(), looks.mock.calls.length]).toEqual([true, 2]);
});

test('of two records with one address one is in a sequence, and an opt-out of either holds', async () => {
  const app = await start();
  const sequenceId = await startSequence(app, []);
  for (const [id, email, status = ''] of [
    ['ann', 'a@x.io'],
    ['anna', 'A@x.io'],
    ['ben', 'b@x.io'],
    ['benny', 'b@x.io', 'opt-out'],
  ] as const)
    await app.store.put('contact', { id, firstName: id, email, status });
  expect(await app.use(enrolment).enroll(['ann', 'anna', 'ben'], sequenceId)).toEqual({
    enrolled: 1,
    blocked: 2,
    reasons: { anna: 'ann has the same address and is in it already', ben: 'do not contact' },
  });
});

/** A cloud by whose clock it is earlier than by this computer's. */
async function startCloud(app: TestApp, behindMs: number): Promise<{ behindMs: number }> {
  const clock = { behindMs };
  const cloud = createServer((_, answer) => {
    answer.setHeader('date', new Date(Date.now() - clock.behindMs).toUTCString()).end();
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void cloud.close());
  await once(cloud, 'listening');
  await app.saveConfig({ transportProxyUrl: `http://127.0.0.1:${(cloud.address() as AddressInfo).port}/transport` });
  return clock;
}

test('by a clock that is a year ahead nothing leaves by itself; once it is right, answers are looked for again', async () => {
  const app = await start();
  const yearMs = 365 * dayMs;
  const cloud = await startCloud(app, yearMs);
  await startSequence(app, ['ann']);
  const tomorrow = Date.now() + dayMs;
  app.now = () => tomorrow;
  const looks = vi.spyOn(app.use(mailSync), 'syncNow');
  await pass(app);
  expect([(await statusesOf(app, 'ann'))[0], app.lines.filter((line) => line.includes('365 days ahead')).length]).toEqual(['pending', 1]);
  expect(await app.api(queueCounts, {})).toMatchObject({ waitsFor: expect.stringContaining('365 days ahead') });

  // The clock is set.
  const ticks = performance.now.bind(performance);
  vi.spyOn(performance, 'now').mockImplementation(() => ticks() + yearMs);
  onTestFinished(() => void vi.restoreAllMocks());
  cloud.behindMs = 0;
  app.now = () => tomorrow + yearMs;
  await app.use(hearAnswers)();
  app.now = () => tomorrow;
  await pass(app);
  expect([(await statusesOf(app, 'ann'))[0], looks.mock.calls.length]).toEqual(['sent', 2]);
  expect(await app.api(queueCounts, {})).toMatchObject({ waitsFor: '' });
});

test('a cloud whose own clock was wrong holds mail up only until it is right', async () => {
  const app = await start();
  const cloud = await startCloud(app, 2 * dayMs);
  await startSequence(app, ['ann']);
  const tomorrow = Date.now() + dayMs;
  app.now = () => tomorrow;
  await pass(app);
  cloud.behindMs = 0;
  const [ticks, clock] = [performance.now.bind(performance), Date.now.bind(Date)];
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(performance, 'now').mockImplementation(() => ticks() + 20 * 60_000);
  vi.spyOn(Date, 'now').mockImplementation(() => clock() + 20 * 60_000);
  await pass(app);
  expect((await statusesOf(app, 'ann'))[0]).toBe('sent');
});
