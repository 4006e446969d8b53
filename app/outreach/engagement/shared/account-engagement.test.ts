import { expect, test, vi } from 'vitest';
import { compareOf, forPage, readOf, type Reading } from './account-engagement.ts';
import { baselineFor, cleanBaseline, cleanBaselines, type Numbers } from './baseline.ts';
import { DAY, type EngagementEvent } from './cycles.ts';
import { fromOk, returnOf, showing } from './engagement-return.ts';

const zero = new Date(2026, 0, 1, 12).getTime();
const on = (day: number, kind: string, who = 'dana'): EngagementEvent => ({ at: new Date(zero + day * DAY).toISOString(), kind, who });
const read = (day: number, ...events: EngagementEvent[]): Reading => readOf({ events, nowMs: zero + day * DAY });

test('opens, and what lies days ahead, make no cycle', () => {
  const reading = read(5, on(1, 'open'), on(7, 'in'));
  expect([reading.label, forPage(reading), read(5, on(5.8, 'in')).status]).toEqual(['Nothing yet', null, 'open']);
});

test('mail into silence is chasing until the restart time has passed; their act always opens a cycle', () => {
  const mails = [0, 70, 95, 110].map((day) => on(day, 'out'));
  const text = 'They went quiet: nothing came back after you wrote, and 2 emails since with no answer.';
  expect(read(120, ...mails)).toMatchObject({ status: 'ended', score: 1, days: 90, chased: 2, gaps: [{ key: 'ended', text }] });
  expect(read(151, ...mails, on(150, 'out'))).toMatchObject({ status: 'open', cycleNo: 2, cycles: [{ days: 90, heard: false }] });
  expect(read(112, ...mails, on(111, 'in')).cycleNo).toBe(2);
});

test('their acts raise the score, and the user’s own mail never does', () => {
  const standard = [on(0, 'out'), on(3, 'in'), on(10, 'meeting'), on(20, 'out'), on(34, 'meeting', 'tomas')];
  const busy = [...standard, ...['a', 'b', 'c', 'd'].flatMap((who, at) => [on(40 + at, 'in', who), on(41 + at, 'meeting', who)])];
  const pushed = [...standard, ...[36, 37, 38, 39, 40, 41].map((day) => on(day, 'out'))];
  expect([standard, busy, pushed].map((events) => read(45, ...events).score)).toEqual([5, 10, 4]);
  expect(read(45, ...pushed).gaps.map(({ key }) => key)).toEqual(['reply', 'nozone']);
});

test('calls are held against the meetings that are usual, which it names', () => {
  const calls = [5, 12, 20, 30].map((day) => on(day, 'call'));
  const { gaps } = read(90, on(0, 'out'), on(1, 'in'), ...calls, on(88, 'in'));
  const said = gaps.find(({ key }) => key === 'meetings')?.text;
  expect(said).toMatch(/^Fewer meetings than usual: 0 meetings and 4 calls, where \d meetings are usual by now/);
});

test('whom the user has only just written to is not told as cold or quiet', () => {
  expect(read(1, on(0, 'out'))).toMatchObject({ score: 1, label: 'Just begun', gaps: [] });
  expect(read(4, on(0, 'out'))).toMatchObject({ score: 1, label: 'Cold', gaps: [{ key: 'reply' }, { key: 'people' }, { key: 'recency' }] });
});

test('the history has one point a day, in the order of the days', () => {
  const first = read(3, on(0, 'out'));
  const again = readOf({ events: [on(0, 'out'), on(1, 'in')], nowMs: zero + 3.1 * DAY, prev: first });
  expect(again.history).toEqual([{ d: '2026-01-04', s: again.score }]);
  // The deal was closed as of an earlier day.
  const closed = readOf({ events: [on(0, 'out'), on(1, 'in')], nowMs: zero + 2 * DAY, prev: again });
  expect(closed.history.map(({ d }) => d)).toEqual(['2026-01-03', '2026-01-04']);
});

