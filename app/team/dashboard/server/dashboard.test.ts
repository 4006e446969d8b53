import { expect, onTestFinished, test } from 'vitest';
import { ai, type Ai } from '#ai/models/server/door.ts';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { pdfPrinter } from '#book/documents/server/door.ts';
import { rows } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { features } from '#features.server.ts';
import { transport } from '#team/sharing/server/door.ts';
import { teamJournal, teammates } from '#team/sync/server/door.ts';
import { exchange, notedDown, startTeam } from '../../../../services/cloud/testing-team.ts';
import type { TeamEntry } from '#team/sync/shared/journal.ts';
import { teamStats } from '#team/usage/server/door.ts';
import { fiscalYearStart } from '../shared/config.ts';
import type { ManagerAnswer } from '../shared/routes.ts';
import * as routes from '../shared/routes.ts';
import { computeScorecard, readsParts } from './door.ts';
import { gather } from './gather/gather.ts';
import { _aiReadHistory, _aiReadSave } from './reads.ts';

const asked: string[] = [];
const said = { headline: 'Harbor is ready', evaluation: 'They want two.', keyAccounts: [{ account: 'Harbor', status: 'quote sent' }] };
const fake: ServerFeature = {
  services: [
    provide(ai, () => {
      const _aiGen: Ai['_aiGen'] = async ({ prompt = '' }) => {
        asked.push(prompt);
        return { ok: true, text: `Here: ${JSON.stringify(said)}` };
      };
      return { _aiReady: () => true, _aiGen };
    }),
    provide(pdfPrinter, () => ({ htmlToPdfBuffer: async (html: string) => Buffer.from(html) })),
  ],
};
async function start(): Promise<TestApp> {
  const app = await startTestApp([...features, fake]);
  onTestFinished(() => app.close());
  await app.saveConfig({ userEmail: 'ann@quill.example', userName: 'Ann Lee' });
  await app.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  return app;
}
const today = new Date().toISOString();

test('a rep’s call, note and won deal count once, however they reached the manager', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  const { store } = ben;
  await store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await store.put('opportunity', { id: 'Opp-1', name: 'Cold room', companyId: 'Comp-1', stage: 'Proposal', amount: 5000 });
  await store.patch('opportunity', 'Opp-1', { stage: 'Closed Won' });
  await store.put('activity', {
    id: 'Act-1',
    activityType: 'Call',
    subject: 'Check-in',
    status: 'done',
    completedAt: today,
    companyId: 'Comp-1',
  });
  await store.put('note', { id: 'Note-1', text: 'They buy', companyId: 'Comp-1' });
  await ann.saveConfig({ orgSyncHub: true });
  await notedDown();
  await ben.use(teamJournal).push();
  const numbers = async (): Promise<ManagerAnswer['reps'][number] | undefined> =>
    ((await ann.api(routes.managerNumbers, { range: 'month' })) as ManagerAnswer).reps.find(({ name }) => name === 'Ben');
  const counts = { calls: 1, notes: 1, won: 1, wonAmount: 5000, opsNew: 1, activities: 1 };
  await ann.use(teamJournal).pullAsHub();
  expect(await numbers()).toMatchObject(counts);
  await exchange(ben, ann);
  expect(ann.store.get('opportunity', 'Opp-1')).toBeTruthy();
  expect(await numbers()).toMatchObject(counts);

  await ann.api(routes.changeRoster, { name: 'Ben Ortiz', email: 'ben@quill.example' });
  const { reps } = (await ann.api(routes.managerNumbers, { range: 'month' })) as ManagerAnswer;
  expect(reps).toMatchObject([{ name: 'Ben Ortiz', ...counts }]);
});

test('whoever only moved a deal today was last seen today, in their own numbers too', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  await ann.saveConfig({ orgSyncHub: true });
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await ben.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', companyId: 'Comp-1', stage: 'Proposal', amount: 5000 });
  await ben.store.patch('opportunity', 'Opp-1', { stage: 'Closed Won' });
  await notedDown();
  await ben.use(teamJournal).push();
  await ann.use(teamJournal).pullAsHub();
  for (const app of [ben, ann]) {
    const { reps } = (await app.api(routes.managerNumbers, { range: 'month' })) as ManagerAnswer;
    expect(reps.find(({ name }) => name === 'Ben')?.lastAt).toBeGreaterThan(Date.now() - 60_000);
  }
});

