import { expect, test } from 'vitest';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import { byAccount, monthsOf } from './activity.ts';
import { applyPicked, applySaid, applyWhys, readsOf, reasonOf, talksOf, whysOf } from './analysis.ts';
import { apply, textOf } from './reports.ts';
import { forecastOf, quartersOf, quotaOfQuarter } from './review.ts';

const now = new Date('2026-03-10T09:00').getTime();
const deal = (id: string, closeDate: string, stage = 'Closed Won', more: object = {}) => ({
  id,
  name: id,
  stage,
  amount: 1000,
  closeDate,
  stageEnteredAt: `${closeDate}T12:00`,
  ...more,
});

test('the review reaches back to the first close, and leaves out what is to come', () => {
  const { quarters = [], deals } = quartersOf(
    [
      deal('a', '2026-03-09'),
      deal('b', '2026-03-12'),
      deal('c', '2026-01-02', 'Closed Lost'),
      deal('d', '2026-03-10'),
      deal('open', '2026-03-09', 'Proposal'),
    ],
    { amount: 90_000, period: 'month' },
    now,
  );
  expect(quarters).toHaveLength(4);
  expect(quarters[0]).toMatchObject({ label: 'Q1 2026', won: 2, wonAmount: 2000, lost: 1, quota: 270_000, current: true });
  expect(deals.map(({ id }) => id)).toEqual(['d', 'a', 'c']);
  const long = (year: number): number | undefined => quartersOf([deal('a', `${year}-03-01`)], {}, now).quarters?.length;
  expect([long(2018), long(2010)]).toEqual([33, 40]);
  expect([quotaOfQuarter({ amount: 100, period: 'year' }), quotaOfQuarter({ amount: 100 })]).toEqual([25, 100]);
});

test('open deals stand in the forecast by how sure they are and when they close', () => {
  const open = [
    deal('a', '2026-03-20', 'Customer Commit'),
    deal('b', '2026-03-20', 'Proposal', { forecastCategory: 'Commit' }),
    deal('c', '2026-05-01', 'Proposal'),
    deal('d', '', 'Proposal', { closeDate: '' }),
  ];
  expect(forecastOf(open, now).map(({ label, deals }) => [label, deals])).toEqual([
    ['Commit', 2],
    ['Pipeline', 1],
    ['Q2 2026', 1],
  ]);
});

test('the newest ten reports travel as plain text, and none that says next to nothing', () => {
  const long = 'They chose us because the log is complete. '.repeat(3);
  const html = `<style>p{}</style><p>${long}</p><ul><li>One &amp; two</li></ul>`;
  expect(textOf({ dealReport: { html } })).toBe(`${long.trim()}\nOne & two`);
  const deals = Array.from({ length: 12 }, (_, at) => ({
    ...deal(`d${at}`, `2026-02-${28 - at}`),
    dealReport: { markdown: at ? long : 'Short.' },
  }));
  const record = apply(quartersOf(deals, {}, now), deals);
  expect([record.deals[0]?.rp, record.deals[1]?.rp, record.deals[10]?.rp, record.deals[11]?.rp]).toEqual([
    undefined,
    'r0',
    'r9',
    undefined,
  ]);
});

test('a meeting that is kept as a call counts once, and only counts leave', () => {
  const bundle = {
    threads: [{ msgs: [{ at: '2026-03-01T10:00' }, { at: '2026-04-01T10:00' }] }],
    calls: [
      { at: '2026-03-02T10:00', meeting: true },
      { at: '2026-03-03T10:00', meeting: true },
    ],
    notes: [{ createdAt: '2026-02-03T10:00' }, { createdAt: '2026-02-04T10:00', system: true }],
    meetings: [{ at: '2026-03-03T10:00', done: true }],
  };
  expect(monthsOf([bundle], now)).toEqual([
    ['2026-02', 0, 0, 0, 1],
    ['2026-03', 2, 1, 1, 0],
  ]);
});

