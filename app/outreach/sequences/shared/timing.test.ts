import { expect, test } from 'vitest';
import { judge } from './ab-test.ts';
import { _evAnchorMs, _evZoneOf, _zvParseHM } from './event-times.ts';
import { _evSeqStats } from './invite-stats.ts';
import { enrolStagger, gapFrom, paceWords, plan } from './plan.ts';
import { _anchorSpreadMs, applySendSchedule, dayMs, hourMs, type SendSchedule } from './schedule.ts';

const tz = 'America/New_York';
/** 15:00 in New York. */
const friday = Date.parse('2027-01-08T20:00Z');
const steps = [1, 2, 3].map((stepNum) => ({ stepNum }));

test.each<[string, number, SendSchedule, boolean[], string]>([
  ['off the weekend, at the hour', dayMs, { tz, sendHour: 9, skipWeekends: true }, [], '2027-01-11T14:00'],
  ['a first step keeps its time', dayMs, { tz, sendHour: 9, skipWeekends: true }, [true], '2027-01-11T20:00'],
  ['an answer goes on a Saturday too', dayMs, { tz, skipWeekends: true }, [true, true], '2027-01-09T20:00'],
  ['business days', 3 * dayMs, { tz, countWeekends: false }, [], '2027-01-13T20:00'],
  ['hours are no business days', 12 * hourMs, { tz, countWeekends: false }, [], '2027-01-09T08:00'],
  ['an hour out of range, in an unknown zone', dayMs, { tz: 'Nowhere/Land', sendHour: 30 }, [], '2027-01-09T23:00'],
  ['over a weekend of 49 hours', 302 * dayMs, { tz, sendHour: 0, skipWeekends: true }, [], '2027-11-08T05:00'],
  ['on the day the clocks change', 65 * dayMs, { tz, sendHour: 5 }, [], '2027-03-14T09:00'],
  ['at the same time of day in summer', 65 * dayMs, { tz }, [], '2027-03-14T19:00'],
])('the schedule: %s', (_, offset, sched, flags, due) => {
  expect(applySendSchedule(friday, offset, sched, ...flags)).toBe(`${due}:00.000Z`);
});

test('a wait of days is as long where the clocks change within it', () => {
  const days = (from: string, sendHour: number): string[] =>
    plan(steps, { nowMs: Date.parse(from), delayDays: 3, sched: { tz, sendHour } }).map(({ dueAt }) => dueAt.slice(5, 16));
  expect(days('2028-03-09T23:40-05:00', 9)).toEqual(['03-10T04:45', '03-12T13:00', '03-15T13:00']);
  expect(days('2028-10-30T16:00-04:00', 0)).toEqual(['10-30T20:05', '11-02T04:00', '11-05T04:00']);
  expect(days('2028-11-02T16:00-04:00', 0)).toEqual(['11-02T20:05', '11-05T04:00', '11-08T05:00']);
});

test('steps never share a day, the spread never adds up, and what falls behind the event is cut', () => {
  const sched = { tz, sendHour: 9, skipWeekends: true };
  const planned = plan(steps, { nowMs: friday, delayDays: 0, sched, spreadMs: 60_000, cutoffMs: Date.parse('2027-01-12T05:00Z') });
  expect(planned.map(({ dueAt, cut }) => [dueAt.slice(5, 16), cut])).toEqual([
    ['01-08T20:05', undefined],
    ['01-11T14:01', undefined],
    ['01-12T14:01', true],
  ]);
  const gaps = Array.from({ length: 300 }, (_, k) => gapFrom(enrolStagger)(k));
  expect(gaps.filter((gap) => gap < 10_000 || gap > 30_000)).toEqual([]);
  const spreads = Array.from({ length: 300 }, (_, k) => _anchorSpreadMs(`c${k}`));
  expect(spreads.filter((spread) => spread < 0 || spread > hourMs / 2)).toEqual([]);
  expect(new Set(spreads).size).toBeGreaterThan(250);
  expect([paceWords(50), paceWords(2000)]).toEqual(['', 'The first steps go out one after another, over about 11 hours.']);
});

