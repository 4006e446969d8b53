import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { updateStatus } from '#book/contacts/shared/contact-routes.ts';
import { startWorker } from '#book/imports/shared/run.ts';
import { askSelf } from '#core/server/own-route.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { inDays } from '#book/records/shared/calendar-day.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { features } from '#features.server.ts';
import { callAbTest, emailAnalytics, startAbTest } from '../shared/ab-test.ts';
import { emptyTokens, enrollAddress, enrollContacts, scheduleEmail, unenrollContact } from '../shared/enrolment.ts';
import { reflowSequence } from '../shared/plan.ts';
import { bulkScheduled, dueFollowUps, editScheduled, queueCounts, scheduledEmails, testFollowUp } from '../shared/queue-routes.ts';
import { _anchorSpreadMs, dayMs } from '../shared/schedule.ts';
import { heldPeople, removeSequence, storeSequence, type Step } from '../shared/sequence.ts';
import { queueWorker, sendQueue, statusEffects } from './door.ts';
import { rowsOf, sendStep, startSequence, statusesOf } from '../../../../tests/kit/outreach.ts';

let app: TestApp;
beforeEach(async () => void (app = await startTestApp(features)));
afterEach(() => app.close());

const hold = (id: string): Promise<number> => app.use(sendQueue)._engPauseSequence({ type: 'contact', rec: { id } });

test('a step that falls on a Saturday goes on Monday at the user’s hour, with the same spread in every sequence', async () => {
  await app.saveConfig({ sendSchedule: { tz: 'Europe/Oslo', sendHour: 9, skipWeekends: true } });
  app.now = () => Date.parse('2027-01-06T12:00Z');
  await startSequence(app, ['ann']);
  const other = await startSequence(app, []);
  await app.api(enrollContacts, { contactIds: ['ann'], sequenceId: other, force: true });
  const monday = new Date(Date.parse('2027-01-11T08:00Z') + _anchorSpreadMs('ann')).toISOString();
  expect((await app.store.find('scheduled_email', { stepNum: 2 })).map(({ dueAt }) => dueAt)).toEqual([monday, monday]);
});

test('what a sequence’s mails would leave out is known before anybody is enrolled', async () => {
  const sequenceId = await startSequence(app, []);
  await app.store.patch('followup', 'Fu-2', { body: '<p>{{FirstName}}, your offer: {{Renewal Date}} at {{Company}}.{{signature}}</p>' });
  await app.store.put('company', { id: 'oak', companyName: 'Oak' });
  await app.store.put('contact', { id: 'ann', email: 'ann@oak.example', companyId: 'oak', company: 'Oak' });
  await app.store.put('contact', { id: 'ben', email: 'ben@x.io' });
  const ask = () => app.api(emptyTokens, { sequenceId, contactIds: ['ann', 'ben'] });
  const renewal = { token: '{{Renewal Date}}', people: 2 };
  expect(await ask()).toEqual({ ok: true, people: 2, tokens: [renewal, { token: '{{Company}}', people: 1 }], untexted: 0, again: 0 });
  await app.store.patch('company', 'oak', { renewalDate: '2027-03-01' } as object);
  expect(await ask()).toMatchObject({ tokens: [{ ...renewal, people: 1 }, {}] });
});

test('whom a sequence has written to before is known before they are enrolled again', async () => {
  const sequenceId = await startSequence(app, ['ann', 'ben']);
  const ask = () => app.api(emptyTokens, { sequenceId, contactIds: ['ann', 'ben'] });
  expect(await ask()).toMatchObject({ again: 0 });
  const [first] = await app.store.find('scheduled_email', { contactId: 'ann', stepNum: 1 });
  await app.store.patch('scheduled_email', first!.id, { status: 'sent' });
  expect(await ask()).toMatchObject({ people: 2, again: 1 });
});

test('whom a sequence’s texts would pass over is known before anybody is enrolled', async () => {
  const sequenceId = await startSequence(app, [], { steps: [{ stepNum: 1, channel: 'text', textBody: 'Hello' }] });
  const [phone, textConsent] = ['(503) 555-0101', 'yes'];
  const people = { ann: { phone, textConsent }, ben: { phone }, cy: { textConsent }, di: { phone, textConsent, textOptOut: true } };
  for (const [id, more] of Object.entries(people)) await app.store.put('contact', { id, email: `${id}@x.io`, ...more });
  expect(await app.api(emptyTokens, { sequenceId, contactIds: Object.keys(people) })).toMatchObject({ people: 4, untexted: 3 });
});