test('the baseline is that of the longest product, of the one that it shares, or the preset', () => {
  const of = (cycleDays: number): { new: Numbers } => ({ new: cleanBaseline({ cycleDays }) });
  const baselines = { main: 'c', products: { a: of(60), b: of(120), c: { with: 'b' }, d: { with: 'none' } } };
  expect(baselineFor(baselines, ['a', 'c', 'b'], 'new')).toMatchObject({ cycleDays: 120, productId: 'c' });
  expect(baselineFor(baselines, [], 'existing')).toMatchObject({
    cycleDays: 60,
    label: 'your answers for this product, adjusted for an existing customer',
  });
  expect(baselineFor(baselines, ['d'], 'new').source).toBe('preset');
  expect(cleanBaseline({ cycleDays: 1000, replyDays: 0.1 })).toMatchObject({ cycleDays: 720, replyDays: 0.25 });
  expect(cleanBaselines({ preset: 'constructor', products: { a: { with: 'a' } } })).toMatchObject({ preset: 'mid', products: {} });
  const catalogue = Object.fromEntries(Array.from({ length: 60 }, (_, at) => [`p${at}`, { with: 'main' }]));
  expect(cleanBaselines({ products: catalogue }).products).toEqual(catalogue);
});

test('a score is placed among at least three', () => {
  expect([compareOf(8, [3, 8]).text, compareOf(8, [3, 5, 8, 9, null]).text, compareOf(1, [3, 5, 8]).rank]).toEqual([
    '',
    'About the middle of your open deals (2 of 4).',
    3,
  ]);
});

test.each<[boolean, EngagementEvent[], string | undefined, string?]>([
  [false, [on(1, 'in')], 'they are in touch again', '1 email from them'],
  [false, [on(0.2, 'in'), on(2, 'out')], undefined],
  [false, [on(1, 'also'), on(2, 'also')], 'they are in touch again', '2 things from them'],
  [true, [on(-3, 'in'), on(1, 'in')], undefined],
  [true, [on(-3, 'in'), on(1, 'in', 'tomas'), on(2, 'zoneAct')], 'someone new on their side', '1 email from them, 1 time on the zone'],
  [true, [on(1, 'click', 'tomas')], undefined],
  [true, [on(-3, 'in'), on(28, 'zoneVisit')], 'back on the zone after 31 quiet days', '1 time on the zone'],
  [true, [on(-3, 'in'), on(26, 'zoneVisit')], undefined],
  [true, [on(50, 'zoneVisit', '')], undefined],
])('after a deal won (%s), %j is a return: %s', (won, events, why, what) => {
  const back = returnOf(events, zero + DAY / 2, { won, nowMs: zero + 60 * DAY });
  expect([back?.why, back?.what]).toEqual([why, what]);
});

test('a return that was put aside shows again with a later act, and tracking starts between the close and today', () => {
  const back = returnOf([on(1, 'in')], zero, { won: false, nowMs: zero + 9 * DAY });
  expect(['2026-01-02', '2026-01-01', 'never'].map((day) => showing(back, day))).toEqual([false, true, true]);
  expect(['2026-01-01', '2026-01-02', '2026-01-09T10:00', '2026-01-10', 'x'].map((day) => fromOk(day, '2026-01-02', '2026-01-09'))).toEqual(
    [false, true, true, false, false],
  );
});

test('a cycle begins on the user’s own day, also in Auckland', () => {
  vi.stubEnv('TZ', 'Pacific/Auckland');
  const reading = readOf({ events: [{ at: '2026-12-31T20:00:00Z', kind: 'out', who: 'dana' }], nowMs: Date.parse('2027-01-02T20:00:00Z') });
  vi.unstubAllEnvs();
  expect([reading.start, reading.history]).toMatchObject(['2027-01-01', [{ d: '2027-01-03' }]]);
});
