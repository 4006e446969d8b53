/** How counters moved, measured only across installs that were there at the start; what new ones bring counts apart. */

// eslint-disable-next-line typescript/no-explicit-any -- a record's interface has no index signature of its own
export type Figures = { readonly installId?: string } & { readonly [metric: string]: any };
export type Snapshot = Figures & { readonly day: string };
export interface Change {
  now: number;
  then: number | null;
  delta: number | null;
  /** In percent, to one decimal. */
  pct: number | null;
  added: number;
}
export interface Window<Metric extends string> {
  installsCovered: number;
  installsNew: number;
  metrics: Record<Metric, Change>;
}

export function figureOf(from: object, metric: string): number {
  const value = Number((from as Figures)[metric]);
  return Number.isFinite(value) ? value : 0;
}

/** The newest of an install's snapshots, newest first, from that day or before. */
export function asOf<Taken extends { readonly day: string }>(snapshots: readonly Taken[] | undefined, cut: string): Taken | undefined {
  return snapshots?.find(({ day }) => day <= cut);
}

export function windowOf<Metric extends string>(
  reports: readonly Figures[],
  byInstall: ReadonlyMap<string, readonly Snapshot[]>,
  cut: string,
  metrics: readonly Metric[],
): Window<Metric> {
  const pairs = reports.flatMap((now) => (now.installId ? { now, before: asOf(byInstall.get(now.installId), cut) } : []));
  const covered = pairs.filter(({ before }) => before).length;
  const change = (metric: Metric): Change => {
    let [now, covers, was, added] = [0, 0, 0, 0];
    for (const pair of pairs) {
      const value = figureOf(pair.now, metric);
      now += value;
      if (!pair.before) added += value;
      else [covers, was] = [covers + value, was + figureOf(pair.before, metric)];
    }
    const delta = covers - was;
    const pct = was > 0 ? Math.round((delta * 1000) / was) / 10 : null;
    const moved = covered ? { delta, pct } : { delta: null, pct: null };
    // eslint-disable-next-line unicorn/no-thenable -- a figure, and never awaited
    return { now, then: covered ? was : null, ...moved, added };
  };
  return {
    installsCovered: covered,
    installsNew: pairs.length - covered,
    metrics: Object.fromEntries(metrics.map((metric) => [metric, change(metric)])) as Record<Metric, Change>,
  };
}