test('nobody is enrolled twice, or against their wish', async () => {
  const sequenceId = await startSequence(app, []);
  const unwilling = { ben: { status: 'Opted out' }, cy: { callBooked: 'Yes' }, ed: { status: 'replied' } };
  const people = { ann: {}, ...unwilling, di: { email: '' }, fay: { email: 'n/a' } };
  for (const [id, more] of Object.entries(people)) await app.store.put('contact', { id, email: `${id}@x.io`, ...more });
  const press = () => app.api(enrollContacts, { contactIds: ['ann', 'ben', 'cy', 'di', 'fay'], sequenceId, force: true });
  expect(await Promise.all([press(), press()])).toMatchObject([
    { enrolled: 1, blocked: 4 },
    { enrolled: 0, blocked: 5 },
  ]);
  expect(await app.api(enrollAddress, { email: '\ufeffED@x.io\u00a0', sequence: sequenceId })).toMatchObject({
    ok: false,
    blocked: [{ reason: 'replied' }],
  });
  expect(await app.api(enrollContacts, { contactIds: ['ed'], sequenceId: 'gone' })).toMatchObject({ ok: false });
});

test('whom a colleague’s sequence still writes to is held back until its last mail', async () => {
  const sequenceId = await startSequence(app, []);
  await app.store.put('contact', { id: 'ann', email: 'ann@x.io' });
  const sentAt = new Date(app.now()).toISOString();
  const theirs = { syncedFromInstall: 'inst_ben', sequenceId: 'theirs', contactId: 'ann', status: 'sent', sentAt, totalSteps: 2 };
  const enrolled = async (stepNum: number): Promise<unknown> => {
    await app.store.put('email_send', { id: `Mail-${stepNum}`, ...theirs, stepNum });
    return app.api(enrollContacts, { contactIds: ['ann'], sequenceId });
  };
  expect([await enrolled(1), await enrolled(2)]).toMatchObject([{ enrolled: 0 }, { enrolled: 1 }]);
});

test('of two colleagues who enrol one person in the same hour, the one whose first mail left first goes on', async () => {
  await startSequence(app, ['ann', 'ben']);
  await sendStep(app, 1);
  const theirs = { syncedFromInstall: 'inst_ben', sequenceId: 'theirs', status: 'sent', stepNum: 1, totalSteps: 2 };
  const sentAt = (agoMs: number): string => new Date(app.now() - agoMs).toISOString();
  await app.store.put('email_send', { id: 'Mail-a', ...theirs, contactId: 'ann', sentAt: sentAt(60_000) });
  await app.store.put('email_send', { id: 'Mail-b', ...theirs, contactId: 'ben', sentAt: sentAt(-60_000) });
  await sendStep(app, 2);
  expect([await statusesOf(app, 'ann'), await statusesOf(app, 'ben')]).toEqual([
    ['sent', 'cancelled', 'cancelled'],
    ['sent', 'sent', 'pending'],
  ]);
  expect(app.store.get('contact', 'ann')?.currentSequence).toBe('');
});

test('unenrolling and deleting cancel held mails too, and an opt-out stays one', async () => {
  const id = await startSequence(app, ['ann', 'ben', 'cy']);
  await Promise.all([hold('ann'), hold('ben'), app.store.patch('contact', 'cy', { status: 'opt-out' })]);
  await expect.poll(() => statusesOf(app, 'cy')).toEqual(['cancelled', 'cancelled', 'cancelled']);
  expect(await app.api(heldPeople, {})).toEqual({ ok: true, contactIds: ['ann', 'ben'] });
  for (const contactId of ['ann', 'cy']) await app.api(unenrollContact, { contactId, reason: 'manual' });
  expect(await app.api(unenrollContact, { contactId: 'ann', reason: 'manual' })).toEqual({ ok: true, cancelled: 0, wasIn: false });
  await app.api(removeSequence, { id });
  expect(new Set((await app.store.find('scheduled_email')).map(({ cancelReason }) => cancelReason))).toEqual(
    new Set(['manual', 'sequence deleted', 'opt-out']),
  );
  expect(['ann', 'ben', 'cy'].map((one) => app.store.get('contact', one))).toMatchObject([
    { status: 'unenrolled', currentSequence: '' },
    { currentSequence: '' },
    { status: 'opt-out' },
  ]);
});

