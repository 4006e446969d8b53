import { expect, test } from 'vitest';
import type { Opportunity } from '../../shared/opportunity.ts';
import { make, openedOf, stale } from './close-auto.ts';

test('a sweep writes four reports, the latest first, tries none twice, and leaves a colleague theirs', async () => {
  const won = { stage: 'Closed Won', stageHistory: [{ stage: 'Closed Won', at: '2026-03-01T00:00:00.000Z' }] };
  const deals: Opportunity[] = Array.from({ length: 10 }, (_, at) => ({ ...won, id: `d${at}`, closeDate: `2026-03-1${at}` }));
  deals.push({ ...won, id: 'imported', closeDate: '2026-09-01', source: 'Pipeline CRM' }, { id: 'open', stage: 'Proposal' });
  deals.push({ id: 'from a file', stage: 'Closed Lost', closeDate: '2026-09-02' }, { ...won, id: 'theirs', closeDate: '2026-10-01' });
  const [written, lines, timers]: [string[], string[], (() => unknown)[]] = [[], [], []];
  const run = make({
    opps: () => deals,
    reviewOf: (id) => (id === 'd0' ? null : {}),
    closedDayOf: () => '',
    looksAfter: ({ id }) => id !== 'theirs',
    rebuild: async () => {},
    reportsOn: () => true,
    markTried: async (id) =>
      Object.assign(
        deals.find((deal) => deal.id === id)!,
        { dealReportAutoAt: 'now' },
      ),
    writeReport: async (id) => ({ ok: written.push(id) > 1 }),
    log: (line) => lines.push(line),
    after: (_, work) => timers.push(work),
  });
  expect(await Promise.all([run.sweep(), run.sweep()])).toMatchObject([{ waiting: 6 }, { busy: true }]);
  expect(lines).toEqual([
    '[deals] closed deals: 1 review(s) brought into step, 3 report(s) written, 1 could not be written, 6 still to write',
  ]);
  run.soon();
  run.soon();
  await Promise.all(timers.map((work) => work()));
  expect([timers.length, written.join(' ')]).toEqual([1, 'd9 d8 d7 d6 d5 d4 d3 d2']);
});

test('a deal opens by its own stamps before the account’s first touch, and never after its close', () => {
  const [closed, touch] = ['2026-06-01T00:00:00.000Z', Date.parse('2020-01-01')];
  const history = [{ stage: 'Qualified', at: '2026-02-01T00:00:00.000Z' }];
  expect(openedOf({ id: 'd', startedAt: '2026-07-01', createdAt: '2026-03-01' }, closed, history, touch)).toBe(history[0]?.at);
  expect(openedOf({ id: 'd', createdAt: '2026-08-01' }, closed, [], touch)).toBe('2020-01-01T00:00:00.000Z');
  const reviews = [
    { closedAt: '2026-06-02' },
    { closedAt: '2026-06-01', openedAt: '2026-06-03' },
    { contactsEngaged: 1 },
    { closedAt: '2026-06-01' },
  ];
  expect(reviews.map((review) => stale(review, '2026-06-01'))).toEqual([true, true, true, false]);
});
