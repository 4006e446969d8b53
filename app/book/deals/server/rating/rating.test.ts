import { expect, test } from 'vitest';
import { assistant, type Asked, type Said } from '#ai/models/server/door.ts';
import { provide } from '#core/server/feature.ts';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { createDeal, endContract } from '../../shared/deal-routes.ts';
import { dealRating, extractSummary, logMeetings, saveSummary, unloggedMeetings } from '../../shared/rating-routes.ts';
import { worthOf } from '../../shared/money.ts';
import { choiceFields } from '../../shared/summary-fields.ts';
import { cleanCompetition, parse } from '../summary/pull-summary.ts';
import { inDays, localDay } from '#book/records/shared/calendar-day.ts';
import type { AnyMail } from '#mail/mailbox/shared/message.ts';
import { reviewIdOf } from '../../shared/close-reason.ts';
import { scanMail } from '../closed/mail-scan.ts';
import { rebuild } from '../closed/review.ts';
import { deals as dealsService } from '../door.ts';
import { _dealSummaryScore, _meetingMomentum, type MeetingSignals } from './factors.ts';

test.each([
  [{ budget: 'Confirmed', champion: 'None' }, [0.5, 2, 0]],
  [{ budget: 'Confirmed', need: 'Vague', risks: 'Price' }, [0.665, 2, 0]],
  [{ riskLevel: 'High', budget: 'Plenty' }, [null, 0, 0.22]],
  [{}, [null, 0, 0]],
])('the summary %o scores %o', (summary, [score, count, penalty]) => {
  expect(_dealSummaryScore(summary as {})).toEqual({ qualScore: score, qualCount: count, riskPenalty: penalty });
});

test.each<[MeetingSignals, number]>([
  [{}, 0.08],
  [{ meetingCount: 1, daysSinceLast: 10 }, 0.67],
  [{ meetingCount: 1, daysSinceLast: 10, upcomingCount: 1, daysToNext: 3 }, 0.7525],
  [{ upcomingCount: 1 }, 0.295],
])('meetings %o give a momentum of %f', (signals, momentum) => expect(_meetingMomentum(signals)).toBeCloseTo(momentum, 6));

test.each([
  ['No competitors were mentioned.', ''],
  ['- None', ''],
  ['Not mentioned in the notes', ''],
  ['N/A', ''],
  ['Varden. - Ostrell (from the account brief)', '- Varden'],
  ['Varden, on price', 'Varden, on price'],
  ['* Varden\n* Ostrell', '- Varden\n- Ostrell'],
  ['• Varden\n• Ostrell', '- Varden\n- Ostrell'],
  ['Noneya Sensors', 'Noneya Sensors'],
])('competition said as "%s" is kept as "%s"', (said, kept) => expect(cleanCompetition(said)).toBe(kept));

test('an AI’s summary is read into lines and the choices there are', () => {
  const said =
    'Here: {"risks": ["- Price", "Time"], "nextSteps": [{"step": "Send the quote", "owner": "Sam"}], "budget": "confirmed", "need": "Huge", "why": {"budget": "They said so", "need": "x"}, "asOf": "last week"}';
  expect(parse(said, choiceFields)).toMatchObject({
    risks: '- Price\n- Time',
    nextSteps: '- Send the quote (Sam)',
    budget: 'Confirmed',
    need: '',
    why: { budget: 'They said so' },
    asOf: '',
  });
  expect(parse('I can not tell', choiceFields)).toBeNull();
});

