import { expect, test } from 'vitest';
import { dealMoney, productNames, worthOf } from './money.ts';
import { quotaOf } from './quota.ts';
import { bestContact, nextQuarterEnd, stallOf, SYS_NOTE } from './stall.ts';

const now = Date.parse('2026-11-10T12:00:00Z');
const inDays = (days: number): string => new Date(now + days * 86_400_000).toISOString();

test.each([
  [{ stage: 'Qualified', stageEnteredAt: inDays(-22) }, {}, true, 'nothing for 22 days (since the stage change)'],
  [{ createdAt: inDays(-21) }, {}, false, 'last: the stage change, 21 days ago'],
  [{ stage: 'Proposal', createdAt: inDays(-40) }, { noteAt: now - 15 * 86_400_000 }, true, 'nothing for 15 days (since a note)'],
  [{ createdAt: inDays(-40), closeDate: '2026-12-25' }, { pushedAt: 1 }, false, 'close date pushed out to 2026-12-25'],
  [{ createdAt: inDays(-40), closeDate: '2026-12-10' }, { pushedAt: 1 }, true, 'nothing for 40 days (since the stage change)'],
  [{ stage: 'proposal', createdAt: inDays(-90) }, {}, false, 'no stall rule for this stage'],
  [{ createdAt: 'once' }, {}, false, 'no dates'],
])('the stall verdict of %o', (deal, signals, stalling, why) => {
  expect(stallOf(deal, signals, now)).toMatchObject({ stalling, why });
});

test('the app’s own lines are told from a person’s', () => {
  const own = ['Opportunity “Loggers” won', 'Ada Berg was unenrolled in sequence Spring', '✅ Meeting held: demo', 'Auto-logged call'];
  expect([...own, 'The stage moved for them', 'Emailed Ada'].filter((text) => SYS_NOTE.test(text))).toEqual(own);
});

test('a stalled deal is pushed to the end of the next quarter, and its most senior reachable person is asked', () => {
  expect([now, Date.parse('2026-01-01T00:00'), Date.parse('2025-12-31T23:59')].map(nextQuarterEnd)).toEqual([
    '2027-03-31',
    '2026-06-30',
    '2026-03-31',
  ]);
  const people = [
    { id: 'clerk', email: 'a@x.example' },
    { id: 'vp', email: 'b@x.example', jobTitle: 'Vice President, Sales' },
    { id: 'ceo', email: 'c@x.example', jobTitle: 'CEO', status: 'opt-out' },
  ];
  expect(['clerk', 'ceo'].map((contactId) => bestContact(people, { contactId })?.id)).toEqual(['clerk', 'vp']);
});

test('commission is paid period by period, and at the higher rate past the target', () => {
  const won = [0, 150_000, 0, 0, 40_000, 0, 0, 0, 0, 0, 0, 0];
  const today = new Date(2026, 5, 21);
  expect(quotaOf({ quotaAmount: 100_000, commissionRate: 10, commissionAccel: 15, compSalary: 73_000 }, won, today)).toMatchObject({
    pct: 40,
    daysLeft: 10,
    perDayNeeded: 6000,
    commPeriod: 4000,
    commYtd: 21_500,
    projectedPay: 34_400 + 21_500,
    ote: 113_000,
  });
  expect(quotaOf({ quotaAmount: 380_000, quotaPeriod: 'year', compOTC: 60_000 }, won, today)).toMatchObject({
    commYtd: 30_000,
    ote: 60_000,
  });
});

test('the quota’s quarter is that of the fiscal year, also over the turn of the year', () => {
  const config = { quotaAmount: 100_000, commissionRate: 10 };
  // Begun on February 1, 2026: 30,000 in September, 60,000 in December and 20,000 in January.
  const won = [0, 0, 0, 0, 0, 0, 0, 30_000, 0, 0, 60_000, 20_000];
  expect(quotaOf(config, won, new Date(2027, 0, 2), { month: 2, day: 1 })).toMatchObject({ won: 80_000, daysLeft: 30, commYtd: 11_000 });
});

test('a product with a comma in its name is one product wherever the catalog is known', () => {
  const catalog = ['Support, a year', 'Support', 'Logger', undefined];
  const names = (product: string): string[] => productNames({ product }, catalog);
  expect(names('Logger, support,  a year; Gateway')).toEqual(['Logger', 'support,  a year', 'Gateway']);
  expect([names('Support, Logger'), names(' ,'), productNames({ product: 'Support, a year' })]).toEqual([
    ['Support', 'Logger'],
    [],
    ['Support', 'a year'],
  ]);
  const won = { id: 'd1', stage: 'Closed Won', amount: 500, product: 'Support, a year' };
  expect(worthOf([won], '2026-11-10', catalog).byProduct).toEqual([['Support, a year', 500]]);
});

test('the amount of a deal shows to the cent, and one that nobody can read as it was written', () => {
  expect([3692.05, '1.234,50', '18,500', 0, undefined, 'on request'].map(dealMoney)).toEqual([
    '$3,692.05',
    '$1,234.50',
    '$18,500',
    '',
    '',
    'on request',
  ]);
});
