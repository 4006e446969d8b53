import { figureOf, type Figures, type Snapshot } from '#team/usage/shared/trend-like.ts';

export interface SeriesPoint<Metric extends string> {
  day: string;
  /** How many installs were counted. */
  installs: number;
  v: Record<Metric, number>;
}

export interface UsageSeries<Metric extends string> {
  /** Takes in one day of an install. Each install's come in their order, whatever stands between them; none is kept. */
  take(row: Partial<Snapshot>): void;
  /** A silent install counts with its last numbers, and today with its live ones. */
  points(reports: readonly Figures[]): SeriesPoint<Metric>[];
}

/** Adds up what the whole fleet came to on each day. */
export function usageSeries<Metric extends string>(metrics: readonly Metric[], today: string): UsageSeries<Metric> {
  const latest = new Map<string, number[]>();
  /** By day: how many installs came, and how much more each metric was than on the day before. */
  const changes = new Map<string, number[]>();
  const none = (): number[] => [0, ...metrics.map(() => 0)];
  const point = (day: string, [installs = 0, ...sums]: readonly number[]): SeriesPoint<Metric> => ({
    day,
    installs,
    v: Object.fromEntries(metrics.map((metric, at) => [metric, sums[at] ?? 0])) as Record<Metric, number>,
  });
  const figures = (from: object): number[] => [1, ...metrics.map((metric) => figureOf(from, metric))];
  const add = (sums: readonly number[], more: readonly number[], sign = 1): number[] => sums.map((sum, at) => sum + sign * (more[at] ?? 0));
  return {
    take(row) {
      const { installId, day } = row;
      if (!installId || !day || day >= today) return;
      const now = figures(row);
      changes.set(day, add(add(changes.get(day) ?? none(), now), latest.get(installId) ?? [], -1));
      latest.set(installId, now);
    },
    points(reports) {
      let sums = none();
      const days = [...changes].toSorted(([a], [b]) => (a < b ? -1 : 1));
      const past = days.map(([day, change]) => point(day, (sums = add(sums, change))));
      return [
        ...past,
        point(
          today,
          reports.map(figures).reduce((total, own) => add(total, own), none()),
        ),
      ];
    },
  };
}