test('an account is worth what won deals bring in a year, until their contract ends or is renewed', () => {
  const deals = [
    { id: '1', stage: 'Closed Won', amount: '$12,000', termMonths: 36, product: 'Loggers, Alarm' },
    { id: '2', stage: 'Closed Won', amount: 5000, contractEndDate: '2026-12-01', product: 'Loggers' },
    { id: '3', stage: 'Proposal', amount: 700 },
    { id: '4', stage: 'Closed Lost', amount: 900 },
    { id: 'proposed by an AI', stage: 'Proposal', amount: 52_000, _pendingConfirm: true },
  ];
  expect(worthOf(deals, '2026-12-26')).toEqual({
    won: 12_000,
    open: 700,
    byProduct: [
      ['Loggers', 6000],
      ['Alarm', 6000],
    ],
  });
  expect(worthOf(deals, '2026-11-30').won).toBe(17_000);
  const renewal = {
    id: '5',
    stage: 'Closed Won',
    amount: 15_000,
    businessType: 'Renewal',
    product: 'loggers, alarm',
    closeDate: '2026-12-20',
  };
  expect(worthOf([...deals, renewal], '2026-12-26').won).toBe(15_000);
  // Few fill in the kind of a deal whose name says it.
  const named = { ...renewal, name: 'Renewal 2027', businessType: '' };
  expect(worthOf([...deals, named], '2026-12-26').won).toBe(15_000);
  expect(worthOf([...deals, { ...named, businessType: 'Add-on' }], '2026-12-26').won).toBe(27_000);
});

test('a deal’s summary is kept with its rating, filled in by an AI from what is on file, and a contract is ended once it was won', async () => {
  const asked: Asked[] = [];
  const answers = {
    services: [
      provide(assistant, () => ({
        answer: (question: Asked): Said => (asked.push(question), { ok: true, text: '{"champion": "Strong"}' }),
      })),
    ],
  };
  const app = await startTestApp([...features, answers]);
  await app.store.put('company', { id: 'c1', companyName: 'Marsvik' });
  await app.store.put('opportunity', { id: 'o1', name: 'Loggers', companyId: 'c1', stage: 'Proposal', dealSummary: { need: 'Clear' } });
  expect(await app.api(extractSummary, { oppId: 'o1' })).toMatchObject({ ok: false });
  await app.store.put('note', { id: 'n1', entityType: 'opportunity', entityId: 'o1', text: 'Dana pushes for it' });
  // Another deal of the same account has its own story.
  await app.store.put('opportunity', { id: 'o2', name: 'Alarms', companyId: 'c1', stage: 'Prospecting' });
  await app.store.put('note', { id: 'n2', entityType: 'opportunity', entityId: 'o2', text: 'No budget. The NDA is signed.' });
  expect(await app.api(dealRating, { oppId: 'o1' })).toMatchObject({ ms: { nda: false } });
  expect(await app.api(dealRating, { oppId: 'o2' })).toMatchObject({ ms: { nda: true } });
  expect(await app.api(extractSummary, { oppId: 'o1' })).toMatchObject({
    ok: true,
    extracted: { champion: 'Strong' },
    counts: { notes: 1, activities: 0, documents: 0 },
  });
  expect(asked[0]?.text).toContain('Dana pushes for it');

  const rated = await app.api(saveSummary, { oppId: 'o1', summary: { champion: 'Strong', riskLevel: 'Low', other: 'x' } });
  expect(rated).toMatchObject({ ok: true, riskPenalty: 4 });
  expect(app.store.get('opportunity', 'o1')).toMatchObject({
    dealSummary: { need: 'Clear', champion: 'Strong', riskLevel: 'Low' },
    dealScore: (rated as { score: number }).score,
  });
  expect(await app.api(saveSummary, { oppId: 'o1', summary: { champion: 'Bold' } })).toMatchObject({ ok: false });

  expect(await app.api(endContract, { action: 'cancel-contract', oppId: 'o1', endDate: '2026-12-26' })).toMatchObject({ ok: false });
  await app.store.patch('opportunity', 'o1', { stage: 'Closed Won' });
  const renewal = await app.api(createDeal, { action: 'create', opp: { name: 'Next year', companyId: 'c1', businessType: 'Renewal' } });
  expect(await app.api(endContract, { action: 'cancel-contract', oppId: 'o1', endDate: '2026-12-26' })).toEqual({
    ok: true,
    renewalClosed: true,
  });
  expect(app.store.get('opportunity', renewal.ok ? renewal.id : '')?.stage).toBe('Closed Lost');
  await app.close();
});