test('who was taken out of a sequence and is enrolled again no longer shows as stopped', async () => {
  const sequenceId = await startSequence(app, ['ann', 'ben']);
  await app.api(unenrollContact, { contactId: 'ann', reason: 'manual' });
  await app.api(updateStatus, { email: '', contactId: 'ben', status: 'stopped' });
  expect(await app.api(enrollContacts, { contactIds: ['ann', 'ben'], sequenceId })).toMatchObject({ enrolled: 2 });
  expect(['ann', 'ben'].map((id) => app.store.get('contact', id)?.status)).toEqual(['active', 'active']);
});

test('a follow-up that was written by hand outlives the sequence that its person is taken out of', async () => {
  await startSequence(app, ['ann']);
  await app.api(scheduleEmail, { contactId: 'ann', inlineBody: 'The offer', dueAt: '2100-01-01' });
  expect(await app.api(unenrollContact, { contactId: 'ann', reason: 'manual' })).toMatchObject({ cancelled: 3 });
  expect(await statusesOf(app, 'ann')).toEqual(['cancelled', 'cancelled', 'cancelled', 'pending']);
});

test('a person’s hold holds their mails and lets them go on; an answer meanwhile holds them for good', async () => {
  await startSequence(app, ['ann', 'ben']);
  const say = async (status: string): Promise<void> => {
    for (const id of ['ann', 'ben']) await app.api(updateStatus, { email: '', contactId: id, status });
  };
  await say('paused');
  expect(new Set(await statusesOf(app, 'ann'))).toEqual(new Set(['paused']));
  await app.api(enrollContacts, { contactIds: ['ann'], sequenceId: await startSequence(app, []), force: true });
  expect(new Set(await statusesOf(app, 'ann'))).toEqual(new Set(['paused']));
  await app.use(sendQueue)._engPauseSequence({ type: 'contact', rec: { id: 'ben' } }, 'replied');
  await say('');
  expect([new Set(await statusesOf(app, 'ann')), new Set(await statusesOf(app, 'ben'))]).toEqual([
    new Set(['pending']),
    new Set(['paused']),
  ]);
});

test('of a hold and its end within one moment the later one counts, also for who is enrolled in it', async () => {
  const sequenceId = await startSequence(app, ['ann']);
  const say = (id: string, status: string): unknown => app.store.patch('contact', id, { status });
  await say('ann', 'paused');
  await app.use(statusEffects).after('ann');
  for (const { id } of await rowsOf(app, 'ann')) await app.store.patch('scheduled_email', id, { dueAt: '2026-01-05T09:00:00.000Z' });
  await Promise.all([say('ann', 'active'), say('ann', 'paused')]);
  await app.use(statusEffects).after('ann');
  await expect.poll(() => statusesOf(app, 'ann')).toEqual(['paused', 'paused', 'paused']);

  await app.store.put('contact', { id: 'ben', email: 'ben@x.io' });
  const enrolled = app.api(enrollContacts, { contactIds: ['ben'], sequenceId });
  // Just as it is asked whether he may be written to.
  const { find } = app.store;
  app.store.find = ((table: 'email_send', by: object) => {
    if (table === 'email_send') void say('ben', 'paused');
    return find(table, by);
  }) as typeof find;
  await enrolled;
  app.store.find = find;
  expect(await statusesOf(app, 'ben')).toEqual(['paused', 'paused', 'paused']);
});

test('of two who are merged in a sequence nobody gets a step twice, and what waits for a deleted person ends', async () => {
  await startSequence(app, ['anna-holm1', 'anna-holm2', 'ben']);
  await sendStep(app, 1);
  const going = async (id: string): Promise<unknown> =>
    (await rowsOf(app, id)).filter(({ status }) => status === 'pending').map(({ stepNum }) => stepNum);
  // One of the two is a step ahead.
  const second = (await rowsOf(app, 'anna-holm2')).find(({ stepNum }) => stepNum === 2);
  await app.store.patch('scheduled_email', second!.id, { status: 'sent' });
  await app.api(dupesMerge, { type: 'contact', keepId: 'anna-holm1', mergeIds: ['anna-holm2'] });
  await expect.poll(() => going('anna-holm1')).toEqual([3]);
  // Nor does a merge put anybody into two sequences.
  await startSequence(app, ['anna-holm3'], { name: 'Warm rooms' });
  await app.api(dupesMerge, { type: 'contact', keepId: 'anna-holm3', mergeIds: ['anna-holm1'] });
  await expect.poll(() => going('anna-holm3')).toEqual([3]);
  await app.store.remove('contact', 'ben');
  await expect.poll(() => going('ben')).toEqual([]);
});

