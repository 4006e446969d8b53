import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import { route } from '#core/shared/route.ts';
import { minuteMs } from '../shared/schedule.ts';
import { queueWorker } from './door.ts';

const SCHED_WORKER_INTERVAL_MS = minuteMs;

const refreshWorkZones = route<{ why: 'sweep' | 'record changed' }, unknown>('POST', '/api/work-zone/refresh');
/** What work zones are built from. */
const zoneTables = ['company', 'opportunity', 'activity', 'note', 'call', 'thread_summary', 'account_brief'].map(tableName);

/** A sweep every quarter of an hour, and a refresh within two minutes of a write. */
export function keepWorkZonesFresh(app: Pick<App, 'api' | 'every' | 'store'>): Promise<unknown> {
  const sweep = (): Promise<unknown> => app.api(refreshWorkZones, { why: 'sweep' });
  let last: string | undefined;
  app.every('the sweep of the work zones', 15 * minuteMs, sweep);
  app.every('the refresh of the work zones', 2 * minuteMs, async () => {
    const before = last;
    last = zoneTables.map((table) => app.store.tableVersion(table)).join('.');
    if (before && before !== last) await app.api(refreshWorkZones, { why: 'record changed' });
  });
  return sweep();
}

export function startScheduledEmailWorker(app: App): void {
  app.every('the scheduled mail worker', SCHED_WORKER_INTERVAL_MS, () => app.use(queueWorker).processScheduledEmails());
  if (app.answers(refreshWorkZones)) app.after('the first sweep of the work zones', 3 * minuteMs, () => keepWorkZonesFresh(app));
}
