import { expect, test } from 'vitest';
import { _computeEngagement } from '#outreach/tracking/shared/engagement.ts';
import { _leadEngFor } from './lead-engagement.ts';
import { _leadActionClean, _leadFieldHit, _leadScoreCfg, _leadScoreDefaults } from './lead-scoring.ts';

test('whatever was stored, the numbers are read within their bounds', () => {
  const defaults = _leadScoreDefaults();
  expect(_leadScoreCfg({})).toEqual(defaults);
  const leadScoring = {
    weights: { source: 150, engagement: 'much', recency: null, other: 5 },
    points: { open: '-500' },
    sourceDefault: null,
    sources: [{ match: ' ' }, { match: '(a+)+$' }, { match: '(' }],
    actions: [null, { points: 1 }],
  };
  const weights = { source: 100, engagement: defaults.weights.engagement, recency: 0 };
  expect(_leadScoreCfg({ leadScoring })).toEqual({
    ...defaults,
    origin: 'user',
    weights,
    points: { ...defaults.points, open: -100 },
    actions: [],
  });

  const many = Array.from({ length: 46 }, (_, at) => ({ id: `r${Math.max(at, 1)}`, points: at, when: { kind: 'room', roomKind: 'view' } }));
  const { actions, sources } = _leadScoreCfg({ leadScoring: { actions: many, sources: [{ match: ' fair ' }] } });
  expect([actions.length, actions[0]?.points, sources]).toEqual([40, 0, [{ match: 'fair', score: 45, label: '' }]]);
});

test.each([
  [
    { id: 'Big Win!', points: 500, cap: 50, when: { kind: 'ROOM', roomKind: 'View' } },
    { id: 'big_win_', points: 100, cap: 20, label: 'Opened their zone' },
  ],
  [
    { points: '5', cap: 0, repeat: 'yes', when: { kind: 'activity', activityType: 'Site Visit' } },
    { id: 'activity_site_visit', cap: 3, repeat: false, label: 'Logged a Site Visit' },
  ],
  [{ points: 5, when: { kind: 'field', field: 'budget', op: 'GTE', value: 3 } }, { when: { kind: 'field', field: 'budget', op: 'set' } }],
  [{ points: 5, when: { kind: 'zone', signal: 'constructor' } }, null],
  [{ when: { kind: 'room', roomKind: 'view' } }, null],
])('a rule is put in order or dropped: %j', (rule, clean) => {
  expect(_leadActionClean(rule)).toEqual(clean && expect.objectContaining(clean));
});

test.each([
  [0, 'set', '', true],
  [[], 'set', '', false],
  [' Yes ', 'equals', 'yes', true],
  [null, 'gte', '0', true],
  [undefined, 'gte', '0', false],
] as const)('a field that holds %j, asked %s %s', (held, op, value, hits) => {
  expect(_leadFieldHit({ held }, { field: 'held', op, value })).toBe(hits);
});

test('a lead’s rows count once, under its address and under both its ids', () => {
  const read = { id: 't1', contactId: 'c', toKey: 'ann@x.test', openCount: 1, clickCount: 2, sentAt: 1000, firstOpenAt: 9000 };
  const fetched = { id: 't2', toKey: 'ANN@x.test', openCount: 1, sentAt: 1000, firstOpenAt: 1002 };
  const actions = [
    { id: 'seen', points: 1, when: { kind: 'room', roomKind: 'view' } },
    { id: 'starred', points: 1, when: { kind: 'zone', signal: 'favorited' } },
  ];
  const mails = [
    { id: 's', status: 'sent', messageId: 'm' },
    { id: 'copy', dir: 'out' as const, messageId: 'm' },
    { id: 'd', status: 'draft' },
    { id: 'in' },
  ];
  const counted = _leadEngFor(
    { id: 'l', contactId: 'c', email: ' Ann@x.test' },
    {
      scoring: _leadScoreCfg({ leadScoring: { actions } }),
      trkByAddr: new Map([['ann@x.test', [read, fetched]]]),
      trkByCid: new Map([['c', [{ ...read }]]]),
      mailByCid: new Map([['l', mails]]),
      actByCid: new Map([['c', [{ id: 'a', activityType: 'meeting', status: 'done' }]]]),
      roomHits: new Map([
        ['l', { view: 2 }],
        ['c', { view: 1 }],
      ]),
    },
  );
  expect(counted).toMatchObject({ opens: 1, opensSuspect: 1, clicks: 1, sends: 1, replies: 1, meetings: 1 });
  expect(counted.actionHits).toEqual({ seen: 3 });
  expect(_leadEngFor({ id: 'l' })).toMatchObject({ opens: 0, touches: [], actionHits: {} });
  expect(_computeEngagement([read, fetched, { openCount: 1 }], [{ status: 'Replied' }, {}], [], ['ann@x.test', ''])).toEqual({
    sends: 2,
    opens: 1,
    opensSuspect: 1,
    clicks: 1,
    replies: 1,
  });
});