test('whoever answered under one of two names is sent nothing more under the other', async () => {
  await startSequence(app, ['eva-holm1', 'eva-holm2']);
  await app.use(sendQueue)._engPauseSequence({ type: 'contact', rec: { id: 'eva-holm2' } }, 'replied');
  await app.api(dupesMerge, { type: 'contact', keepId: 'eva-holm1', mergeIds: ['eva-holm2'] });
  await expect
    .poll(async () => (await statusesOf(app, 'eva-holm1')).toSorted())
    .toEqual(['cancelled', 'cancelled', 'cancelled', 'paused', 'paused', 'paused']);
});

test('an answer also holds the other sequence in which the person was under their other name, but none that began later', async () => {
  for (const [answering, other, later] of [
    ['ida-holm1', 'ida-holm2', false],
    ['liv-holm1', 'liv-holm2', true],
  ] as const) {
    const began = app.now();
    await startSequence(app, [answering]);
    if (!later) await startSequence(app, [other]);
    app.now = () => began + 60_000;
    await app.use(sendQueue)._engPauseSequence({ type: 'contact', rec: { id: answering } }, 'replied');
    app.now = () => began + 120_000;
    if (later) await startSequence(app, [other]);
    await sendStep(app, 1);
    await app.api(dupesMerge, { type: 'contact', keepId: answering, mergeIds: [other] });
    const then = later ? 'pending' : 'paused';
    await expect.poll(async () => (await statusesOf(app, answering)).slice(3)).toEqual(['sent', then, then]);
  }
});

test('of two leads who are merged, a guest who answered in a sequence still gets the mails of their event', async () => {
  const ids = ['lead-eva1', 'lead-eva2'];
  for (const id of ids) await app.store.put('lead', { id, name: 'Eva Holm', email: `${id}@x.io` });
  const row = { status: 'pending', stepNum: 1, dueAt: '2999-01-01T08:00:00.000Z', enrolledAt: '2020-01-01T08:00:00.000Z' };
  for (const [sequenceId, contactId, more] of [
    ['Seq-cold', ids[0], {}],
    ['Seq-event', ids[1], { eventId: 'dinner' }],
    ['Seq-warm', ids[1], { sentAt: '2020-01-02T08:00:00.000Z' }],
  ] as const)
    await app.store.put('scheduled_email', { ...row, id: sequenceId, sequenceId, contactId, ...more });
  await app.store.put('sequence', { id: 'Seq-event', name: 'Dinner', eventId: 'dinner' });
  await app.use(sendQueue)._engPauseSequence({ type: 'lead', rec: { id: ids[0]! } }, 'replied');
  await app.api(dupesMerge, { type: 'lead', keepId: ids[0]!, mergeIds: [ids[1]!] });
  await expect.poll(() => statusesOf(app, ids[0]!)).toEqual(['cancelled', 'pending', 'paused']);
});

test('a save keeps of a step only what belongs to it', async () => {
  const steps = [
    { waitDays: 'abc' },
    { waitDays: 120, more: 1 },
    { waitDays: 2.6 },
    { waitDays: 4, anchor: 'event_day_of' },
    { channel: 'linkedin', liKind: 'invite' },
    { channel: 'text', textBody: 'x'.repeat(500) },
  ];
  const { sequence } = await askSelf(app, storeSequence, { name: ' A ', steps: steps as Step[] });
  const kept = [
    {},
    { waitDays: 90 },
    { waitDays: 3 },
    { anchor: 'event_day_of' },
    { channel: 'linkedin', liKind: 'connect' },
    { channel: 'text', textBody: 'x'.repeat(480) },
  ];
  expect(sequence.steps).toEqual(kept.map((step, at) => ({ stepNum: at + 1, followupId: '', ...step })));
});

test('a LinkedIn step that becomes a message is one for those who are enrolled, too', async () => {
  const steps = (liKind: 'connect' | 'message'): Step[] => [{ stepNum: 1, followupId: '', channel: 'linkedin', liKind }];
  const id = await startSequence(app, ['ann'], { steps: steps('connect') });
  await app.api(storeSequence, { id, name: 'Cold rooms', steps: steps('message') });
  expect(await rowsOf(app, 'ann')).toMatchObject([{ liKind: 'message' }]);
});

