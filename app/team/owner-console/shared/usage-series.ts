import { figureOf, type Figures, type Snapshot } from '#team/usage/shared/trend-like.ts';

export interface SeriesPoint<Metric extends string> {
  day: string;
  /** How many installs were counted. */
  installs: number;
  v: Record<Metric, number>;
}

/** What the whole fleet came to on each day; an install that was silent counts with its last numbers, and today with its live ones. */
export function usageSeries<Metric extends string>(
  history: readonly Partial<Snapshot>[],
  reports: readonly Figures[],
  metrics: readonly Metric[],
  today: string,
): SeriesPoint<Metric>[] {
  const point = (day: string, counted: readonly object[]): SeriesPoint<Metric> => {
    const sum = (metric: Metric): number => counted.reduce((total, one) => total + figureOf(one, metric), 0);
    return {
      day,
      installs: counted.length,
      v: Object.fromEntries(metrics.map((metric) => [metric, sum(metric)])) as Record<Metric, number>,
    };
  };
  const rows = history.filter((row): row is Snapshot => Boolean(row.installId && row.day && row.day < today));
  const byDay = Map.groupBy(
    rows.toSorted((a, b) => (a.day < b.day ? -1 : 1)),
    ({ day }) => day,
  );
  const latest = new Map<string | undefined, Snapshot>();
  const points = [...byDay].map(([day, taken]) => {
    for (const row of taken) latest.set(row.installId, row);
    return point(day, [...latest.values()]);
  });
  return [...points, point(today, reports)];
}