const ago = (days: number): string => new Date(Date.now() - days * 86_400_000).toISOString();

test('a deal that sits in its stage has one task, however many screens rate it, until it moves', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await store.put('opportunity', {
    id: 'o1',
    name: 'Loggers',
    stage: 'Proposal',
    companyId: 'c1',
    stageEnteredAt: ago(50),
    createdAt: ago(90),
  });
  const rate = (): Promise<unknown> => app.api(dealRating, { oppId: 'o1' });
  const tasks = async (): Promise<unknown[]> =>
    (await store.find('activity', { _staleOpp: 'o1' })).map(({ status, subject }) => [status, subject]);
  await Promise.all([rate(), rate(), rate()]);
  expect(await tasks()).toEqual([['open', 'Update opportunity — getting stale']]);
  // Whoever ticks it off has parked the deal, and is asked again after a month.
  const [task] = await store.find('activity', { _staleOpp: 'o1' });
  await store.patch('activity', task!.id, { status: 'done', completedAt: ago(3) });
  await rate();
  expect(await tasks()).toHaveLength(1);
  await store.patch('activity', task!.id, { completedAt: ago(31) });
  await rate();
  expect(await tasks()).toHaveLength(2);
  const [again] = await store.find('activity', { _staleOpp: 'o1', status: 'open' });
  await store.remove('activity', again!.id);
  await rate();
  expect(await tasks()).toHaveLength(1);
  await store.put('activity', again!);
  await store.patch('opportunity', 'o1', { stage: 'Negotiation' });
  const done = ['done', 'Update opportunity — getting stale'];
  await expect.poll(tasks).toEqual([done, done]);
  await rate();
  expect(await tasks()).toHaveLength(2);
  await app.close();
});

test('meetings are known from many sources, one a day, and the steps taken lift the qualification', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  const companyId = 'c1';
  await store.put('opportunity', { id: 'o1', name: 'Loggers', stage: 'Proposal', companyId });
  const before = await app.api(dealRating, { oppId: 'o1' });
  const task = { id: 'todo', activityType: 'task', status: 'open', subject: 'Send the price', opportunityId: 'o1', dueDate: '2999-01-04' };
  await app.store.put('activity', task);
  expect(await app.api(dealRating, { oppId: 'o1' })).toMatchObject({ score: Object(before).score });
  await app.store.remove('activity', task.id);
  expect(before).toMatchObject({ factors: expect.arrayContaining([expect.objectContaining({ key: 'qual', known: false })]) });
  const held = { companyId, status: 'done', activityType: 'online_meeting' };
  await store.put('activity', { ...held, id: 'a1', subject: 'Discovery call', meetingStart: ago(9) });
  await store.put('activity', { ...held, id: 'a2', source: 'meeting-watch', meetingStart: ago(5) });
  await store.put('activity', { companyId, id: 'a3', status: 'open', activityType: 'demo', meetingStart: ago(-4) });
  await store.put('note', { id: 'n1', companyId, isTranscript: true, date: ago(9), text: 'Hello' });
  await store.put('note', { id: 'n2', companyId, isTranscript: true, date: ago(3), text: 'They signed the NDA' });
  // Written down the day after, and what the own side said among itself.
  await store.put('note', { id: 'n3', companyId, isTranscript: true, date: ago(8), text: 'Hello', activityId: 'a1' });
  await store.put('activity', { ...held, id: 'ours', activityType: 'internal_meeting', meetingStart: ago(7) });
  expect(await app.api(dealRating, { oppId: 'o1' })).toMatchObject({
    sg: {
      logged: 1,
      fromDetected: 1,
      fromTranscripts: 1,
      fromNotes: 0,
      evidence: [{ kind: 'transcript' }, { kind: 'detected' }, { kind: 'logged' }],
    },
    ms: { nda: true, discovery: true, discoveryBooked: false, demoHeld: false, demoBooked: true },
    factors: expect.arrayContaining([expect.objectContaining({ key: 'qual', known: true })]),
  });

  const left = await app.api(unloggedMeetings, { companyId });
  const [recorded, detected] = left.ok ? left.meetings.map(({ at }) => at) : [];
  expect(await app.api(logMeetings, { companyId, at: [recorded!, detected!, 'nonsense'] })).toMatchObject({ logged: 2 });
  expect(await app.api(logMeetings, { companyId, at: [recorded!, detected!] })).toMatchObject({ logged: 0 });
  expect(await app.api(dealRating, { oppId: 'o1' })).toMatchObject({ sg: { logged: 3, fromDetected: 0, fromTranscripts: 0 } });
  expect(store.count('activity')).toBe(5);

  await store.patch('opportunity', 'o1', { stage: 'Closed Won', startedAt: ago(20) });
  await rebuild(app, 'o1');
  expect(store.get('close_review', reviewIdOf('o1'))).toMatchObject({ meetings: 3 });

  await store.put('partner', { id: 'p1', name: 'Harbor Refrigeration' });
  await store.put('opportunity', { id: 'o2', name: 'Own cold room', stage: 'Proposal', partnerId: 'p1' });
  await store.put('activity', { ...held, companyId: 'p1', id: 'a5', meetingStart: ago(2) });
  expect(await app.api(dealRating, { oppId: 'o2' })).toMatchObject({ sg: { logged: 1 } });
  await app.close();
});