test('after an edit nobody gets a step twice, also one that the cloud holds', async () => {
  const id = await startSequence(app, ['ann', 'ben']);
  await sendStep(app, 1);
  const [, handed] = await rowsOf(app, 'ben');
  await app.store.patch('scheduled_email', handed!.id, { status: 'handed' });
  await app.api(storeSequence, {
    id,
    name: 'Shorter',
    steps: [
      { stepNum: 1, followupId: 'Fu-1' },
      { stepNum: 2, followupId: 'Fu-3', waitDays: 10 },
    ],
  });
  expect(await app.api(reflowSequence, { id })).toEqual({ ok: true, people: 2, moved: 1, added: 0, cancelled: 2, cut: 0 });
  const [first, second] = await rowsOf(app, 'ann');
  expect(second).toMatchObject({ followupId: 'Fu-3', totalSteps: 2, sequenceName: 'Shorter' });
  expect(Date.parse(second!.dueAt!)).toBe(inDays(10, Date.parse(first!.sentAt!)) + _anchorSpreadMs('ann'));
  expect(await statusesOf(app, 'ben')).toEqual(['sent', 'handed', 'cancelled']);

  await hold('ann');
  await app.api(storeSequence, { id, name: 'Longer', steps: [1, 3, 2].map((n, at) => ({ stepNum: at + 1, followupId: `Fu-${n}` })) });
  expect(await app.api(reflowSequence, { id })).toMatchObject({ people: 1, added: 1 });
  expect(await statusesOf(app, 'ann')).toEqual(['sent', 'paused', 'cancelled', 'paused']);
});

test('a step that is added at the end moves nobody’s next one, though the last left minutes after its time', async () => {
  const id = await startSequence(app, ['ann']);
  const began = app.now();
  app.now = () => began + 9 * 60_000;
  await app.use(queueWorker).processScheduledEmails();
  await app.api(storeSequence, { id, name: 'Longer', steps: [1, 2, 3, 1].map((n, at) => ({ stepNum: at + 1, followupId: `Fu-${n}` })) });
  expect(await app.api(reflowSequence, { id })).toEqual({ ok: true, people: 1, moved: 0, added: 1, cancelled: 0, cut: 0 });
});

test('an edit brings back no step that went ahead of its turn, or that the user called off', async () => {
  const id = await startSequence(app, ['ann', 'ben']);
  await sendStep(app, 1);
  const [, , third] = await rowsOf(app, 'ann');
  await app.store.patch('scheduled_email', third!.id, { status: 'sent', sentAt: new Date().toISOString() });
  const [, second] = await rowsOf(app, 'ben');
  await app.api(bulkScheduled, { ids: [second!.id], action: 'cancel' });
  const steps = [1, 2, 3].map((n) => ({ stepNum: n, followupId: `Fu-${n}`, waitDays: 9 }));
  await app.api(storeSequence, { id, name: 'Slower', steps });
  await app.api(reflowSequence, { id });
  const waiting = async (who: string): Promise<unknown[]> =>
    (await rowsOf(app, who)).flatMap(({ status, followupId }) => (status === 'pending' ? followupId : []));
  expect([await waiting('ann'), await waiting('ben')]).toEqual([['Fu-2'], ['Fu-3']]);
});

test('a step that is put before one that a person had comes too late for them', async () => {
  const id = await startSequence(app, ['ann', 'ben']);
  await sendStep(app, 1);
  for (const { id: second } of (await rowsOf(app, 'ann')).slice(1, 2)) await app.store.patch('scheduled_email', second, { status: 'sent' });
  await app.store.put('followup', { id: 'Fu-4', name: 'Mail 4', subject: 'Did my first mail reach you?', body: 'Hello' });
  await app.api(storeSequence, {
    id,
    name: 'Cold rooms',
    steps: [1, 4, 2, 3].map((n, at) => ({ stepNum: at + 1, followupId: `Fu-${n}` })),
  });
  await app.api(reflowSequence, { id });
  const waiting = async (who: string): Promise<unknown[]> =>
    (await rowsOf(app, who))
      .toSorted((a, b) => a.dueAt!.localeCompare(b.dueAt!))
      .flatMap(({ status, followupId }) => (status === 'pending' ? followupId : []));
  expect([await waiting('ann'), await waiting('ben')]).toEqual([['Fu-3'], ['Fu-4', 'Fu-2', 'Fu-3']]);
});