test('a reason that was picked outranks the one that the words give', () => {
  expect(['', 'Two meetings and a reply.', 'Price was too high, the price again. Budget.', 'Who knows'].map(reasonOf)).toEqual([
    '',
    'Engagement',
    'Price',
    'Not stated',
  ]);
  const record = quartersOf([deal('a', '2026-03-01'), deal('b', '2026-03-02')], {}, now);
  applyWhys(record, whysOf([{ oppId: 'a', narrative: 'The price.', cycleDays: 12 }]));
  applyPicked(record, [
    { id: 'a', closeReason: 'Other' },
    { id: 'b', closeReason: 'price' },
  ]);
  expect(record.deals).toMatchObject([{ id: 'b' }, { id: 'a', reason: 'Other', picked: true, cycle: 12, why: 'The price.' }]);
  expect(record.deals[0]).not.toHaveProperty('reason');
  // Without a pick, the rep's own words tell it, and never that there were meetings.
  const told = {
    'They trust us': 'Relationship',
    'Zu teuer': 'Price',
    'Trop cher, délai trop long, trop cher': 'Price',
    'Preisführer war ein Mitbewerber': 'Competition',
    'Niemand weiß es': 'Other',
    '': 'Not stated',
  };
  for (const [wonReason, reason] of Object.entries(told)) {
    const deals = [{ ...deal('a', '2026-03-01'), wonReason }];
    const reviewed = applyWhys(quartersOf(deals, {}, now), whysOf([{ oppId: 'a', narrative: 'Won after 3 days. 2 meetings took place.' }]));
    expect(applySaid(reviewed, deals as Opportunity[]).deals).toMatchObject([{ reason }]);
  }
});

test('of two reads of one view the newer counts, however the rep’s name is spelled, and one of the last days takes no quarter’s place', () => {
  const read = { metric: 'won', evaluation: 'Good.', since: '2026-01-01T00:00', until: '2026-03-01T00:00' };
  // As the Team page keeps it: its own label names the rep and the period, too.
  const kept = { ...read, metricLabel: 'Deals won', label: 'Deals won · whole team · Q1 2026' };
  const reads = readsOf([
    { ...read, rep: 'Ann', runAt: '2026-03-01' },
    { ...read, rep: 'ANN', runAt: '2026-03-03' },
    { ...kept, runAt: '2026-03-01' },
    { ...kept, since: '2026-02-22T00:00', runAt: '2026-03-02' },
    { metric: 'won' },
  ]);
  expect(reads.map(({ rep, per, label }) => [rep, per, label])).toEqual([
    ['ANN', '2026-Q1', 'Overview'],
    ['', '', 'Deals won'],
    ['', '2026-Q1', 'Deals won'],
  ]);
});

test('each conversation is told once, by its evaluation where there is one, and never as a pasted invitation', () => {
  const evals = byAccount(
    [
      { entityType: 'Contact', entityId: 'c1', aiEvaluation: 'They are ready.', aiNextSteps: ['Send it'], date: '2026-03-02' },
      { aiEvaluation: 'Lost' },
    ],
    [{ id: 'c1', companyId: 'Comp-1' }],
  );
  const account = {
    name: 'Marsvik',
    evals: evals.get('Comp-1') ?? [],
    calls: [
      { at: '2026-03-02T10:00', meeting: true, subject: 'Plan' },
      { at: '2026-03-01T10:00', meeting: false, text: 'From: mia@marsvik.example\nJoin the meeting' },
      { at: '2026-02-03T10:00', meeting: false, text: 'Von: Mia Groß\nGesendet: Dienstag\nBetreff: Angebot\n\nHallo' },
      { at: '2026-02-02T10:00', meeting: true, text: 'Join with Google Meet: https://meet.google.com/abc-defg-hij' },
      { at: '2026-02-01T10:00', meeting: false, text: 'They join with Google next year.' },
      { at: '2026-04-01T10:00', meeting: false, summary: 'To come' },
    ],
    meetings: [{ at: '2026-03-02T10:00', done: true, label: 'Plan' }],
  };
  expect(talksOf([account], now)).toEqual([
    { at: '2026-03-02', kind: 'meeting', account: 'Marsvik', title: 'Plan', sum: 'They are ready.\nNext steps:\n- Send it', ai: true },
    { at: '2026-03-01', kind: 'call', account: 'Marsvik', title: 'Call', sum: '' },
    { at: '2026-02-03', kind: 'call', account: 'Marsvik', title: 'Call', sum: '' },
    { at: '2026-02-02', kind: 'meeting', account: 'Marsvik', title: 'Meeting', sum: '' },
    { at: '2026-02-01', kind: 'call', account: 'Marsvik', title: 'Call', sum: 'They join with Google next year.' },
  ]);
  // A second call on that day was another conversation.
  const second = { at: '2026-03-02T15:00', meeting: false, text: 'Asked for the price list.' };
  expect(talksOf([{ ...account, calls: [...account.calls, second] }], now).slice(0, 2)).toMatchObject([
    { kind: 'call', sum: 'Asked for the price list.' },
    { kind: 'meeting', sum: expect.stringContaining('They are ready.') },
  ]);
});