test('what a rep notes as done on Friday counts for their manager on its own day, and a long recorded workshop is one meeting', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  await ann.saveConfig({ orgSyncHub: true });
  const { store } = ben;
  const before = (hours: number): string => new Date(Date.now() - hours * 3_600_000).toISOString();
  await store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  const starts = [before(72), before(48), before(30)];
  for (const [at, meetingStart] of starts.entries()) {
    const meeting = { id: `Act-${at}`, activityType: 'meeting', subject: `Visit ${at}`, companyId: 'Comp-1', meetingStart };
    await store.put('activity', { ...meeting, status: 'done', completedAt: before(0) });
  }
  const workshop = {
    id: 'Call-1',
    title: 'Visit 2',
    summary: 'They want 40',
    companyId: 'Comp-1',
    endedAt: before(26),
    durationMs: 4 * 3_600_000,
  };
  const recorded = await store.put('transcript', workshop);
  const owed = { aiHighlights: ['A trial'], aiCustomerActions: ['Name a date'], aiOpenPricing: 'A price for 40' };
  const note = {
    transcriptId: 'Call-1',
    isTranscript: true,
    noteType: 'meeting',
    companyId: 'Comp-1',
    entityId: 'Comp-1',
    date: before(26),
  };
  await store.put('note', { id: 'Note-1', ...note, text: 'Hello', aiEvaluation: 'They buy', ...owed });
  for (const hooks of ben.gather('calls')) await hooks._tsJournalCall?.(recorded, ben);
  // Written down in the evening, of the meeting in the morning.
  const evening = { noteType: 'meeting', companyId: 'Comp-1', entityId: 'Comp-1', activityId: 'Act-1', date: before(40) };
  await store.put('note', { id: 'Note-2', ...evening, text: 'We met', aiEvaluation: 'They want two' });
  // The own side was among itself, with the account as its subject.
  await store.put('activity', {
    id: 'Act-9',
    activityType: 'meeting',
    internal: true,
    companyId: 'Comp-1',
    status: 'done',
    meetingStart: before(60),
  });
  await store.put('note', { id: 'Note-3', ...evening, activityId: 'Act-9', text: 'We prepare', aiEvaluation: 'We are ready' });
  const prepared = await store.put('transcript', { ...workshop, id: 'Call-9', activityId: 'Act-9', endedAt: before(59) });
  for (const hooks of ben.gather('calls')) await hooks._tsJournalCall?.(prepared, ben);
  await notedDown();
  await ben.use(teamJournal).push();
  await ann.use(teamJournal).pullAsHub();
  const range = { range: 'custom', from: localDay(new Date(before(96))), to: localDay(new Date()) } as const;
  for (const app of [ben, ann]) {
    const { calls, reps } = (await app.api(routes.managerNumbers, range)) as ManagerAnswer;
    expect(calls.map(({ at, title }) => [title, Math.round((Date.now() - at) / 3_600_000)])).toEqual([
      ['Visit 2', 30],
      ['Visit 1', 48],
      ['Visit 0', 72],
    ]);
    expect(reps).toMatchObject([{ name: 'Ben', meetingsHeld: 3 }]);
    // However the recap came here, it is whole.
    const recap = { summary: 'They want 40', highlights: ['A trial'], customerActions: ['Name a date'], openPricing: 'A price for 40' };
    expect(calls).toMatchObject([recap, { summary: 'They want two' }, {}]);
  }
});