test('an edit during a test sends nobody the same step again, whichever of its mails they had', async () => {
  const id = await startSequence(app, ['ann', 'ben']);
  await app.store.put('followup', { id: 'Fu-4', name: 'Mail 4', subject: 'Another hello', body: 'Hello' });
  await sendStep(app, 1);
  await app.api(startAbTest, { seqId: id, stepNum: 2, challengers: ['Fu-4'] });
  await sendStep(app, 2);
  // The tested step goes behind one that both still wait for.
  const [first, tested, last] = app.store.get('sequence', id)!.steps!;
  const steps = [first!, last!, tested!].map((step, at) => ({ ...step, stepNum: at + 1 }));
  await app.api(storeSequence, { id, name: 'Cold rooms', steps });
  await app.api(reflowSequence, { id });
  const rows = await app.store.find('scheduled_email', { status: 'pending' });
  expect(rows.map(({ contactId, followupId }) => `${contactId} ${followupId}`).toSorted()).toEqual(['ann Fu-3', 'ben Fu-3']);
});

test('a test alternates by person, and its winner goes to those who still wait', async () => {
  const seqId = await startSequence(app, ['ann', 'ben', 'cy', 'di']);
  expect(await app.api(startAbTest, { seqId, stepNum: 1, challengers: 'Fu-1' })).toMatchObject({ error: 'nothing to test against' });
  await app.api(startAbTest, { seqId, stepNum: 1, challengers: ['Fu-3'] });
  const steps = structuredClone(app.store.get('sequence', seqId)!.steps!);
  await hold('di');
  await sendStep(app, 1);
  expect((await app.store.find('email_send')).map(({ arm, subject }) => `${arm} ${subject}`).toSorted()).toEqual([
    expect.stringMatching(/^A Hello 1/),
    expect.stringMatching(/^A Hello 1/),
    expect.stringMatching(/^B Hello 3/),
  ]);
  const sends = await app.store.find('email_send');
  for (const { id } of sends) await app.store.patch('email_send', id, { status: 'sent' });
  // Without tracking, nobody knows who opened them: that is no draw.
  const text = expect.stringContaining('No tracked mail') as string;
  expect(await app.api(emailAnalytics, { days: 365 })).toMatchObject({ abTests: [{ total: 0, verdict: { text } }] });
  for (const { id } of sends) await app.store.patch('email_send', id, { trackId: `track-${id}` });
  expect(await app.api(emailAnalytics, { days: 365 })).toMatchObject({
    abTests: [{ total: 3, arms: [{ n: 2 }, { n: 1, name: 'Mail 3' }], verdict: { kind: 'too_early' } }],
  });
  expect(await app.api(callAbTest, { seqId, stepNum: 1, winner: 'b' })).toMatchObject({
    followupId: 'Fu-3',
    ab: { winner: 'B', loser: ['Fu-1'] },
  });
  expect((await rowsOf(app, 'di'))[0]).toMatchObject({ followupId: 'Fu-3', followupName: 'Mail 3' });
  // An editor that was open all the while.
  const { sequence } = await askSelf(app, storeSequence, {
    id: seqId,
    name: 'Slower',
    steps: steps.map((step) => ({ ...step, waitDays: 9 })),
  });
  expect(sequence.steps![0]).toMatchObject({ followupId: 'Fu-3', waitDays: 9, ab: { status: 'called' } });
});

test('a template that is deleted while it is tested is sent to nobody', async () => {
  const seqId = await startSequence(app, ['ann', 'ben']);
  await app.api(startAbTest, { seqId, stepNum: 1, challengers: ['Fu-3'] });
  await app.store.remove('followup', 'Fu-3');
  await sendStep(app, 1);
  expect((await app.store.find('email_send')).map(({ arm }) => arm)).toEqual(['A', 'A']);
  expect(await app.api(callAbTest, { seqId, stepNum: 1, winner: 'B' })).toMatchObject({ error: 'template Fu-3 is gone' });
});

