import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { SMTPServerOptions } from 'smtp-server';
import { expect, onTestFinished, test, vi } from 'vitest';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { sending } from '#mail/mailbox/server/door.ts';
import type { SendAnswer } from '#mail/mailbox/shared/outgoing.ts';
import { sendEmail } from '#mail/mailbox/shared/sending.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { textSteps, type TextOutcome } from '#outreach/texts/server/door.ts';
import { transport } from '#team/sharing/server/door.ts';
import { startWorld } from '../../../../../services/cloud/testing.ts';
import { startMailbox, startSmtp, type TestSmtp } from '../../../../../services/stand-ins/mail.ts';
import { scheduleEmail, unenrollContact } from '../../shared/enrolment.ts';
import { bulkScheduled } from '../../shared/queue-routes.ts';
import type { ScheduledEmail } from '../../shared/scheduled-email.ts';
import { eventMail, queueWorker, sendQueue, type EventMail } from '../door.ts';
import { noteFinish } from './file-sent.ts';
import { rowsOf, sendStep, startSequence, statusesOf } from '../../../../../tests/kit/outreach.ts';

async function start(options: SMTPServerOptions = {}, more: ServerFeature = {}): Promise<{ app: TestApp; smtp: TestSmtp }> {
  const [app, smtp] = await Promise.all([startTestApp([...features, more]), startSmtp('me@quill.example', options)]);
  onTestFinished(async () => void (await Promise.all([app.close(), smtp.close()])));
  await app.saveConfig(smtp.settings);
  return { app, smtp };
}
const pass = (app: TestApp): Promise<void> => app.use(queueWorker).processScheduledEmails();

test('steps go to the present address with their values escaped and their history, and the end is told once', async () => {
  const events: string[] = [];
  const { app, smtp } = await start(
    {},
    { services: [provide(rules, () => ({ _autoEvalEvent: async (event) => void events.push(event), _engRulesEval: async () => {} }))] },
  );
  await startSequence(app, ['ann']);
  await app.store.patch('followup', 'Fu-2', { subject: 'Re: {{prev_subject}}{{unknown}}' });
  await sendStep(app, 1);
  await app.store.patch('contact', 'ann', { email: 'a.holm@marsvik.example', firstName: '<Ann>' });
  await Promise.all([sendStep(app, 2), pass(app)]);
  await sendStep(app, 3);
  expect(smtp.deliveries.flatMap(({ to }) => to)).toEqual(['ann@marsvik.example', 'a.holm@marsvik.example', 'a.holm@marsvik.example']);
  const [first, second] = await app.store.find('email_send');
  expect(second).toMatchObject({
    subject: 'Re: Hello 1, Ann',
    inReplyTo: first!.messageId,
    parentSendId: first!.id,
    kind: 'sequence',
    stepNum: 2,
  });
  expect(second!.html).toMatch(/Step 2 for &lt;Ann&gt;.*Conversation history.*Step 1 for Ann/s);
  expect(String(smtp.deliveries[0]!.source)).toContain(first!.messageId);
  expect([events.filter((event) => event === 'sequence.finished').length, app.store.get('contact', 'ann')?.currentSequence]).toEqual([
    1,
    '',
  ]);
});

test('the history tells the day on which the user sent each mail', async () => {
  vi.stubEnv('TZ', 'America/New_York');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { app } = await start();
  await startSequence(app, ['ann']);
  await sendStep(app, 1);
  const [first] = await app.store.find('email_send');
  await app.store.patch('email_send', first!.id, { sentAt: '2026-03-03T01:30:00.000Z' });
  await sendStep(app, 2);
  expect((await app.store.find('email_send', { stepNum: 2 }))[0]!.html).toContain('2026-03-02 · Hello 1');
});

