import { expect, test } from 'vitest';
import { usageSeries } from './usage-series.ts';

test('a silent install counts with its last numbers, and today with the live ones', () => {
  const series = usageSeries(['clicks'], '2026-05-04');
  for (const row of [
    { installId: 'a', day: '2026-05-01', clicks: 1 },
    { installId: 'a', day: '2026-05-03', clicks: 5 },
    { installId: 'b', day: '2026-05-02', clicks: 10 },
    { installId: 'a', day: '2026-05-04', clicks: 99 },
  ])
    series.take(row);
  expect(series.points([{ installId: 'a', clicks: 7 }])).toEqual([
    { day: '2026-05-01', installs: 1, v: { clicks: 1 } },
    { day: '2026-05-02', installs: 2, v: { clicks: 11 } },
    { day: '2026-05-03', installs: 2, v: { clicks: 15 } },
    { day: '2026-05-04', installs: 1, v: { clicks: 7 } },
  ]);
});
