import { expect, test } from 'vitest';
import type { TeamEntry } from '#team/sync/shared/journal.ts';
import {
  _tsNoteStripLabel,
  fromJournal,
  noteParts,
  oneEach,
  oneMeeting,
  panel,
  pricing,
  row,
  team,
  typeOf,
  type CallSource,
} from './calls.ts';
import {
  _tsCollapseJournalDeals,
  _tsFiscalQuarters,
  _tsStageWeight,
  _tsWonAt,
  usualWeights,
  weightsFrom,
  type DealEvent,
} from './forecast.ts';
import { panelCorpus } from './panels.ts';
import { _tsRosterMatch, repName, type TeamMember } from './reps.ts';
import { windowOf } from './windows.ts';

const minute = 60_000;
const entry = (kind: string, given: Partial<TeamEntry> = {}): TeamEntry => ({
  id: kind,
  eid: kind,
  installId: 'inst_b',
  authorEmail: 'ben@x.io',
  kind,
  entityRef: { company: 'Harbor' },
  payload: {},
  t: 1000,
  ...given,
});

test('a rep is one person under every name on the roster', () => {
  const roster: TeamMember[] = [{ id: '1', name: 'Ben Ortiz', email: 'ben@x.io', aliases: ['B. Ortiz'] }];
  expect(['BEN@x.io', ' ben ortiz', 'b. ortiz', '', 'Cy'].map((who) => _tsRosterMatch(roster, who)?.id)).toEqual([
    '1',
    '1',
    '1',
    undefined,
    undefined,
  ]);
  expect([repName(roster, 'ben@x.io'), repName(roster, 'jo.smith_lee@x.io')]).toEqual(['Ben Ortiz', 'Jo Smith Lee']);
});

test('a stage weighs as its word says, a won one whole, and one of a name of its own as the middle one', () => {
  const weights = weightsFrom({ proposal: 150, qualified: -5, pilot: 40 });
  expect(Object.entries(weights)).toEqual([
    ['prospecting', 10],
    ['qualified', 0],
    ['proposal', 100],
    ['negotiation', 70],
    ['customer commit', 90],
    ['pilot', 40],
  ]);
  const stages = ['Proposal Sent', 'Won back', 'Closed Lost', 'Discovery'];
  expect(stages.map((stage) => _tsStageWeight(stage, usualWeights))).toEqual([50, 100, 0, 50]);
  expect(_tsStageWeight('Discovery', {})).toBe(25);
});

test('a deal is won on the day it closed, else when it was moved there', () => {
  const noon = (day: string): number => new Date(`${day}T12:00`).getTime();
  expect(_tsWonAt({ closeDate: '2026-01-05', stageEnteredAt: '2026-02-01T08:00' })).toBe(noon('2026-01-05'));
  const at = '2026-03-01T10:00:00.000Z';
  expect(
    _tsWonAt({
      stageHistory: [
        { stage: 'Closed Won', at },
        { stage: 'Renewed', at: '2026-04-01' },
      ],
    }),
  ).toBe(Date.parse(at));
  expect(_tsWonAt({ createdAt: at })).toBe(Date.parse(at));
  expect(_tsWonAt({})).toBeUndefined();
});

test.each([
  [1, 1, '2026-05-04', 2026, '2026-01-01'],
  [2, 1, '2026-01-15', 2026, '2025-02-01'],
  [1, 15, '2026-01-10', 2025, '2025-01-15'],
])('the fiscal year from month %i, day %i of %s is that of %i', (month, day, moment, fy, begins) => {
  const year = _tsFiscalQuarters(month, day, new Date(`${moment}T12:00`).getTime());
  expect([year.fy, new Date(year.fyStart).toLocaleDateString('sv')]).toEqual([fy, begins]);
  expect(year.quarters.map(({ label }) => label)).toEqual(['Q1', 'Q2', 'Q3', 'Q4']);
  expect(year.quarters.slice(1).every(({ since }, at) => since === year.quarters[at]!.until + 1)).toBe(true);
});

test('the movements of a deal make one row, which stands where the latest left it', () => {
  const event = (given: Partial<DealEvent>): DealEvent => {
    return { installId: 'b', company: 'Harbor', name: 'Cold room', kind: 'move', at: 0, rep: 'Ben', repEmail: '', eid: 'e', ...given };
  };
  const deals = _tsCollapseJournalDeals([
    event({ kind: 'new', at: 1, stage: 'Prospecting' }),
    event({ to: 'Closed Won', at: 3, company: 'HARBOR' }),
    event({ to: 'Qualified', at: 2, amount: 500 }),
    event({ kind: 'new', installId: 'c' }),
    event({ to: 'Qualified', company: 'Other' }),
  ]);
  expect(deals).toMatchObject([
    { kind: 'won', moves: 2, isNew: true, amount: 500, stage: 'Closed Won', at: 3 },
    { kind: 'new', moves: 0 },
    { kind: 'open', isNew: false },
  ]);
});

test.each([
  ['None discussed', ''],
  ['N/A', ''],
  ['We did not discuss pricing on this call', ''],
  ['There is no open pricing', ''],
  ['Pricing was not discussed.', ''],
  ['Asked for a quote for 40 units by Friday', 'Asked for a quote for 40 units by Friday'],
])('open pricing that reads “%s”', (said, shown) => expect(pricing(said)).toBe(shown));

