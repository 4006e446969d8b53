import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { retries } from '#core/server/retries.ts';
import type { TestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { sequenceOf } from '#book/contacts/shared/outreach.ts';
import { wipeAll } from '#frame/settings/shared/storage.ts';
import { recordMail } from '#mail/mailbox/shared/record-mail.ts';
import { enrolment, queueWorker, sendQueue } from '#outreach/sequences/server/door.ts';
import { bulkScheduled } from '#outreach/sequences/shared/queue-routes.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { heldPeople, removeSequence } from '#outreach/sequences/shared/sequence.ts';
import { sendQueued } from '../../../../services/cloud/events/queue.ts';
import { erasePerson } from '#team/privacy/shared/privacy.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { mailLog } from '../shared/mail-log.ts';
import {
  cancelRegistration,
  ensureSequences,
  eventEmails,
  eventRegistrants,
  eventSeats,
  markAttendance,
  promoteGuest,
  publishEvent,
  pullRegistrations,
  waitlistAdd,
} from '../shared/routes.ts';
import { readHanded } from './event-mail.ts';
import { summaryTo } from '../shared/new-event.ts';
import { summarySweep } from './evening/summary.ts';

beforeEach(() => void vi.stubEnv('TZ', 'America/Los_Angeles'));
afterEach(() => void vi.unstubAllEnvs());

const events = tableName('marketing_event');
const type = 'marketing_event';
const dinner = { id: 'dinner', name: 'Harbor dinner', date: '2030-03-12', time: '5:00 PM ET', capacity: 1 };

async function start(event: object = {}) {
  const world = await startWorld(features, ['ann@quill.example']);
  const [app] = world.installs;
  await app.saveConfig({ eventSendVia: 'relay' });
  await app.store.put(events, { ...dinner, ...event });
  for (const id of ['cy', 'dee']) await app.store.put('contact', { id, firstName: id, email: `${id}@fir.example` });
  const made = await app.api(ensureSequences, { type, id: 'dinner' });
  if (!made.ok) throw new Error(made.error);
  return {
    world,
    app,
    made,
    at: (iso: string) => (app.now = () => Date.parse(iso)),
    pass: () => app.use(queueWorker).processScheduledEmails(),
    enrol: (id: string, sequenceId: string) => app.use(enrolment).enroll([id], sequenceId, { force: true }),
    mailsTo: (id: string) => world.smtp.deliveries.filter(({ to }) => to.includes(`${id}@fir.example`)).map(({ source }) => String(source)),
  };
}
const rowsOf = async (app: TestApp, contactId: string, sequenceId: string): Promise<ScheduledEmail[]> =>
  (await app.store.find('scheduled_email', { contactId, sequenceId })).toSorted((a, b) => (a.stepNum ?? 0) - (b.stepNum ?? 0));

test('an event finds its sequences again, and a rebuild writes every mail in place', async () => {
  const { world, app, made } = await start();
  await using _ = world;
  const ids = (await app.store.find('followup', { eventId: 'dinner' })).map(({ id }) => id);
  await app.store.patch(events, 'dinner', {
    inviteSeqId: '',
    registeredSeqId: '',
    followupSeqId: '',
    noShowSeqId: '',
    name: 'Harbor lunch',
  } as object);
  await app.store.patch('followup', ids[0]!, { subject: 'By hand' });
  expect(await Promise.all([1, 2].map(() => app.api(ensureSequences, { type, id: 'dinner' })))).toMatchObject([made, made]);
  expect(app.store.get('followup', ids[0]!)?.subject).toBe('By hand');
  await app.api(ensureSequences, { type, id: 'dinner', rebuild: true });
  expect((await app.store.find('followup', { eventId: 'dinner' })).map(({ id }) => id)).toEqual(ids);
  expect(app.store.get('followup', ids[0]!)?.subject).toBe('You’re invited: Harbor lunch');
  const emails = await app.api(eventEmails, { type, id: 'dinner' });
  expect(emails.ok && [emails.minted, emails.emails.length]).toEqual([true, 9]);
  for (const name of ['Harbor — by night', 'Tea']) {
    await app.store.patch(events, 'dinner', { name } as object);
    const mails = async (): Promise<number> =>
      (await app.store.find('followup', { eventId: 'dinner' })).filter((mail) => mail.name?.startsWith(`${name.replace('—', '–')} — `))
        .length;
    await expect.poll(mails).toBe(9);
  }
});

test('mails after the event that were deleted stay away when its page is published again, and an event of the past says that it is closed', async () => {
  const { world, app, made } = await start({ capacity: 10 });
  await using _ = world;
  await app.api(removeSequence, { id: made.noShowSeqId });
  expect(await app.api(publishEvent, { recordId: 'dinner' })).not.toHaveProperty('warning');
  await app.api(ensureSequences, { type, id: 'dinner', rebuild: true });
  await app.store.put('lead', { id: 'cy-lead', contactId: 'cy', email: 'cy@fir.example', eventId: 'dinner', status: 'registered' });
  expect(await app.api(markAttendance, { recordId: 'dinner', leadIds: ['cy-lead'], mode: 'noshow' })).toMatchObject({ enrolled: 0 });
  expect(await app.store.find('sequence', { eventId: 'dinner' })).toHaveLength(3);

  // Around New Year, last year's is soon typed.
  await app.store.patch(events, 'dinner', { date: '2025-03-12' } as object);
  expect(await app.api(publishEvent, { recordId: 'dinner' })).toMatchObject({ warning: expect.stringContaining('has passed') as string });
});

test('a reminder goes on the event’s own clock, and one that the cloud holds follows the event to its new day', async () => {
  const { world, app, made, at, pass, enrol, mailsTo } = await start();
  await using _ = world;
  at('2030-03-01T08:00-08:00');
  await enrol('cy', made.registeredSeqId);
  const [, week, , day] = await rowsOf(app, 'cy', made.registeredSeqId);
  const spread = Date.parse(week!.dueAt!) - Date.parse('2030-03-05T09:00-08:00');
  expect(Date.parse(day!.dueAt!)).toBe(Date.parse('2030-03-12T13:00-04:00') + spread);

  at('2030-03-05T08:00-08:00');
  await pass();
  expect(app.store.get('scheduled_email', week!.id)?.status).toBe('handed');
  await app.store.patch(events, 'dinner', { date: '2030-03-19' } as object);
  await expect.poll(() => app.store.get('scheduled_email', week!.id)).not.toHaveProperty('cloudSendAt');
  expect(app.store.get('scheduled_email', week!.id)?.dueAt).toBe(new Date(Date.parse('2030-03-12T09:00-07:00') + spread).toISOString());
  await sendQueued({ ...world.cloud, now: () => Date.parse('2030-03-06') });
  expect(mailsTo('cy')).toHaveLength(1);

  at('2030-03-12T08:00-07:00');
  // Guests' calendars take a change from nobody but who confirmed their seat, and that is the mailbox.
  await app.saveConfig({ gmailEmail: 'events@quill.example' });
  await pass();
  // Words that are mended while the cloud holds the mail leave with it.
  await app.store.patch('followup', week!.followupId!, { subject: 'Bring a coat' });
  await expect.poll(() => app.store.get('scheduled_email', week!.id)).not.toHaveProperty('cloudSendAt');
  await pass();
  await sendQueued({ ...world.cloud, now: () => Date.parse('2030-03-12T13:00-07:00') });
  at('2030-03-12T13:00-07:00');
  await readHanded(app);
  expect(app.store.get('scheduled_email', week!.id)?.status).toBe('sent');
  expect(mailsTo('cy')).toHaveLength(2);
  expect(mailsTo('cy')[1]).toMatch(/From: Ann Events <[\s\S]*Subject: Bring a coat[\s\S]*name=invite\.ics/);
  const [, calendar = ''] = /name=invite\.ics[^]*?\r\n\r\n([\w+/=\r\n]+)/.exec(mailsTo('cy')[1]!) ?? [];
  expect(Buffer.from(calendar, 'base64').toString().replaceAll('\r\n ', '')).toMatch(/^ORGANIZER.*mailto:events@quill\.example/m);
  await app.store.put('lead', { id: 'guest', eventId: 'dinner', status: 'registered', email: 'cy@home.example', contactId: 'cy' });
  const log = { counts: { sent: 2, delivered: 2 }, recipients: 1, registered: 1 };
  expect(await app.api(mailLog, { type, id: 'dinner' })).toMatchObject(log);
  const told = await app.api(recordMail, { id: 'dinner', type });
  expect('emails' in told && told.emails.map(({ contactName }) => contactName)).toEqual(['cy', 'cy']);
});

test('who was to be invited and reminded while the computer was off gets the invitation alone, and the reminder days later', async () => {
  const { world, app, made, at, pass, enrol } = await start();
  await using _ = world;
  at('2030-02-18T08:00-08:00');
  await enrol('cy', made.inviteSeqId);
  at('2030-02-28T08:00-08:00');
  await pass();
  const [first, second] = await rowsOf(app, 'cy', made.inviteSeqId);
  expect([first?.status, second?.status, second?.dueAt?.slice(0, 10)]).toEqual(['handed', 'pending', '2030-03-05']);
});

test.each([
  ['2030-03-06', 'handed'],
  ['2030-03-08', 'cancelled'],
])('that an event is a week away is told while that is true, and not once the computer wakes on %s', async (woke, status) => {
  const { world, app, made, at, pass, enrol } = await start();
  await using _ = world;
  at('2030-03-01T08:00-08:00');
  await enrol('cy', made.registeredSeqId);
  at(`${woke}T12:00-08:00`);
  await pass();
  expect((await rowsOf(app, 'cy', made.registeredSeqId)).map((row) => row.status)).toEqual(['handed', status, 'pending', 'pending']);
  // By hand it can be put off all the same.
  at('2030-03-01T08:00-08:00');
  await enrol('dee', made.registeredSeqId);
  const [, week] = await rowsOf(app, 'dee', made.registeredSeqId);
  expect(await app.api(bulkScheduled, { ids: [week!.id], action: 'reschedule', addDays: 3 })).toMatchObject({ succeeded: 1 });
});

test('a guest whose address is put right gets there what the cloud held for the old one', async () => {
  const { world, app, made, at, pass, enrol, mailsTo } = await start();
  await using _ = world;
  at('2030-03-01T08:00-08:00');
  await enrol('cy', made.registeredSeqId);
  at('2030-03-05T08:00-08:00');
  await pass();
  const [, week] = await rowsOf(app, 'cy', made.registeredSeqId);
  await app.store.patch('contact', 'cy', { email: 'cyrus@fir.example' });
  await expect.poll(() => app.store.get('scheduled_email', week!.id)).not.toHaveProperty('cloudSendAt');
  await pass();
  await sendQueued({ ...world.cloud, now: () => Date.parse('2030-03-06') });
  // The confirmation was leaving already.
  expect([mailsTo('cy').length, mailsTo('cyrus').length]).toEqual([1, 1]);
});

test('when all records are wiped, the cloud sends nothing of what it was handed before', async () => {
  const { world, app, made, at, pass, enrol, mailsTo } = await start();
  await using _ = world;
  at('2030-03-01T08:00-08:00');
  await enrol('cy', made.registeredSeqId);
  at('2030-03-05T08:00-08:00');
  await pass();
  const before = mailsTo('cy').length;
  const waiting = (): unknown => world.cloud.db.prepare("SELECT count(*) FROM queued_mails WHERE status = 'waiting'").pluck().get();
  expect(waiting()).toBeGreaterThan(0);
  expect(await app.api(wipeAll, { confirm: 'WIPE' })).toMatchObject({ ok: true });
  await expect.poll(waiting).toBe(0);
  await sendQueued({ ...world.cloud, now: () => Date.parse('2030-03-06') });
  expect(mailsTo('cy')).toHaveLength(before);
});

test('a guest who is erased gets nothing more of what the cloud held for them, and no table keeps their address', async () => {
  const { world, app, at, pass, mailsTo } = await start();
  await using _ = world;
  at('2030-03-01T08:00-08:00');
  const published = await app.api(publishEvent, { recordId: 'dinner' });
  const eventToken = published.ok ? published.room.token : '';
  await world.post('/events/register', { eventToken, name: 'Cy Fir', email: 'cy@fir.example', company: '', answers: {}, ref: '' });
  await app.api(pullRegistrations, {});
  at('2030-03-05T08:00-08:00');
  await pass();
  expect(await app.store.find('scheduled_email', { contactId: 'cy', status: 'handed' })).toHaveLength(1);
  const before = mailsTo('cy').length;

  expect(await app.api(erasePerson, { id: 'cy', confirm: 'ERASE' })).toMatchObject({ ok: true });
  await expect.poll(() => world.cloud.db.prepare("SELECT count(*) FROM queued_mails WHERE status = 'waiting'").pluck().get()).toBe(0);
  await sendQueued({ ...world.cloud, now: () => Date.parse('2030-03-06') });
  expect(mailsTo('cy')).toHaveLength(before);
  expect(JSON.stringify(app.store.getAll('lead_tombstone'))).toMatch(/"id"(?!.*cy@fir)/);
});

test('the mails of an event that moves tell its new day and place, and keep what was written by hand', async () => {
  const { world, app } = await start({ location: 'Pier 3' });
  await using _ = world;
  const bodies = async (): Promise<string> => (await app.store.find('followup', { eventId: 'dinner' })).map(({ body }) => body).join();
  const [mail] = await app.store.find('followup', { eventId: 'dinner' });
  await app.store.patch('followup', mail!.id, { body: `${mail!.body}<p>Since March 12 last year</p>` });
  expect(await bodies()).toMatch(/March 12, 2030/);
  await app.store.patch(events, 'dinner', { date: '2030-04-02', location: 'Pier 9' } as object);
  await expect.poll(bodies).toMatch(/April 2, 2030.*Pier 9/s);
  expect((await bodies()).match(/March 12|20300312/g)).toEqual(['March 12']);
  await app.store.patch(events, 'dinner', { name: 'Lunch & more' } as object);
  await expect.poll(bodies).toMatch(/seat at Lunch &amp; more|have you at Lunch &amp; more/);
  await expect.poll(async () => JSON.stringify([await app.store.find('followup'), await app.store.find('sequence')])).not.toMatch(/Harbor/);
});

test('a mail that told the hour of a summer day in CET follows the event to its new hour', async () => {
  const { world, app } = await start({ date: '2030-07-11', time: '7:00 PM CET' });
  await using _ = world;
  const mails = await app.store.find('followup', { eventId: 'dinner' });
  for (const { id, body = '' } of mails) await app.store.patch('followup', id, { body: body.replaceAll('CEST', 'CET') });
  await app.store.patch(events, 'dinner', { time: '8:00 PM CET' } as object);
  const told = async (): Promise<string> => (await app.store.find('followup', { eventId: 'dinner' })).map(({ body }) => body).join();
  await expect.poll(told).toContain('8:00 PM CEST');
  expect(await told()).not.toContain('7:00 PM');
});

test('mails that told only the first of several days, and addresses without links, follow their event all the same', async () => {
  const { world, app } = await start({ endDate: '2030-03-14', description: 'See https://inn.example/menu' });
  await using _ = world;
  const mails = async () => app.store.find('followup', { eventId: 'dinner' });
  const older = (body = ''): string =>
    body.replaceAll(' – Thursday, March 14, 2030', '').replace(/<a[^>]*>(https:\/\/inn[^<]*)<\/a>/, '$1');
  for (const { id, body } of await mails()) await app.store.patch('followup', id, { body: older(body) });
  await app.store.patch(events, 'dinner', { date: '2030-04-02', description: 'With wine' } as object);
  const told = async (): Promise<string> => (await mails()).map(({ body }) => body).join();
  await expect.poll(told).toMatch(/Tuesday, April 2, 2030 – Thursday, April 4, 2030[\s\S]*With wine/);
  expect(await told()).not.toMatch(/March 12|inn\.example/);
});

test('mails that were made early tell the page, the place and the link that the event got later; without a day its reminders wait', async () => {
  const { world, app, made, at, enrol } = await start();
  await using _ = world;
  at('2030-03-01T08:00-08:00');
  await enrol('cy', made.registeredSeqId);
  const mails = async (): Promise<{ [tail: string]: string }> =>
    Object.fromEntries(
      (await app.store.find('followup', { eventId: 'dinner' })).map(({ name = '', body = '' }) => [name.split(' — ')[1], body]),
    );
  const published = await app.api(publishEvent, { recordId: 'dinner' });
  const url = (published.ok && published.url) || '-';
  await expect.poll(async () => (await mails())['Invite']).toContain(`href="${url}"`);
  const [second] = (await app.store.find('followup', { eventId: 'dinner' })).filter(({ name = '' }) => name.endsWith('Day of'));
  await app.store.patch('followup', second!.id, { body: `${second!.body}<p>By hand</p>` });
  await app.store.patch(events, 'dinner', { location: 'Pier 9', eventFormat: 'hybrid', joinUrl: 'https://zoom.us/j/77' } as object);
  await expect.poll(async () => (await mails())['Reminder (day before)']).toMatch(/Pier 9[\s\S]*zoom\.us\/j\/77/);
  // Nobody is sent to the place of an event that was moved online.
  await app.store.patch(events, 'dinner', { eventFormat: 'online' } as object);
  await expect.poll(async () => (await mails())['Reminder (day before)']).toMatch(/^(?![\s\S]*Pier 9)[\s\S]*zoom\.us\/j\/77/);

  const statuses = async () => (await rowsOf(app, 'cy', made.registeredSeqId)).map(({ status }) => status);
  await app.store.patch(events, 'dinner', { date: '' } as object);
  await expect.poll(statuses).toEqual(['pending', 'paused', 'paused', 'paused']);
  expect((await mails())['Day of']).toMatch(/^(?!.*March 12)[\s\S]*By hand/);
  await app.store.patch(events, 'dinner', { date: '2030-03-19' } as object);
  await expect.poll(statuses).toEqual(['pending', 'pending', 'pending', 'pending']);
});

test('reminders that a mistyped day had called off are back with the right one, for those who still come', async () => {
  const { world, app, made, at, enrol } = await start();
  await using _ = world;
  at('2030-03-01T08:00-08:00');
  for (const id of ['cy', 'dee']) {
    await app.store.put('lead', { id: `g-${id}`, contactId: id, email: `${id}@fir.example`, eventId: 'dinner', status: 'registered' });
    await enrol(id, made.registeredSeqId);
  }
  const waiting = async (id: string) =>
    (await rowsOf(app, id, made.registeredSeqId)).flatMap(({ status, stepNum }) => (status === 'pending' ? stepNum : []));
  for (const _again of [1, 2]) {
    await app.store.patch(events, 'dinner', { date: '2029-03-12' } as object);
    await expect.poll(() => waiting('cy')).toEqual([]);
    await expect.poll(() => sequenceOf(app.store.get('contact', 'cy')!)).toBe('');
    await app.store.patch('lead', 'g-dee', { status: 'unregistered' });
    await app.store.patch(events, 'dinner', { date: '2030-03-12' } as object);
    await expect.poll(() => waiting('cy')).toEqual([2, 3, 4]);
    await expect.poll(() => sequenceOf(app.store.get('contact', 'cy')!)).toBe(made.registeredSeqId);
  }
  expect(await waiting('dee')).toEqual([]);
});

test('an event that is called off sends nothing more, to guests or hosts, until it is on again', async () => {
  const { world, app, made, at, pass, enrol, mailsTo } = await start({ summaryTo: ['dee'] });
  await using _ = world;
  at('2030-03-01T08:00-08:00');
  await enrol('cy', made.registeredSeqId);
  at('2030-03-05T08:00-08:00');
  await pass();
  const [, week] = await rowsOf(app, 'cy', made.registeredSeqId);
  expect(week?.status).toBe('handed');
  await app.store.patch(events, 'dinner', { status: 'Called off' } as object);
  // The cloud holds two mails by now, and each comes back on its own.
  const held = async () => (await rowsOf(app, 'cy', made.registeredSeqId)).filter(({ cloudSendAt }) => cloudSendAt);
  await expect.poll(held).toEqual([]);
  await sendQueued({ ...world.cloud, now: () => Date.parse('2030-03-10') });
  at('2030-03-10T08:00-07:00');
  await pass();
  await summarySweep(app);
  expect([mailsTo('cy').length, mailsTo('dee').length]).toEqual([0, 0]);

  await app.store.patch(events, 'dinner', { status: 'Planned' } as object);
  const statuses = async () => (await rowsOf(app, 'cy', made.registeredSeqId)).map(({ status }) => status);
  await expect.poll(statuses).toEqual(['pending', 'cancelled', 'pending', 'pending']);
  await app.config.setPassphrase('a long walk home');
  app.config.lock();
  await summarySweep(app);
  await app.config.unlock('a long walk home');
  await world.restartCloud(() => summarySweep(app));
  for (const _again of [1, 2]) await summarySweep(app);
  expect(mailsTo('dee')).toHaveLength(1);
  // It goes on for two more days.
  await app.store.patch(events, 'dinner', { endDate: '2030-03-14' } as object);
  at('2030-03-13T08:00-07:00');
  await summarySweep(app);
  expect(mailsTo('dee')).toHaveLength(2);
  // Who is first ticked in the afternoon gets it from the next morning on.
  await app.store.patch(events, 'dinner', { endDate: '2030-03-15', summaryTo: [] } as object);
  at('2030-03-14T14:00-07:00');
  await app.api(summaryTo, { recordId: 'dinner', personId: 'dee', on: true });
  await summarySweep(app);
  expect(mailsTo('dee')).toHaveLength(2);
  at('2030-03-15T08:00-07:00');
  await summarySweep(app);
  expect(mailsTo('dee')).toHaveLength(3);
  // Who flies home over the date line lives a day again, and has told of the next one already.
  await app.store.patch(events, 'dinner', { endDate: '2030-03-17' } as object);
  for (const [zone, time] of [
    ['Asia/Tokyo', '2030-03-17T08:00+09:00'],
    ['America/Los_Angeles', '2030-03-16T18:00-07:00'],
    ['America/Los_Angeles', '2030-03-17T08:00-07:00'],
  ] as const) {
    vi.stubEnv('TZ', zone);
    at(time);
    await summarySweep(app);
    expect(mailsTo('dee')).toHaveLength(4);
  }
});

test.each([
  ['answers 404', async (): Promise<Response> => Response.json({ ok: false, error: 'unknown route' }, { status: 404 })],
  [
    'gives no answer',
    async (_: unknown, ask: () => Promise<Response>): Promise<Response> => (await ask(), Promise.reject(new Error('lost'))),
  ],
  [
    'says that it was sent',
    async (cloud: object, ask: () => Promise<Response>): Promise<Response> => (await ask(), await sendQueued(cloud as never), ask()),
  ],
])('one mail reaches a guest when the queue %s', async (_name, answer) => {
  const { world, app, made, at, pass, enrol, mailsTo } = await start();
  await using _ = world;
  const { fetch: before } = app;
  const late = { ...world.cloud, now: () => Date.parse('2030-03-02') };
  app.fetch = (purpose, url, init) =>
    String(url).endsWith('/seqQueue') ? answer(late, () => before(purpose, url, init)) : before(purpose, url, init);
  at('2030-03-01T08:00Z');
  await enrol('cy', made.registeredSeqId);
  at('2030-03-01T08:30Z');
  await pass();
  await pass();
  await sendQueued(late);
  expect(mailsTo('cy')).toHaveLength(1);
  expect((await rowsOf(app, 'cy', made.registeredSeqId))[0]?.status).toBe('sent');
});

test('while an event is full its invites are the waiting list’s, and the ordinary one goes once a seat is free', async () => {
  const { world, app, made, at, pass, enrol, mailsTo } = await start();
  await using _ = world;
  await app.store.put('lead', { id: 'eli', name: 'Eli Moss', email: 'eli@fir.example', eventId: 'dinner', status: 'registered' });
  at('2030-03-01T08:00Z');
  await enrol('cy', made.inviteSeqId);
  await enrol('dee', made.inviteSeqId);
  const [dee] = await rowsOf(app, 'dee', made.inviteSeqId);
  await app.store.patch('scheduled_email', dee!.id, { dueAt: '2030-03-02T08:00:00.000Z' });
  expect(await app.api(eventSeats, { recordId: 'dinner' })).toMatchObject({ cap: 1, taken: 1, full: true, live: false, invitesQueued: 4 });
  at('2030-03-01T09:00Z');
  await pass();
  await sendQueued({ ...world.cloud, now: () => Date.parse('2030-03-01T09:01Z') });
  expect(mailsTo('cy')[0]).toMatch(/Subject:.*waiting_list|Subject: .*waiting list/i);

  const added = await app.api(waitlistAdd, { recordId: 'dinner', name: '', email: 'cy@fir.example', company: '', notify: false });
  expect(added).toEqual({ ok: true, already: false, position: 1, mailed: false, invitesStopped: true });
  const [cy] = await app.store.find('lead', { email: 'cy@fir.example' });
  expect(cy).toMatchObject({ contactId: 'cy', name: 'cy' });
  expect(await app.api(promoteGuest, { leadId: cy!.id, over: false })).toMatchObject({ ok: false, full: true });
  expect(await app.api(cancelRegistration, { leadId: 'eli' })).toMatchObject({ ok: true, local: true, mailed: true });
  expect(mailsTo('eli')[0]).toContain('name=cancel.ics');

  at('2030-03-02T09:00Z');
  await pass();
  await sendQueued({ ...world.cloud, now: () => Date.parse('2030-03-02T09:01Z') });
  expect(mailsTo('dee')[0]).toMatch(/invited/i);
  expect(app.store.get('scheduled_email', dee!.id)).not.toHaveProperty('waitlistFrom');
  expect(await app.api(promoteGuest, { leadId: cy!.id, over: false })).toEqual({ ok: true, confirmed: false, over: false });
  expect((await rowsOf(app, 'cy', made.registeredSeqId)).map(({ status }) => status)).toContain('pending');
});

test('who joins the waiting list, and who was invited to an event that is deleted, is in its sequence no more', async () => {
  const { world, app, made, enrol } = await start();
  await using _ = world;
  await app.store.patch('contact', 'cy', { sequence: 'Spring' } as object);
  for (const id of ['cy', 'dee']) await enrol(id, made.inviteSeqId);
  const sequences = (): unknown[] => ['cy', 'dee'].map((id) => sequenceOf(app.store.get('contact', id)!));
  expect(sequences()).toEqual([made.inviteSeqId, made.inviteSeqId]);
  await app.api(waitlistAdd, { recordId: 'dinner', name: '', email: 'cy@fir.example', company: '', notify: false });
  expect(sequences()).toEqual(['', made.inviteSeqId]);
  await app.store.remove(events, 'dinner');
  await expect.poll(sequences).toEqual(['', '']);
});

test('whoever gets the mails of an event beside those of a sequence is shown in the sequence, and back in the one that goes on', async () => {
  const { world, app, made, enrol } = await start();
  await using _ = world;
  const steps = [{ stepNum: 1, followupId: 'Fu-1', waitDays: 3 }];
  await app.store.put('followup', { id: 'Fu-1', name: 'Hello', subject: 'Hello', body: 'Hello' });
  await app.store.put('sequence', { id: 'spring', name: 'Spring', steps });
  const current = (id: string): string => sequenceOf(app.store.get('contact', id)!);
  for (const id of ['spring', made.registeredSeqId]) await enrol('cy', id);
  for (const id of [made.registeredSeqId, 'spring']) await enrol('dee', id);
  expect([current('cy'), current('dee')]).toEqual(['spring', 'spring']);
  await app.use(sendQueue)._engPauseSequence({ type: 'contact', rec: { id: 'cy' } }, 'replied');
  expect(await app.api(heldPeople, {})).toEqual({ ok: true, contactIds: ['cy'] });
  const ids = (await app.store.find('scheduled_email', { sequenceId: 'spring' })).map(({ id }) => id);
  await app.api(bulkScheduled, { ids, action: 'cancel' });
  expect([current('cy'), current('dee')]).toEqual([made.registeredSeqId, made.registeredSeqId]);
});

test('a guest of the page who is moved up is confirmed once, by the page', async () => {
  const { world, app, mailsTo, pass } = await start();
  await using _ = world;
  const published = await app.api(publishEvent, { recordId: 'dinner' });
  const eventToken = (published.ok && published.room.token) || '';
  for (const name of ['Cy', 'Dee'])
    await world.post('/events/register', {
      eventToken,
      name,
      email: `${name.toLowerCase()}@fir.example`,
      company: '',
      answers: {},
      ref: '',
    });
  await app.api(pullRegistrations, {});
  const guests = await app.api(eventRegistrants, { recordId: 'dinner' });
  const [cy, dee] = guests.ok ? [guests.registrants[0], guests.waitlist[0]] : [];
  expect([cy?.contactId, dee?.contactId]).toEqual(['cy', 'dee']);
  const eli = { name: 'Eli', email: 'eli@fir.example', company: '', notify: false };
  expect(await app.api(waitlistAdd, { recordId: 'dinner', ...eli })).toMatchObject({ ok: true, already: false, position: 2 });
  expect(await app.api(promoteGuest, { leadId: dee!.id, over: false })).toMatchObject({ ok: false, full: true });
  const taken = async (): Promise<unknown> => (await app.api(eventSeats, { recordId: 'dinner' })) as unknown;
  expect(await taken()).toMatchObject({ taken: 1, full: true });
  expect(await app.api(cancelRegistration, { leadId: cy!.id })).toEqual({ ok: true });
  expect(await taken()).toMatchObject({ taken: 0, full: false });
  expect(await app.api(promoteGuest, { leadId: dee!.id, over: false })).toEqual({ ok: true, confirmed: true, over: false });
  const now = app.now();
  app.now = () => now + 3_600_000;
  await pass();
  expect(mailsTo('dee').map((mail) => /^Subject: (.*)$/m.exec(mail)?.[1])).toHaveLength(2);
  expect(await app.use(retries).waiting({ kind: 'event-mail-back' })).toEqual([]);
});
