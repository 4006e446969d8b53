import { afterEach, expect, test, vi } from 'vitest';
import { factsOf, summaryOf } from './zone-activity.ts';

afterEach(() => void vi.unstubAllEnvs());

test('a visit on a Sunday evening belongs to that day and its week', () => {
  vi.stubEnv('TZ', 'America/New_York');
  const activity = [{ kind: 'view', ref: 'm', at: '2026-12-07T02:00:00.000Z' }];
  const summary = summaryOf({ id: 'z', activity, content: { viewers: { m: { name: 'Mia Holm' } } } });
  expect(summary && factsOf(summary)).toMatchObject([
    { text: '1 visit\nWeek of Nov 30: 1 visit', at: '2026-12-06' },
    { title: 'Mia Holm', at: '2026-12-06' },
  ]);
});
