import { expect, test } from 'vitest';
import { closedAt } from './closed-at.ts';
import { before, of } from './fiscal-quarters.ts';

const day = (time: number): string => new Date(time).toLocaleDateString('sv');

test.each([
  ['2025-05-10', undefined, '2025-Q2', 'Q2 2025', '2025-04-01'],
  ['2025-11-10', { month: 13, day: 0 }, '2025-Q4', 'Q4 2025', '2025-10-01'],
  ['2025-01-15', { month: 2, day: 1 }, '2025-Q4', 'Q4 FY25', '2024-11-01'],
  ['2025-03-31', { month: 4, day: 1 }, '2025-Q4', 'Q4 FY25', '2025-01-01'],
  ['2025-04-01', { month: 4, day: 1 }, '2026-Q1', 'Q1 FY26', '2025-04-01'],
  ['2025-01-10', { month: 1, day: 15 }, '2024-Q4', 'Q4 FY24', '2024-10-15'],
  ['2025-05-01', { month: 1, day: 31 }, '2025-Q2', 'Q2 FY25', '2025-05-01'],
])('%s, with a year from %o, is in %s', (moment, from, key, label, begins) => {
  const quarter = of(`${moment}T00:00`, from);
  expect([quarter.key, quarter.label, day(quarter.start)]).toEqual([key, label, begins]);
  // The quarters tile the year: each begins one millisecond after the one before it.
  const earlier = before(quarter, from);
  expect([earlier.end + 1, of(quarter.start, from).key, of(quarter.start - 1, from).key]).toEqual([quarter.start, key, earlier.key]);
});

const today = '2026-03-10T09:00:00.000Z';
test.each([
  ['closed in the app before its forecast', { closeDate: '2026-04-30', stageHistory: [{ stage: 'Closed Won', at: today }] }, today],
  ['recorded afterwards', { closeDate: '2025-02-11', closedAt: today }, '2025-02-11'],
  ['moved again since', { stageHistory: JSON.stringify([{ stage: 'Closed Lost', at: '2025-01-01' }]), stageEnteredAt: today }, today],
  ['without a readable time', { closeDate: ' 2025-02-11', updatedAt: 'once' }, '2025-02-11'],
  ['without any date', {}, ''],
])('the close day of a deal %s', (_, fields, day) => {
  expect(closedAt({ stage: 'Closed Won', ...fields })).toBe(day);
});