test('the queue’s actions change what they may, and say why not of the rest', async () => {
  await startSequence(app, ['ann']);
  const [one, two, three] = (await rowsOf(app, 'ann')).map(({ id }) => id) as [string, string, string];
  for (const id of [one, two]) await app.api(editScheduled, { id, dueAt: '2020-01-01T10:00Z' });
  await hold('ann');
  expect(await app.api(queueCounts, {})).toMatchObject({ pending: 0, paused: 3 });
  const { results } = await askSelf(app, bulkScheduled, { ids: [one, two, three, 'gone'], action: 'resume' });
  expect(results).toEqual([
    { ok: true, newDueAt: expect.any(String) },
    { ok: true, newDueAt: expect.any(String) },
    { ok: true },
    { ok: false, error: expect.any(String) },
  ]);
  expect(Date.parse(results[1]!.newDueAt!)).toBe(inDays(1, Date.parse(results[0]!.newDueAt!)));
  await app.api(bulkScheduled, { ids: [one], action: 'cancel' });
  expect(await app.api(bulkScheduled, { ids: [one, two], action: 'reschedule', addDays: -2 })).toMatchObject({ succeeded: 1, failed: 1 });
  expect(await app.api(editScheduled, { id: one, dueAt: '2030-01-01' })).toMatchObject({ ok: false });
  expect(await app.api(scheduledEmails, { status: 'pending' })).toMatchObject({
    scheduled: [{ id: two }, { id: three }],
    names: { ann: 'ann Holm' },
  });
  expect(await app.api(queueCounts, {})).toMatchObject({ pending: 2 });
  expect(app.store.get('contact', 'ann')?.currentSequence).toBeTruthy();
  await app.api(bulkScheduled, { ids: [two, three], action: 'cancel' });
  expect(app.store.get('contact', 'ann')?.currentSequence).toBe('');
});

test('the window that changes the queue is named in the notice of it, so that its own doing is no news to it', async () => {
  await startSequence(app, ['ann']);
  const told: unknown[] = [];
  app.broadcast = (event) => void told.push(event);
  const [row] = await rowsOf(app, 'ann');
  await expect.poll(() => told).toMatchObject([{ tables: { scheduled_email: 3 } }]);
  const body = JSON.stringify({ id: row!.id, dueAt: '2030-01-01' });
  await app.request(editScheduled.path, { method: 'POST', headers: { 'x-zv-window': 'one' }, body });
  await expect.poll(() => told[1]).toMatchObject({ by: { scheduled_email: 'one' } });
});

test('today’s steps that are pushed out by some days pass a weekend on which the user sends nothing', async () => {
  await app.saveConfig({ sendSchedule: { tz: 'Europe/Oslo', sendHour: 9, skipWeekends: true } });
  await startSequence(app, ['ann']);
  const [{ id } = { id: '' }] = await rowsOf(app, 'ann');
  // A Tuesday.
  await app.api(editScheduled, { id, dueAt: '2027-01-26T08:10:00Z' });
  const push = async (addDays: number): Promise<unknown> =>
    (await askSelf(app, bulkScheduled, { ids: [id], action: 'reschedule', addDays })).results[0]?.newDueAt;
  expect([await push(4), await push(2)]).toEqual(['2027-02-01T08:10:00.000Z', '2027-02-03T08:10:00.000Z']);
});

test('an edit of a sequence brings back no step that the user put off, and what follows it stays behind it', async () => {
  app.now = () => Date.parse('2027-01-04T09:00Z');
  const id = await startSequence(app, ['ann']);
  await sendStep(app, 1);
  const [, second] = await rowsOf(app, 'ann');
  await app.api(bulkScheduled, { ids: [second!.id], action: 'reschedule', addDays: 7 });
  const daysOf = async (): Promise<string[]> => (await rowsOf(app, 'ann')).map(({ dueAt = '' }) => dueAt.slice(8, 10));
  expect(await daysOf()).toEqual(['04', '14', '17']);
  const steps = [1, 3, 2].map((n, at) => ({ stepNum: at + 1, followupId: `Fu-${n}` }));
  await app.api(storeSequence, { id, name: 'Cold rooms', steps });
  await app.api(reflowSequence, { id });
  expect(await daysOf()).toEqual(['04', '14', '17']);
});