test('a colleague’s meeting counts when it was held, under the account’s name of now, and for who is on the team by name alone', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  await ann.saveConfig({ orgSyncHub: true });
  await ann.store.put('company', { id: 'Comp-9', companyName: 'Harbor', space: 'work' });
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  const meeting = { activityType: 'Meeting', companyId: 'Comp-1', status: 'done' };
  const held = (days: number): string => new Date(Date.now() - days * 86_400_000).toISOString();
  // A calendar that is connected today brings what was long ago.
  await ben.store.put('activity', { id: 'Act-1', ...meeting, subject: 'Kick-off', meetingStart: held(60) });
  await ben.store.put('activity', { id: 'Act-2', ...meeting, subject: 'Review', meetingStart: held(2) });
  await notedDown();
  await ben.use(teamJournal).push();
  await ann.use(teamJournal).pullAsHub();
  await ann.store.patch('company', 'Comp-9', { companyName: 'Harbor Foods' });
  const meetings = async (range: routes.View): Promise<unknown> => {
    const { reps, calls } = (await ann.api(routes.managerNumbers, range)) as ManagerAnswer;
    const of = reps.find(({ name }) => name === 'Ben')?.meetingsHeld;
    return [of, ...calls.map(({ company, title }) => `${company}: ${title}`)];
  };
  const all = [2, 'Harbor Foods: Review', 'Harbor Foods: Kick-off'];
  expect(await meetings({ range: 'month' })).toEqual([1, all[1]]);
  expect(await meetings({ range: 'custom', from: held(70).slice(0, 10), to: held(40).slice(0, 10) })).toEqual([1, all[2]]);

  expect(await ann.api(routes.changeRoster, { name: 'Ben' })).toEqual({ ok: true });
  expect(await meetings({ range: 'ninety' })).toEqual(all);
  expect(await ann.api(routes.changeRoster, { name: 'Ben', email: 'ben@quill.example' })).toEqual({ ok: true });
  const listed = async (): Promise<routes.Roster['members']> => ((await ann.api(routes.readRoster, {})) as routes.Roster).members;
  expect(await listed()).toMatchObject([{ name: 'Ben', email: 'ben@quill.example' }]);

  // Who is added by the address alone, or by their full name, keeps the targets that were set before.
  await ann.api(routes.saveTargets, { targets: { Ben: ['900'] }, weights: {} });
  for (const [typed, name] of [
    ['', 'Ben'],
    ['Ben Ortiz', 'Ben Ortiz'],
  ] as const) {
    for (const { id } of await listed()) await ann.api(routes.changeRoster, { remove: id });
    await ann.api(routes.changeRoster, { name: typed, email: 'ben@quill.example' });
    const { reps } = (await ann.api(routes.forecast, {})) as routes.ForecastAnswer;
    expect(reps.map((rep) => [rep.name, rep.targets[0]])).toEqual([[name, 900]]);
  }
});

test('a deal that only the team feed tells of is one under every name and whoever moves it, and none once it is deleted', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'cy@quill.example']);
  const [ann, ben, cy] = team.installs;
  await ann.saveConfig({ orgSyncHub: true });
  const stages = async (): Promise<unknown> => {
    await exchange(ben, cy, ben);
    await notedDown();
    for (const app of [ben, cy]) await app.use(teamJournal).push();
    await ann.use(teamJournal).pullAsHub();
    return ((await ann.api(routes.forecast, {})) as routes.ForecastAnswer).stages.map(({ stage, amount }) => [stage, amount]);
  };
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await ben.store.put('opportunity', { id: 'Opp-1', name: 'Cold room', companyId: 'Comp-1', stage: 'Qualified', amount: 5000 });
  expect(await stages()).toEqual([['Qualified', 5000]]);
  // The review, which is of deals on file, says why the forecast counts more.
  expect(await ann.api(routes.qbr, {})).toMatchObject({ rows: [], summary: { deals: 0, elsewhere: 1 } });
  await ben.store.patch('opportunity', 'Opp-1', { name: 'Two cold rooms' });
  await stages();
  await cy.store.patch('opportunity', 'Opp-1', { stage: 'Proposal' });
  expect(await stages()).toEqual([['Proposal', 5000]]);
  await ben.store.remove('opportunity', 'Opp-1');
  expect(await stages()).toEqual([]);
});

test('a colleague’s deals count for whom they name as the owner; where all name one person, that is the colleague', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example', 'mia@quill.example']);
  const [ann, , mia] = team.installs;
  const put = (id: string, owner: string): Promise<unknown> =>
    ann.store.put('opportunity', { id, name: id, stage: 'Proposal', amount: 100, owner });
  const reps = async (): Promise<unknown> => {
    await exchange(ann, mia);
    return ((await mia.api(routes.managerNumbers, { range: 'month' })) as ManagerAnswer).reps.map(({ name, opsNew }) => [name, opsNew]);
  };
  await put('Opp-1', 'A. Lee (CRM)');
  expect(await reps()).toEqual([['Ann', 1]]);
  await put('Opp-2', 'Ben');
  await put('Opp-3', 'Ann');
  await put('Opp-4', 'Jonas');
  expect(await reps()).toEqual(
    expect.arrayContaining([
      ['Ann', 1],
      ['Ben', 1],
      ['Jonas', 1],
    ]),
  );
});

