/** Reads of the days that installs told of: thousands of installs have a row for each day of years. */
import type { App } from '#core/server/app.ts';
import { keptByKey } from '#core/server/perf/table-watch.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { service, type Service } from '#core/server/feature.ts';
import { metrics, type Metric, type UsageDay } from '#team/usage/shared/usage-report.ts';
import type { Snapshots } from '../shared/rosters.ts';
import { usageSeries, type UsageSeries } from '../shared/usage-series.ts';

/**
 * The days that an install is compared with: its newest one on or before each of the cuts, the latest first. Their ids
 * begin with the install's, so the others are never read.
 */
export async function snapshotsOf({ store }: App, installIds: readonly string[], cuts: readonly string[]): Promise<Map<string, Snapshots>> {
  const found = new Map<string, Snapshots>();
  store.ensureTable('usage_history');
  await eachInSteps(installIds, (installId) => {
    const counted = 'SELECT count(*) AS count, min(id) AS first FROM usage_history WHERE id > ? AND id < ?';
    const [{ count = 0, first = '' } = {}] = store.rawAll<{ count: number; first: string | null }>(counted, [
      `${installId}|`,
      `${installId}}`,
    ]);
    const latest = 'SELECT max(id) AS id FROM usage_history WHERE id > ? AND id <= ?';
    const ids = cuts.map((cut) => store.rawAll<{ id: string | null }>(latest, [`${installId}|`, `${installId}|${cut}`])[0]?.id ?? '');
    const days = [...new Set(ids)].flatMap((id) => store.get('usage_history', id) ?? []).toSorted((a, b) => (a.day < b.day ? 1 : -1));
    found.set(installId, { count, firstDay: (first ?? '').slice(installId.length + 1), days });
  });
  return found;
}

type FleetDays = (today: string) => Promise<UsageSeries<Metric>>;
/** The days of the whole fleet before today. */
export const fleetDays: Service<FleetDays> = service('usage of the fleet by day');

/** Read once a day: one that is over changes only where an install is taken off the list. */
export function makeFleetDays(app: App): FleetDays {
  return keptByKey(
    app,
    'usage of the fleet before',
    () => app.store.tableVersion('removed_install'),
    async (today) => {
      const series = usageSeries(metrics, today);
      await app.store.eachLite('usage_history', ['installId', 'day', ...metrics], (row) => series.take(row as Partial<UsageDay>));
      return series;
    },
  );
}