test('a follow-up names the mail before it, and stays in its conversation', async () => {
  const { app } = await start();
  await startSequence(app, []);
  await app.store.put('contact', { id: 'ann', email: 'ann@x.io' });
  await app.store.patch('followup', 'Fu-1', { subject: 'Re: {{prev_subject}}' });
  await app.api(sendEmail, { purpose: 'personal', to: 'ann@x.io', subject: 'Our offer', html: '<p>Hello</p>' });
  const waiting = { subject: 'Written for you', status: 'generated', createdAt: '2100-01-01' };
  await app.store.put('email_send', { id: 'draft', contactId: 'ann', ...waiting });
  const dueAt = new Date().toISOString();
  await app.api(scheduleEmail, { contactId: 'ann', followupId: 'Fu-1', dueAt });
  await app.api(scheduleEmail, { contactId: 'ann', inlineSubject: 'Re: The other matter', inlineBody: 'Hello', dueAt });
  await pass(app);
  const [first, second, third] = (await app.store.find('email_send', { status: 'sent' })).toSorted((a, b) =>
    a.sentAt!.localeCompare(b.sentAt!),
  );
  expect(second).toMatchObject({ subject: 'Re: Our offer', inReplyTo: first!.messageId });
  expect(third!.inReplyTo).toBeUndefined();
  await app.api(scheduleEmail, { contactId: 'ann', inlineSubject: '', inlineBody: 'Any news?', dueAt });
  await pass(app);
  const [last] = (await app.store.find('email_send', { status: 'sent' })).toSorted((a, b) => b.sentAt!.localeCompare(a.sentAt!));
  expect(last).toMatchObject({ subject: 'Re: The other matter', inReplyTo: third!.messageId });
});

test('an app that its organization has locked sends nothing by itself until it is open again', async () => {
  const { app, smtp } = await start();
  await startSequence(app, ['ann']);
  await app.saveConfig({ offboard: { level: 'lock', state: 'locked' } });
  await sendStep(app, 1);
  const mail = { subject: 'News', text: 'Hello', to: ['ann@marsvik.example'] };
  const send = (purpose: 'outreach' | 'service'): Promise<SendAnswer> =>
    app.use(sending)._sendEmailDirect(app.loadConfig(), { ...mail, purpose });
  expect([(await statusesOf(app, 'ann'))[0], await send('outreach')]).toMatchObject(['pending', { ok: false, outcome: 'held' }]);
  expect(smtp.deliveries).toEqual([]);
  await app.saveConfig({ offboard: undefined });
  await pass(app);
  expect(smtp.deliveries).toHaveLength(1);
});

test('being offline or signed out is tried again, a refusal is not', async () => {
  const { app, smtp } = await start();
  await startSequence(app, ['ann', 'nobody']);
  await app.saveConfig({ smtpPort: 1 });
  await sendStep(app, 1);
  expect([(await statusesOf(app, 'ann'))[0], (await statusesOf(app, 'nobody'))[0]]).toEqual(['pending', 'pending']);
  await app.saveConfig({ ...smtp.settings, gmailAppPassword: 'wrong' });
  await pass(app);
  await pass(app);
  // Each says why it waits, also those that were not tried after the first.
  for (const person of ['ann', 'nobody'])
    expect((await rowsOf(app, person))[0]).toMatchObject({ status: 'pending', error: expect.stringContaining('refused the sign-in') });
  expect(smtp.passwords).toEqual(['wrong']);
  await app.saveConfig(smtp.settings);
  await pass(app);
  expect((await rowsOf(app, 'ann'))[0]).toMatchObject({ status: 'sent' });
  expect((await rowsOf(app, 'nobody'))[0]).toMatchObject({ status: 'error', error: expect.stringContaining('No such user') });
  // A mail about new homes has nothing to say while there are none.
  await app.store.patch('followup', 'Fu-2', { body: 'Have a look: {{homes}}' });
  await sendStep(app, 2);
  expect((await rowsOf(app, 'ann'))[1]).toMatchObject({ status: 'error', error: expect.stringContaining('no new home') });
  expect(smtp.deliveries).toHaveLength(1);
});