test('the deals that close within a week are listed with those that should have closed', async () => {
  const app = await startTestApp(features);
  const day = (days: number): string => localDay(new Date(inDays(days)));
  const deals = { today: 0, late: -1, week: 7, later: 8 };
  for (const [id, days] of Object.entries(deals))
    await app.store.put('opportunity', { id, stage: 'Proposal', amount: '$1,250.50', closeDate: day(days) });
  await app.store.put('opportunity', { id: 'won', stage: 'Closed Won', closeDate: day(0) });
  await app.store.put('opportunity', { id: 'undated', stage: 'Proposal', closeDate: 'soon' });
  await app.store.patch('opportunity', 'today', { partnerId: 'p1', partnerName: 'Harbor Refrigeration' });
  const soon = await app.use(dealsService)._closingSoonDeals();
  expect(soon[1]).toMatchObject({ company: 'Harbor Refrigeration', companyId: 'p1' });
  expect(soon.map(({ id, days, amount }) => [id, days, amount])).toEqual([
    ['late', -1, 1250.5],
    ['today', 0, 1250.5],
    ['week', 7, 1250.5],
  ]);
  await app.close();
});

test('a closed deal’s mails are counted once, and a machine’s answer is no reply', () => {
  const mail = (id: string, more: object): AnyMail => ({ id, date: '2026-03-02T10:00:00Z', ...more });
  const synced = [
    mail('copy', { messageId: '<1>', dir: 'out' }),
    mail('a', { from: 'Dana <DANA@x.example>' }),
    mail('b', { from: 'sam@x.example' }),
    mail('away', { from: 'dana@x.example', subject: 'Out of office: Loggers' }),
    mail('later', { from: 'dana@x.example', body: 'Automatic reply: I am back on Monday.' }),
    mail('letter', { from: 'news@x.example', mailClass: 'newsletter' }),
    mail('failed', { from: 'postmaster@x.example', isBounce: true }),
    mail('old', { from: 'dana@x.example', date: '2025-03-02' }),
  ];
  const own = [mail('s', { messageId: '<1>', status: 'sent' }), mail('draft', { status: 'draft' })];
  const window = [Date.parse('2026-01-01'), Infinity] as const;
  expect(
    scanMail(
      [
        ['email_send', own],
        ['email', synced],
      ],
      window,
      new Set(['dana@x.example']),
    ),
  ).toEqual({
    sent: 1,
    received: 6,
    replies: 2,
    engaged: new Set(['dana@x.example']),
    others: new Set(['sam@x.example']),
  });
});