test('the forecast sets the open pipeline against what was typed as targets', async () => {
  const app = await start();
  await app.store.put('opportunity', {
    id: 'o1',
    name: 'A',
    companyId: 'Comp-1',
    stage: 'Proposal',
    amount: 1000,
    closeDate: localDay(new Date()),
  });
  await app.store.put('opportunity', {
    id: 'o2',
    name: 'B',
    companyId: 'Comp-1',
    stage: 'Closed Won',
    amount: 700,
    closeDate: localDay(new Date()),
  });
  const targets = { 'Ann Lee': ['1.5m', '12k', '$12,000', ''] };
  expect(await app.api(routes.saveTargets, { targets: { x: ['lots'] }, weights: {}, metric: 'revenue' })).toMatchObject({ ok: false });
  expect(await app.api(routes.saveTargets, { targets, weights: { proposal: 40 }, metric: 'revenue' })).toEqual({ ok: true });
  const answer = await app.api(routes.forecast, {});
  expect(answer).toMatchObject({ stages: [{ stage: 'Proposal', count: 1, weight: 40, weighted: 400 }] });
  const { reps, quarter } = answer as routes.ForecastAnswer;
  expect(reps[0]).toMatchObject({ name: 'Ann Lee', targets: [1_500_000, 12_000, 12_000, 0] });
  expect([reps[0]!.actual[quarter], reps[0]!.weighted[quarter]]).toEqual([700, 400]);

  const closingNow = (): Promise<string[]> => app.use(rows).select('opportunity', { filters: { closeDate: 'this quarter' } });
  expect(await closingNow()).toEqual(['o1', 'o2']);

  // The year begins in the month after this one, so it is the last month of a year that ends then.
  const startMonth = ((new Date().getMonth() + 1) % 12) + 1;
  await app.api(routes.saveTargets, { startMonth, targets, weights: {} });
  expect(await app.api(routes.forecast, {})).toMatchObject({ startMonth, quarter: 3, reps: [{ targets: [1_500_000, 12_000, 12_000, 0] }] });
  expect(await app.api(fiscalYearStart, {})).toEqual({ ok: true, month: startMonth, day: 1 });
  expect(await closingNow()).toEqual(['o1', 'o2']);
});

test('in the first quarter of a year it still shows how the last one ended against its targets', async () => {
  const app = await start();
  await app.store.put('opportunity', { id: 'o1', companyId: 'Comp-1', stage: 'Closed Won', amount: 700, closeDate: localDay(new Date()) });
  // The year that ends with this month.
  const now = new Date();
  await app.api(routes.saveTargets, {
    startMonth: ((now.getMonth() + 1) % 12) + 1,
    targets: { 'Ann Lee': ['', '', '', '900'] },
    weights: {},
  });
  expect(await app.api(routes.forecast, {})).not.toHaveProperty('before');
  app.now = () => new Date(now.getFullYear(), now.getMonth() + 1, 2).getTime();
  expect(await app.api(routes.forecast, {})).toMatchObject({
    quarter: 0,
    before: { reps: [{ name: 'Ann Lee', targets: [0, 0, 0, 900], actual: [0, 0, 0, 700] }] },
  });
});