test('what a mailbox sends no more of today waits, and asks it no further just now', async () => {
  let asked = 0;
  const limit = Object.assign(new Error('5.4.5 Daily user sending limit exceeded'), { responseCode: 550 });
  const { app } = await start({ onData: (stream, _, done) => void stream.resume().on('end', () => (asked++, done(limit))) });
  await startSequence(app, ['ann', 'bo']);
  await sendStep(app, 1);
  await pass(app);
  expect([await statusesOf(app, 'ann'), await statusesOf(app, 'bo'), asked]).toEqual([
    ['pending', 'pending', 'pending'],
    ['pending', 'pending', 'pending'],
    1,
  ]);
});

test('an address that the server refuses at once is given up: the step goes to the next one, or the later steps end', async () => {
  const { app, smtp } = await start();
  const emailCandidates = ['nobody.holm@marsvik.example', 'ann.holm@marsvik.example'].map((address) => ({ address }));
  await app.store.put('contact', { id: 'ann', email: 'nobody.holm@marsvik.example', emailCandidates });
  await startSequence(app, ['ann', 'nobody']);
  await sendStep(app, 1);
  expect(await statusesOf(app, 'nobody')).toEqual(['error', 'cancelled', 'cancelled']);
  expect(app.store.get('contact', 'nobody')).toMatchObject({ status: 'undeliverable' });
  expect(await app.store.find('activity', { source: 'bounce' })).toMatchObject([{ contactId: 'nobody' }]);
  await pass(app);
  expect(await statusesOf(app, 'ann')).toEqual(['sent', 'pending', 'pending']);
  expect(smtp.deliveries.map(({ to }) => to)).toEqual([['ann.holm@marsvik.example']]);
});

test('after a backup was put back, what was due before waits for the user: it went out once', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  const smtp = await startSmtp('me@quill.example');
  onTestFinished(() => smtp.close());
  const before = await startTestApp(features, { dataDir });
  await before.saveConfig(smtp.settings);
  await startSequence(before, ['ann']);
  const { path } = before.store;
  await before.store.backupTo(`${path}.restore`);
  await sendStep(before, 1);
  await before.close();

  const app = await startTestApp(features, { dataDir });
  onTestFinished(() => app.close());
  const [first, second] = await rowsOf(app, 'ann');
  await app.store.patch('scheduled_email', first!.id, { dueAt: new Date(app.store.restoredAt - 1000).toISOString() });
  await pass(app);
  expect(await statusesOf(app, 'ann')).toEqual(['paused', 'pending', 'pending']);
  expect(smtp.deliveries).toHaveLength(1);
  await app.api(bulkScheduled, { ids: [first!.id], action: 'cancel' });
  await app.store.patch('scheduled_email', second!.id, { dueAt: new Date().toISOString() });
  await pass(app);
  expect(smtp.deliveries).toHaveLength(2);
});

test('who asks for a mail to go while a pass is under way waits until it has gone', async () => {
  const { app } = await start();
  await startSequence(app, ['ann', 'ben']);
  const [first, second] = [sendStep(app, 1), pass(app)];
  const { id = '' } = (await rowsOf(app, 'ben')).find(({ stepNum }) => stepNum === 2) ?? {};
  await app.store.patch('scheduled_email', id, { dueAt: new Date(app.now() - 1).toISOString() });
  await Promise.all([first, second, pass(app)]);
  expect((await rowsOf(app, 'ben')).find(({ stepNum }) => stepNum === 2)?.status).toBe('sent');
});

test('what is cancelled, or whose person opts out, while a pass runs does not go', async () => {
  const { app, smtp } = await start({
    async onMailFrom(_from, _session, done) {
      await app.use(sendQueue).cancelStepsFor('ben', 'manual');
      await app.store.patch('contact', 'cy', { status: 'opted out' });
      done();
    },
  });
  await startSequence(app, ['ann', 'ben', 'cy']);
  await sendStep(app, 1);
  expect(smtp.deliveries.flatMap(({ to }) => to)).toEqual(['ann@marsvik.example']);
  expect((await rowsOf(app, 'cy'))[0]).toMatchObject({
    status: 'cancelled',
    cancelReason: expect.stringMatching(/^(opt-out|do not contact)$/),
  });
});

