/* eslint-disable unicorn/no-thenable -- a figure of the trends is called so, and none is awaited */
import { expect, test } from 'vitest';
import { eventRows, eventsPublished, zoneSplit } from './counts.ts';
import { windowOf } from './trend-like.ts';

test('an event counts once, and a zone where its readers stand', () => {
  const marketing = [
    { id: '1', name: 'Fair', eventToken: 't' },
    { id: '2', status: 'CANCELLED' },
    { id: '3', archivedAt: 'x' },
  ];
  const same = { title: 'Walk', startsAt: '2026-05-01' };
  const rows = eventRows([{ id: '1', name: 'Copy' }, same, { ...same }], marketing);
  expect(rows).toEqual([marketing[0], same]);
  expect(eventsPublished([...rows, { eventUrl: 'u', unpublishedAt: 'x' }])).toBe(1);
  const zones = [{ variant: 'work' }, { entityType: 'booking' }, { entityType: 'buyer_zone' }, { variant: 'team' }, {}];
  const live = zones.map((zone) => ({ ...zone, roomToken: 't' }));
  const down = { roomToken: 't', unpublishedAt: 'x' };
  expect(zoneSplit([...live, down])).toEqual({ zonesProspect: 1, zonesWork: 1, zonesTeam: 1, zonesHome: 1 });
});

test('growth is measured on installs that were there, and new ones count apart', () => {
  const reports = [{ installId: 'a', clicks: 4 }, { installId: 'b', clicks: 10 }, { clicks: 99 }];
  const taken = new Map([
    [
      'a',
      [
        { day: '2026-05-09', clicks: 9 },
        { day: '2026-05-02', clicks: 3 },
      ],
    ],
  ]);
  expect(windowOf(reports, taken, '2026-05-03', ['clicks'])).toEqual({
    installsCovered: 1,
    installsNew: 1,
    metrics: { clicks: { now: 14, then: 3, delta: 1, pct: 33.3, added: 10 } },
  });
  expect(windowOf(reports, taken, '2026-05-01', ['clicks']).metrics.clicks).toEqual({
    now: 14,
    then: null,
    delta: null,
    pct: null,
    added: 14,
  });
});