test('a review fills only what nobody wrote, and prints the rows that it was given', async () => {
  const app = await start();
  await app.store.put('opportunity', {
    id: 'o1',
    name: 'Cold room',
    companyId: 'Comp-1',
    stage: 'Proposal',
    amount: 1000,
    dealSummary: { risks: 'Slow' },
  });
  const fields = { nextSteps: 'Send the quote', risks: 'None', champion: 'Strong' };
  expect(await app.api(routes.applyQbr, { oppId: 'o1', fields })).toEqual({
    ok: true,
    wrote: ['nextSteps', 'champion'],
    refused: ['risks'],
  });
  expect(await app.api(routes.applyQbr, { oppId: 'o1', fields: { champion: 'Bold' } })).toMatchObject({ ok: false });
  const answer = (await app.api(routes.qbr, {})) as routes.QbrAnswer;
  expect(answer.rows).toMatchObject([{ company: 'Harbor', nextSteps: 'Send the quote', risks: 'Slow', champion: 'Strong' }]);
  const printed = await app.request(routes.printQbr.path, { method: 'POST', body: JSON.stringify({ ...answer, rep: '' }) });
  expect([printed.headers.get('content-type'), await printed.text()]).toEqual([
    'application/pdf',
    expect.stringContaining('Send the quote'),
  ]);
});

test('an AI reads just the view on screen; its reads are kept for 90 days', async () => {
  const app = await start();
  const view = { metric: 'calls', rep: '', range: 'month' };
  const nothing = { ok: true, empty: true, windowLabel: 'Last 30 days' };
  expect(await app.api(routes.aiSummary, view)).toEqual(nothing);
  // A colleague's task is no call, and a deal that moved on is not won.
  const theirs = { installId: 'inst_b', authorEmail: 'ben@quill.example', t: Date.now(), entityRef: { company: 'Harbor' } };
  const entries = [
    { ...theirs, id: 'e1', eid: 'e1', kind: 'activity', payload: { activityType: 'Task' } },
    { ...theirs, id: 'e2', eid: 'e2', kind: 'stage_change', payload: { from: 'Qualified', to: 'Proposal' } },
  ];
  for (const entry of entries) await app.store.put('corp_journal', entry);
  for (const metric of ['calls', 'meetingsHeld', 'won', 'revenue'])
    expect(await app.api(routes.aiSummary, { ...view, metric })).toEqual(nothing);
  await app.store.put('activity', {
    id: 'a1',
    activityType: 'Call',
    subject: 'Check-in',
    status: 'done',
    completedAt: today,
    companyId: 'Comp-1',
    outcome: 'They want two',
  });
  expect(await app.api(routes.aiSummary, view)).toMatchObject({
    headline: 'Harbor is ready',
    stored: true,
    sources: 1,
    keyAccounts: [{ companyId: 'Comp-1' }],
  });
  expect(asked.at(-1)).toContain('recap: They want two');
  expect(await app.api(routes.aiReads, view)).toMatchObject({ reads: [{ label: 'Calls · whole team · Last 30 days' }] });
  expect(await app.api(routes.aiReads, { ...view, metric: 'notes' })).toEqual({ ok: true, reads: [] });

  const day = 86_400_000;
  await app.store.put('ai_read', { id: 'air_old', runAtMs: Date.now() - 91 * day });
  await app.store.put('ai_read', { id: 'air_new', runAtMs: Date.now() - 89 * day });
  await app.store.put('ai_read', { id: 'air_undated' });
  await _aiReadSave(app, { scope: 'x' });
  expect(_aiReadHistory(app, '', 500).map(({ id }) => id.slice(0, 7))).toEqual([
    expect.any(String),
    expect.any(String),
    'air_new',
    'air_und',
  ]);
  expect(_aiReadHistory(app, '', -3)).toHaveLength(1);

  const parts = app.use(readsParts);
  expect(parts.enabled()).toEqual({ on: false, why: 'no manager zone is live' });
  expect(await parts.changedSince(Date.now() + 1000)).toBe(false);
  await app.store.put('opportunity', { id: 'o1', stage: 'Closed Won', closeDate: '2020-01-01', companyId: 'Comp-1' });
  const before = Date.now() - 1000;
  expect([await parts.closedSince(before), await parts.changedSince(Date.parse('2019-01-01'))]).toEqual([false, true]);
  // Won today, long after the day it was forecast for.
  await app.store.put('opportunity', { id: 'o2', stage: 'Proposal', closeDate: '2020-01-01', companyId: 'Comp-1' });
  await app.store.patch('opportunity', 'o2', { stage: 'Closed Won' });
  expect([await parts.closedSince(before), await parts.closedSince(Date.now() + 1000)]).toEqual([true, false]);
});