test('a call is told from a meeting by its type, else by its title', () => {
  expect(['QBR with finance', 'Kick-off', 'Check-in'].map((title) => typeOf(title))).toEqual(['meeting', 'meeting', 'call']);
  expect(fromJournal(entry('activity', { payload: { activityType: 'Demo call' } }), 'Ben')).toMatchObject({
    type: 'meeting',
    logged: true,
  });
  const visit = { activityType: 'onsite', subject: 'Cold rooms', outcome: 'held' };
  expect(fromJournal(entry('activity', { payload: visit }), 'Ben')).toMatchObject({ type: 'meeting', summary: '' });
  expect(fromJournal(entry('note', { payload: { noteType: 'Meeting', aiEvaluation: '' } }), 'Ben')).toBeUndefined();
  expect(fromJournal(entry('email_out'), 'Ben')).toBeUndefined();
});

test('one conversation is one row, however it was written down', () => {
  const of = (given: Partial<CallSource>): CallSource => ({
    rep: 'Ben',
    installId: 'b',
    company: 'Harbor',
    type: 'meeting',
    at: 0,
    ...given,
  });
  const recording = of({ transcriptId: 't', at: 5 * minute });
  const note = of({ fromNote: true, summary: 'They buy', nextSteps: ['Send it'], openPricing: 'A price for 40' });
  const logged = of({ logged: true, at: 10 * minute });
  expect(oneMeeting([logged, note, recording, of({ logged: true, at: 600 * minute })])).toMatchObject([
    { transcriptId: 't', summary: 'They buy', nextSteps: ['Send it'], openPricing: 'A price for 40' },
    { at: 600 * minute },
  ]);
  // What the rep wrote as they logged it stands where the recording has no recap.
  const told = { ...logged, summary: 'They take 40', durationMs: 30 * minute };
  expect(oneMeeting([told, of({ transcriptId: 'u' })])).toMatchObject([
    { transcriptId: 'u', summary: 'They take 40', durationMs: 30 * minute },
  ]);
  const rows = [logged, recording, of({ logged: true, rep: 'Cy' }), of({ logged: true, company: '' })].map(row);
  expect(oneEach(rows).map(({ rep, company }) => [rep, company])).toEqual([
    ['Cy', 'Harbor'],
    ['Ben', ''],
    ['Ben', 'Harbor'],
  ]);
  const feed = [entry('call_summary', { installId: 'me' }), entry('call_summary', { t: 5 }), entry('call_summary')];
  expect(team([{ ...recording, rep: 'Me' }], feed, { since: 10, meInstallId: 'me', nameOf: () => 'Ben' })).toMatchObject([
    { rep: 'Me', mine: true },
    { at: 1000 },
  ]);
});

test('a labelled note gives its summary without the transcript', () => {
  const text = 'Meeting summary:\nThey want two.\ntranscript:\nHello';
  expect(noteParts([{ text }, { aiEvaluation: 'Ready', aiNextSteps: ['Call'] }])).toMatchObject({
    summary: 'They want two.',
    nextSteps: ['Call'],
  });
  const pasted = { text: 'Transcript:\nAnn: Hello' };
  expect([noteParts([pasted]).summary, noteParts([{ ...pasted, aiEvaluation: 'Ready' }]).summary]).toEqual(['Ann: Hello', 'Ready']);
  expect(_tsNoteStripLabel('  Summary: x')).toBe('x');
});

test('a panel keeps its rows within bounds, and an AI reads just those', () => {
  const rows = Array.from({ length: 70 }, (_, at) =>
    row({ at: at * 86_400_000, rep: 'Ben', installId: 'b', company: at % 2 ? 'Harbor' : '' }),
  );
  expect([0, 100, 5].map((limit) => panel(rows, { metric: 'calls', limit }).shown)).toEqual([30, 60, 5]);
  const shown = panel(rows, { metric: 'calls', limit: 2 });
  expect(shown).toMatchObject({ what: 'calls', total: 70, keyAccounts: [{ company: 'Harbor', n: 35 }] });
  const text = panelCorpus(shown, { window: 'Last 30 days' });
  expect(text.split('\n')).toHaveLength(6);
  expect(text).toContain('recap: (none recorded)');
  expect(text).toContain('NOT LINKED TO AN ACCOUNT');
  expect(panelCorpus(panel([], { metric: 'meetingsHeld' }), { window: '', who: 'Ben' })).toBe('MEETINGS — none in this window for Ben.');
});

test('a range of one’s own ends with its last day, or today', () => {
  const now = new Date('2026-05-04T12:00').getTime();
  const day = (time: number): string => new Date(time).toLocaleString('sv');
  const own = windowOf({ range: 'custom', from: '2026-01-01', to: '2026-01-31' }, now);
  expect([day(own.since), day(own.until)]).toEqual(['2026-01-01 00:00:00', '2026-01-31 23:59:59']);
  expect(windowOf({ range: 'custom', from: '2026-01-01', to: '' }, now).until).toBe(new Date('2026-05-04T23:59:59.999').getTime());
  expect(day(windowOf({ range: 'week' }, now).since)).toBe('2026-04-28 00:00:00');
  expect(windowOf({ range: 'quarter' }, now, { month: 2, day: 1 }).label).toBe('Q2 FY27');
});