test.each([
  ['before the message', false, 'sent'],
  ['as the server takes it', false, 'error'],
  ['as the server takes it', true, 'sent'],
])('ended %s (a copy in Sent: %s), the server holds it once and the row is %s', async (moment, keepsCopy, status) => {
  const held: Buffer[] = [];
  /** The row as an end of the app at that moment leaves it on disk. */
  let left: ScheduledEmail | undefined;
  const end = async (): Promise<Error> => {
    [left] = await rowsOf(app, 'ann');
    return Object.assign(new Error('gone'), { responseCode: 451 });
  };
  const { app, smtp } = await start({
    onRcptTo: async (_to, _session, done) => done(!left && moment === 'before the message' ? await end() : null),
    async onData(stream, _session, done) {
      held.push(await buffer(stream));
      done(left ? null : await end());
    },
  });
  await startSequence(app, ['ann']);
  await sendStep(app, 1);
  await app.store.put('scheduled_email', left!);
  if (keepsCopy) {
    const mailbox = await startMailbox();
    onTestFinished(() => mailbox.close());
    mailbox.deliver('Subject: Welcome\r\n\r\nHello');
    mailbox.deliver(held[0]!, 'Sent');
    await app.saveConfig({ ...mailbox.settings, ...smtp.settings });
  }
  await pass(app);
  await pass(app);
  expect([held.length, (await statusesOf(app, 'ann'))[0], app.store.count('email_send')]).toEqual([1, status, Number(status === 'sent')]);
});

test('a text is settled by its answer, and a LinkedIn step becomes a task until the person opts out', async () => {
  const answers: TextOutcome[] = [{ status: 'deferred', reason: 'quiet hours', dueAt: '2999-01-01T08:00:00.000Z' }, { status: 'sent' }];
  const words: string[] = [];
  const texts = provide(textSteps, () => ({
    runTextStep: async ({ sch, fillVars }) => (words.push(await fillVars(sch.textBody ?? '')), answers.shift()!),
  }));
  const { app } = await start({}, { services: [texts] });
  await startSequence(app, ['ann'], {
    steps: [
      { stepNum: 1, channel: 'text', textBody: 'Hi {{firstname}} & co' },
      { stepNum: 2, channel: 'linkedin' },
    ],
  });
  await sendStep(app, 1);
  expect((await rowsOf(app, 'ann'))[0]).toMatchObject({ status: 'pending', dueAt: '2999-01-01T08:00:00.000Z' });
  await sendStep(app, 1);
  await sendStep(app, 2);
  expect([words[1], await statusesOf(app, 'ann')]).toEqual(['Hi Ann & co', ['sent', 'sent']]);
  expect(await app.store.find('activity', { contactId: 'ann' })).toMatchObject([
    { subject: 'LinkedIn: connect with ann Holm', notes: expect.stringContaining('keywords=ann%20Holm'), status: 'open' },
  ]);
  await app.store.patch('contact', 'ann', { status: 'opt-out' });
  await expect.poll(async () => (await app.store.find('activity', { contactId: 'ann' }))[0]?.status).toBe('cancelled');
});