test('a deal that was made and won in the same month is one deal in its stage', async () => {
  const app = await start();
  await app.store.put('opportunity', { id: 'o1', name: 'A', companyId: 'Comp-1', stage: 'Proposal', amount: 100 });
  await app.store.patch('opportunity', 'o1', { stage: 'Closed Won' });
  const { panel } = (await app.api(routes.teamActivity, { range: 'month', metric: 'won' })) as routes.ActivityAnswer;
  expect(panel).toMatchObject({ createdN: 1, advancedN: 1, stages: [{ stage: 'Closed Won', n: 1, amount: 100 }] });
});

test('a deal that was brought in from elsewhere advances with its first move', async () => {
  const app = await start();
  await app.store.put('opportunity', { id: 'o1', name: 'A', companyId: 'Comp-1', stage: 'Qualified' });
  await app.store.patch('opportunity', 'o1', { stage: 'Proposal' });
  expect(await app.api(routes.managerNumbers, {})).toMatchObject({ reps: [{ opsNew: 1, opsAdvanced: 1 }] });
});

test('work with a partner counts and names them, but none with one of the private life', async () => {
  const app = await start();
  const { store } = app;
  for (const [id, space] of [
    ['Agency', 'work'],
    ['Dentist', 'life'],
  ] as const) {
    await store.put('partner', { id, name: `The ${id}`, space });
    await store.put('contact', { id: `c-${id}`, name: 'Ida', partnerId: id });
    await store.put('opportunity', { id: `o-${id}`, name: 'Resale', stage: 'Proposal', amount: 100, partnerId: id });
    const done = { activityType: 'Call', status: 'done', completedAt: today, createdAt: today };
    await store.put('activity', { id: `a-${id}`, ...done, entityType: 'partner', entityId: id });
  }
  const answer = (await app.api(routes.managerNumbers, {})) as ManagerAnswer;
  expect(answer.reps).toMatchObject([{ calls: 1, contacts: 1, opsNew: 1 }]);
  expect(answer.calls).toMatchObject([{ company: 'The Agency', companyId: 'Agency' }]);
  const theirs = { kind: 'activity', installId: 'inst_b', authorEmail: 'ben@quill.example', payload: { activityType: 'Call' } } as const;
  const entry = { ...theirs, id: 'e', eid: 'e', t: Date.now(), entityRef: { company: 'The Agency' }, account: 'the agency' };
  await store.put('corp_journal', entry as unknown as TeamEntry);
  expect(((await app.api(routes.managerNumbers, {})) as ManagerAnswer).calls).toMatchObject([
    { companyId: 'Agency' },
    { companyId: 'Agency' },
  ]);
  expect(await app.api(routes.qbr, {})).toMatchObject({ rows: [{ company: 'The Agency', companyId: 'Agency' }] });
});

test('calls that were noted on people without an account are one each, also when their day alone is known', async () => {
  const app = await start();
  const note = { noteType: 'call', entityType: 'lead', date: today, aiEvaluation: 'They are interested' };
  for (const id of ['Lead-1', 'Lead-2']) await app.store.put('note', { ...note, id: `n-${id}`, entityId: id, text: id });
  expect((await app.api(routes.managerNumbers, {})) as ManagerAnswer).toMatchObject({ reps: [{ calls: 2 }] });
});