test.each([
  ['5:30 PM', 17, 30],
  ['5 p.m.', 17, 0],
  ['12 AM', 0, 0],
  ['12:15 pm', 12, 15],
  ['at 17:30', 17, 30],
  ['12 noon', 12, 0],
  ['Noon to 2 PM', 12, 0],
  ['9:30'],
  ['2026-08-10'],
] as [string, number?, number?][])('the time %s', (written, hour, minute) =>
  expect(_zvParseHM(written)).toEqual(hour === undefined ? null : { hour, minute }),
);

test('the reminder of the day goes four hours before the start, on the clock of the event', () => {
  const at = (time: string): number => _evAnchorMs('event_day_of', 2027, 6, 15, { start_time: time }, 'c1')! - _anchorSpreadMs('c1');
  expect([at('7:30 PM (PT)'), at('2 AM Eastern')]).toEqual(['2027-07-15T22:30Z', '2027-07-15T02:00Z'].map(Date.parse));
  expect(at('evening')).toBe(new Date(2027, 6, 15, 8).getTime());
  expect(_evZoneOf({ when: 'Central Park, 6 pm' })).toBe('');
  // Thanks for a fair wait for its last day; an end before its start is a slip of the pen.
  const thanked = (endDate: string): number => _evAnchorMs('event_day_after', 2027, 6, 15, { endDate }, '')!;
  expect(['2027-07-17', '2027-07-01', ''].map(thanked)).toEqual([18, 16, 16].map((day) => new Date(2027, 6, day, 10).getTime()));
  expect(_evAnchorMs('constructor', 2027, 6, 15, {}, 'c1')).toBeNull();
});

test.each([
  [
    [40, 12],
    [40, 20],
    'leader',
    'B leads 50% vs 30% on 40/40 sends -- 93% confidence, not yet a call; about 55 more sends per arm would tell.',
  ],
  [[200, 30], [200, 55], 'winner', 'B wins: 28% vs 15% open rate on 200/200 sends (100% confidence).'],
  [[200, 50], [200, 50], 'no_difference', 'No real difference: 25% vs 25% on 200/200 sends. Keep A and move on.'],
  [[5, 0], [5, 5], 'too_early', 'Too early: 5 sends in the smaller arm; 30 is the floor to say anything.'],
  [[0, 0], [0, 0], 'too_early', 'No tracked mail has gone out so far.'],
  [[5, 1], [0, 0], 'too_early', 'Only one arm has sent so far.'],
])('arms of %j and %j: %s', (a, b, kind, text) => {
  expect(judge([a, b].map(([n = 0, hits = 0], at) => ({ key: 'AB'[at]!, n, hits })))).toMatchObject({ kind, text });
});

test('an invitee has replied only when they wrote after their first invite', () => {
  const row = (contactId: string, status: string, more = {}) => ({
    id: '',
    sequenceId: 's',
    contactId,
    status,
    sentAt: '2027-01-08T10:00Z',
    ...more,
  });
  const rows = [
    row('a', 'sent'),
    row('a', 'handed'),
    row('b', 'sent'),
    row('c', 'cancelled', { cancelReason: 'bounced' }),
    row('d', 'sent', { invHidden: true }),
  ];
  const stats = _evSeqStats(
    rows,
    's',
    { a: { email: 'A@x.io' }, b: { email: 'b@x.io' } },
    { 'a@x.io': '2027-01-08T09:00Z', 'b@x.io': '2027-01-07' },
  );
  expect(stats).toMatchObject({
    contacts: 3,
    sent: 2,
    pending: 1,
    replied: 1,
    repliedSet: { a: 1 },
    byC: { c: { sent: 0, bounced: true } },
  });
});