test('event mail is handed to the cloud ahead of its time, sent from here when that refuses, and taken back when held or cancelled', async () => {
  const [relayed, takenBack]: [string[], string[]] = [[], []];
  const events: EventMail = {
    handOffMs: 3_600_000,
    eventOf: () => null,
    invitationOf: async () => null,
    eventOfTrack: async () => null,
    prePull: async () => {},
    swap: async () => null,
    _evFeedbackFor: async () => null,
    inject: (html) => html,
    isEventMail: () => true,
    filesFor: () => [],
    senderFor: () => ({}),
    wants: ({ stepNum }) => stepNum === 1,
    async hand({ contactId, dueAt = '' }) {
      if (contactId === 'cy') await app.api(unenrollContact, { contactId, reason: 'manual' });
      return contactId === 'ben' ? { ok: false, error: 'cloud send off' } : { ok: true, cloudSendAt: dueAt };
    },
    send: async (_, { to }) => (relayed.push(to), { ok: true }),
    leftHanded: ({ contactId = '' }) => takenBack.push(contactId),
  };
  const { app, smtp } = await start({}, { services: [provide(eventMail, () => events)] });
  await app.saveConfig({ eventSendVia: 'relay' });
  await startSequence(app, ['ann', 'ben', 'cy']);
  await pass(app);
  const first = ['ann', 'ben', 'cy'].map(async (who) => (await statusesOf(app, who))[0]);
  expect([await Promise.all(first), relayed]).toEqual([['handed', 'pending', 'cancelled'], []]);
  await expect.poll(() => takenBack.splice(0)).toEqual(['cy']);
  await sendStep(app, 1);
  expect([relayed, smtp.deliveries]).toEqual([['ben@marsvik.example'], []]);
  await app.store.patch('contact', 'ann', { status: 'paused' });
  await expect.poll(() => takenBack).toEqual(['ann']);
  await app.store.patch('contact', 'ann', { status: 'active' });
  await expect.poll(async () => (await pass(app), (await statusesOf(app, 'ann'))[0])).toBe('handed');
  await app.store.patch('contact', 'ann', { status: 'stopped' });
  await expect.poll(() => takenBack).toEqual(['ann', 'ann']);
});

test('a sequence ends once the cloud has sent its last mail, and not as the cloud is handed it', async () => {
  const { app } = await start();
  const current = (): string | undefined => app.store.get('contact', 'ann')?.currentSequence;
  await app.store.put('contact', { id: 'ann', currentSequence: 'welcome' });
  const last = await app.store.put('scheduled_email', { id: 'last', contactId: 'ann', sequenceId: 'welcome', status: 'handed' });
  await noteFinish(app, last);
  expect(current()).toBe('welcome');
  await app.store.patch('scheduled_email', 'last', { status: 'sent', sentAt: '2026-03-01T10:00:00Z' });
  await expect.poll(current).toBe('');
});

test('the rules for those who never answer hear of an invitation that ended, and not of the reminders to those who come', async () => {
  const heard: unknown[] = [];
  const overheard = provide(rules, () => ({
    _autoEvalEvent: async (...[, , more]) => void heard.push(more),
    _engRulesEval: async () => {},
  }));
  const { app } = await start({}, { services: [overheard] });
  for (const [sequenceId, anchor] of [['reminders', 'event_day_of'], ['invites']] as const) {
    await app.store.put('contact', { id: 'ann', currentSequence: sequenceId });
    const row = { contactId: 'ann', sequenceId, ...(anchor && { anchor }), status: 'sent', sentAt: '2026-03-01T10:00:00Z' } as const;
    await noteFinish(app, await app.store.put('scheduled_email', { id: sequenceId, ...row }));
  }
  expect(heard).toEqual([{ sequenceId: 'invites' }]);
});

test('whose steps are all called off as they come due, for they have left their company, is in the sequence no more', async () => {
  const { app } = await start();
  const id = await startSequence(app, ['ann']);
  await sendStep(app, 1);
  await app.store.patch('contact', 'ann', { status: 'inactive' });
  await sendStep(app, 2);
  expect(app.store.get('contact', 'ann')?.currentSequence).toBe(id);
  await sendStep(app, 3);
  expect(app.store.get('contact', 'ann')).toMatchObject({ status: 'inactive', currentSequence: '' });
});