test('an AI, whose words a live page shows, reads nothing that the user keeps to themselves', async () => {
  const app = await start();
  const { store } = app;
  const kept = { teamSyncOff: true };
  await store.put('company', { id: 'Comp-own', companyName: 'QUIET-account', space: 'work', ...kept });
  await store.put('contact', { id: 'c-own', name: 'QUIET-person', companyId: 'Comp-1', ...kept });
  await store.put('opportunity', { id: 'o-own', name: 'QUIET-deal', companyId: 'Comp-1', stage: 'Proposal', ...kept });
  await store.put('opportunity', { id: 'o-there', name: 'QUIET-other', companyId: 'Comp-own', stage: 'Proposal' });
  const converted = { companyId: 'Comp-1', converted: true, convertedAt: today };
  await store.put('lead', { id: 'l-own', name: 'QUIET-lead', ...converted, ...kept });
  await store.put('lead', { id: 'l1', name: 'Rosa Lind', ...converted });
  await store.put('opportunity', { id: 'o1', name: 'Cold room', companyId: 'Comp-1', stage: 'Proposal' });
  const about = {
    'n-own': { companyId: 'Comp-own' },
    'n-person': { contactId: 'c-own' },
    'n-deal': { opportunityId: 'o-own' },
    'n-lead': { entityType: 'lead', entityId: 'l-own' },
    'n-note': kept,
  };
  for (const [id, fields] of Object.entries(about))
    await store.put('note', { id, companyId: 'Comp-1', text: 'QUIET-note', noteType: 'call', aiEvaluation: 'QUIET-read', ...fields });
  await store.put('note', { id: 'n1', companyId: 'Comp-1', text: 'They buy', noteType: 'call', aiEvaluation: 'They buy two' });
  const read = async (metric: string): Promise<string> => {
    await app.api(routes.aiSummary, { metric });
    return asked.at(-1)!;
  };
  let all = '';
  for (const metric of ['opsNew', 'notes', 'contacts', 'leadsConverted', 'calls']) all += await read(metric);
  for (const told of ['Cold room', 'They buy', 'They buy two', 'Rosa Lind']) expect(all).toContain(told);
  expect(all).not.toContain('QUIET');
  expect(await app.api(routes.managerNumbers, {})).toMatchObject({ reps: [{ opsNew: 3, notes: 6 }] });
});

test('what was done for an account that the user keeps to themselves counts in their own figures alone', async () => {
  const app = await start();
  const { store } = app;
  await store.put('company', { id: 'Comp-own', companyName: 'Quiet', space: 'work', teamSyncOff: true });
  for (const companyId of ['Comp-1', 'Comp-own']) {
    await store.put('contact', { id: `c-${companyId}`, name: 'Ida', companyId });
    await store.patch('contact', `c-${companyId}`, { callBooked: 'yes' });
    await store.put('lead', { id: `l-${companyId}`, name: 'Rosa', companyId });
    await store.put('activity', { id: `a-${companyId}`, activityType: 'Task', status: 'done', completedAt: today, companyId });
  }
  await notedDown();
  const window = { since: 0, until: Date.now(), label: '' };
  const figures = async (forOthers: boolean): Promise<unknown> =>
    (await gather(app, window, { forOthers })).reps.map(({ callsBooked, leadsNew, activities }) => [callsBooked, leadsNew, activities]);
  expect([await figures(false), await figures(true)]).toEqual([[[2, 2, 2]], [[1, 1, 1]]]);
});

test('two reps of one name each have their own numbers, and one whom a CRM calls something else is offered once', async () => {
  await using team = await startTeam(['boss@quill.example', 'anna@quill.example', 'a.roe@quill.example', 'mia@quill.example']);
  const [boss, ...reps] = team.installs;
  for (const [at, app] of reps.entries()) {
    const name = at < 2 ? 'Anna Roe' : 'Mia';
    await app.saveConfig({ userName: name });
    await app.use(teammates).members(true);
    await app.store.put('company', { id: `Comp-${at}`, companyName: `Harbor ${at}`, space: 'work' });
    const deal = { name: 'Hall', companyId: `Comp-${at}`, stage: 'Closed Won', amount: 100 * (at + 1), owner: at < 2 ? name : 'Lee, Mia' };
    await app.store.put('opportunity', { id: `Opp-${at}`, ...deal, closeDate: localDay(new Date()) });
  }
  await boss.use(teammates).members(true);
  await exchange(...team.installs);
  const sold = async (): Promise<unknown> =>
    ((await boss.api(routes.managerNumbers, { range: 'month' })) as ManagerAnswer).reps.map(({ name, wonAmount }) => [name, wonAmount]);
  const annas = ['Anna Roe (a.roe@quill.example)', 'Anna Roe (anna@quill.example)'];
  expect(await sold()).toEqual([
    ['Mia', 300],
    [annas[0], 200],
    [annas[1], 100],
  ]);
  const roster = await boss.api(routes.readRoster, {});
  const offered = roster.ok ? roster.suggested : [];
  expect(offered.map(({ name }) => name).toSorted()).toEqual([...annas, 'Boss', 'Mia']);
  for (const { name, email } of offered) expect(await boss.api(routes.changeRoster, { name, email })).toEqual({ ok: true });
  expect(await sold()).toEqual([
    ['Mia', 300],
    [annas[0], 200],
    [annas[1], 100],
    ['Boss', 0],
  ]);
});