test.each(['person', 'mail'])('who goes on after a hold, by %s, gets their steps as far apart as they were planned', async (by) => {
  app.now = () => Date.parse('2027-01-04T09:00Z');
  const steps = [1, 2, 7, 5].map((waitDays, at) => ({ stepNum: at + 1, followupId: 'Fu-1', waitDays }));
  await startSequence(app, ['ann'], { steps });
  await sendStep(app, 1);
  const daysOf = async (): Promise<string[]> => (await rowsOf(app, 'ann')).map(({ dueAt = '' }) => dueAt.slice(8, 10));
  expect(await daysOf()).toEqual(['04', '06', '13', '18']);
  const holdThem = (status: string): Promise<unknown> => app.api(updateStatus, { email: '', contactId: 'ann', status });
  await holdThem('paused');
  app.now = () => Date.parse('2027-01-14T09:00Z');
  if (by === 'person') await holdThem('active');
  else for (const { id } of (await rowsOf(app, 'ann')).slice(1)) await app.api(bulkScheduled, { ids: [id], action: 'resume' });
  expect([await daysOf(), await statusesOf(app, 'ann')]).toEqual([
    ['04', '14', '21', '26'],
    ['sent', 'pending', 'pending', 'pending'],
  ]);
});

test('whoever holds the queue gets it again only once a mail or a name in it has changed', async () => {
  await startSequence(app, ['ann']);
  const read = async (tag = ''): Promise<[status: number, tag: string]> => {
    const answer = await app.request(scheduledEmails.path, { headers: { 'if-none-match': tag } });
    return [answer.status, answer.headers.get('etag') ?? ''];
  };
  const [, tag] = await read();
  expect(await read(tag)).toEqual([304, tag]);
  await app.store.patch('contact', 'ann', { name: 'Ann Berg' });
  const [status, next] = await read(tag);
  expect([status, next === tag]).toEqual([200, false]);
  await app.api(bulkScheduled, { ids: (await rowsOf(app, 'ann')).map(({ id }) => id), action: 'cancel' });
  expect((await read(next))[0]).toBe(200);
});

test('without a mailbox a due mail becomes a draft, which can be put back; the next step waits its days from there', async () => {
  app.now = () => Date.parse('2027-01-04T09:00Z');
  await startSequence(app, ['ann']);
  await sendStep(app, 1);
  const [{ id, emlPath = '', sendId = '' } = { id: '' }] = await rowsOf(app, 'ann');
  expect([existsSync(join(app.dataDir, emlPath)), app.store.get('email_send', sendId)?.status]).toEqual([true, 'generated']);
  const later = app.now() + 3 * dayMs;
  app.now = () => later;
  expect(await app.api(bulkScheduled, { ids: [id], action: 'requeue' })).toMatchObject({ succeeded: 1 });
  const [, second] = await rowsOf(app, 'ann');
  expect(Math.round((Date.parse(second!.dueAt!) - later) / dayMs)).toBe(3);
  expect([existsSync(join(app.dataDir, emlPath.replace('out/', 'out/superseded/'))), app.store.get('email_send', sendId)?.status]).toEqual([
    true,
    'superseded',
  ]);
  await expect.poll(() => app.store.get('scheduled_email', id)?.emlPath).toMatch(/\.eml$/);
});

test('today’s follow-ups are listed and can be sent at once; a template can be tried', async () => {
  await startSequence(app, []);
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', accountOwner: 'Bo' });
  for (const id of ['ann', 'ben']) await app.store.put('contact', { id, firstName: id, email: `${id}@x.io`, companyId: 'harlow' });
  app.now = () => new Date(2027, 0, 6, 8).getTime();
  for (const [contactId, day] of [
    ['ben', 4],
    ['ann', 6],
    ['ann', 7],
  ] as const)
    await app.api(scheduleEmail, { contactId, followupId: 'Fu-1', dueAt: new Date(2027, 0, day, 15).toISOString() });
  const { due, days, overdue } = await askSelf(app, dueFollowUps, {});
  expect(due).toMatchObject([{ nextType: 'Mail 1', nam: 'Bo' }]);
  expect([days.map(({ count }) => count), overdue.length]).toEqual([[1, 1, 0, 0, 0, 0, 0], 1]);
  await app.api(startWorker, { mode: 'followups' });
  await expect.poll(() => statusesOf(app, 'ann'), { timeout: 60_000 }).toEqual(['sent', 'pending']);
  expect(await statusesOf(app, 'ben')).toEqual(['sent']);
  expect(await app.api(testFollowUp, { followupId: 'Fu-2', vars: { FirstName: 'Test', Email: 't@example.com' } })).toMatchObject({
    file: expect.stringContaining('Hello 2, Test'),
  });
});