test('who is stopped or put on hold just while a mail fails to leave does not get it later', async () => {
  let meanwhile: (() => Promise<unknown>) | undefined;
  const busy = Object.assign(new Error('Try again later'), { responseCode: 451 });
  const gone = Object.assign(new Error('5.1.1 No such user'), { responseCode: 550 });
  const { app, smtp } = await start({
    onRcptTo: ({ address }, _, done) => void (meanwhile ? meanwhile().then(() => done(address.startsWith('dee@') ? gone : busy)) : done()),
  });
  await app.store.put('contact', { id: 'dee', emailCandidates: [{ address: 'd.holm@marsvik.example', deliverable: 'unknown' }] });
  await startSequence(app, ['ann', 'ben', 'cy', 'dee']);
  const ways: { [who: string]: () => Promise<unknown> } = {
    ann: () => app.api(unenrollContact, { contactId: 'ann', reason: 'manual' }),
    ben: () => app.use(sendQueue)._engPauseSequence({ type: 'contact', rec: { id: 'ben' } }),
    cy: () => Promise.resolve(),
    dee: () => app.api(unenrollContact, { contactId: 'dee', reason: 'manual' }),
  };
  for (const [who, stop] of Object.entries(ways)) {
    const [first] = await rowsOf(app, who);
    await app.store.patch('scheduled_email', first!.id, { dueAt: new Date(app.now() - 1000).toISOString() });
    meanwhile = stop;
    await pass(app);
    meanwhile = undefined;
    await pass(app);
  }
  expect(await Promise.all(Object.keys(ways).map(async (who) => (await statusesOf(app, who))[0]))).toEqual([
    'cancelled',
    'paused',
    'sent',
    'cancelled',
  ]);
  expect(smtp.deliveries.flatMap(({ to }) => to)).toEqual(['cy@marsvik.example']);
});

test('of two computers that run a copy of one install, the first alone sends a step; the other holds it for its user', async () => {
  await using world = await startWorld(features, ['me@quill.example', 'copy@quill.example']);
  const [app, copy] = world.installs;
  await startSequence(app, ['ann']);
  const { installId, appToken, userEmail, gmailEmail } = app.loadConfig();
  await copy.saveConfig({ installId, appToken, userEmail, gmailEmail });
  const before = world.smtp.deliveries.length;
  for (const table of ['contact', 'followup', 'sequence', 'scheduled_email'] as const)
    for (const row of app.store.getAll(table)) await copy.store.put(table, row as never);
  await Promise.all([sendStep(app, 1), sendStep(copy, 1)]);
  expect(world.smtp.deliveries.slice(before).map(({ to }) => to)).toEqual([['ann@marsvik.example']]);
  const firsts = await Promise.all([app, copy].map(async (one) => (await rowsOf(one, 'ann')).find(({ stepNum }) => stepNum === 1)));
  expect(firsts.map((row) => row?.status).toSorted()).toEqual(['paused', 'sent']);

  // Who resumes it there means it.
  const holder = firsts[0]?.status === 'paused' ? app : copy;
  await holder.store.patch('scheduled_email', firsts[0]!.id, { status: 'pending' });
  await pass(holder);
  expect(world.smtp.deliveries.slice(before)).toHaveLength(2);
});

test('a step whose person changes as its turn is asked for goes with the next pass', async () => {
  await using world = await startWorld(features, ['me@quill.example']);
  const [app] = world.installs;
  await startSequence(app, ['ann']);
  const before = world.smtp.deliveries.length;
  const service = app.use(transport);
  const { ask } = service;
  const asked = vi.spyOn(service, 'ask').mockImplementationOnce(async (...sent) => {
    const answer = await ask(...sent);
    await app.store.patch('contact', 'ann', { email: 'a.holm@marsvik.example' });
    return answer;
  });
  await sendStep(app, 1);
  await pass(app);
  expect(asked).toHaveBeenCalled();
  expect(world.smtp.deliveries.slice(before).map(({ to }) => to)).toEqual([['a.holm@marsvik.example']]);
});