test('targets follow a rep to another name, and a name without any is listed no more', async () => {
  const app = await start();
  const save = (targets: Record<string, string[]>): Promise<unknown> => app.api(routes.saveTargets, { targets, weights: {} });
  const listed = async (): Promise<unknown> =>
    ((await app.api(routes.forecast, {})) as routes.ForecastAnswer).reps.map(({ name, targets }) => [name, targets[0]]);
  await app.api(routes.changeRoster, { name: 'Ben', email: 'ben@quill.example' });
  await save({ Ben: ['100'], Bne: ['5'] });
  expect(await listed()).toEqual([
    ['Ben', 100],
    ['Bne', 5],
  ]);
  await save({ Bne: [''] });
  await app.api(routes.changeRoster, { name: 'Ben Ortiz', email: 'ben@quill.example', aliases: ['B. Ortiz'] });
  expect(await listed()).toEqual([['Ben Ortiz', 100]]);
  await save({ 'Ben Ortiz': ['200'] });
  expect(await listed()).toEqual([['Ben Ortiz', 200]]);
});

test('a busy team’s list of calls still has those of each rep, and a scorecard is the user’s own', async () => {
  const app = await start();
  const { store } = app;
  const done = { activityType: 'Call', status: 'done', companyId: 'Comp-1' };
  for (let at = 0; at < 301; at++) await store.put('activity', { id: `a${at}`, ...done, completedAt: today });
  const at = Date.now() - 3 * 86_400_000;
  const payload = { activityType: 'Call', subject: 'Check-in' };
  const entry = { eid: 'inst_b:1', installId: 'inst_b', authorEmail: 'ben@quill.example', kind: 'activity', entityRef: {}, payload, t: at };
  await store.put('corp_journal', { id: 'inst_b:1', ...entry });
  const { calls } = (await app.api(routes.managerNumbers, {})) as ManagerAnswer;
  expect([calls.length, calls.at(-1)?.rep]).toEqual([301, 'Ben']);

  const other = await start();
  await other.api(routes.changeRoster, { name: 'Aaron' });
  await other.store.put('contact', { id: 'c1', name: 'Ida', companyId: 'Comp-1' });
  expect(await other.use(computeScorecard)()).toMatchObject({ metrics: { contactsAdded: 1 } });
});

test('a member’s scorecard goes to the manager of each of their rooms', async () => {
  await using team = await startTeam(['ann@quill.example', 'ben@quill.example']);
  const [ann, ben] = team.installs;
  const room = {
    rootType: 'team',
    managerEmail: 'ann@quill.example',
    managerInstallId: ann.loadConfig().installId!,
    collaborators: [{ email: 'Ben@Quill.example' }],
  };
  for (const id of ['r1', 'r2']) await ben.store.put('shared_room', { ...room, id });
  await ben.store.put('shared_room', { ...room, id: 'own', managerInstallId: ben.loadConfig().installId! });
  await ben.store.put('company', { id: 'Comp-1', companyName: 'Harbor', space: 'work' });
  await ben.store.put('opportunity', { id: 'o1', companyId: 'Comp-1', stage: 'Closed Won', amount: 900, closeDate: localDay(new Date()) });
  const quiet = { stage: 'Closed Won', amount: 50, closeDate: localDay(new Date()), teamSyncOff: true };
  await ben.store.put('opportunity', { id: 'o2', companyId: 'Comp-1', ...quiet });
  expect(await ben.use(computeScorecard)()).toMatchObject({ name: 'Ben', metrics: { revenueQTD: 900, dealsWon: 1 } });
  expect(await ben.use(teamStats).pushTeamStats()).toBe(2);
  const sent = await ann.use(transport).shareHubPull('ann@quill.example', { all: true, fresh: true });
  expect(sent.map(({ kind, roomId }) => [kind, roomId])).toEqual([
    ['team_stats', 'r1'],
    ['team_stats', 'r2'],
  ]);
  await ben.saveConfig({ telemetry: false });
  expect(await ben.use(teamStats).pushTeamStats()).toBe(0);
});
