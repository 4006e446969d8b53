import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { workZones } from './door.ts';

/** The accounts, and the Work Zones themselves, that were written on since the last sweep. */
export const touched: Service<Set<string>> = service('what changed for Work Zones');

/** Builds the pages that a change concerns, once changes pause; for what the sweeps don't watch. */
export const pagesSoon: Service<() => void> = service('the pages after a change');
const pauseMs = 20_000;

export function makePagesSoon(app: App): () => void {
  let latest = 0;
  return () => {
    const own = ++latest;
    app.after('the Work Zones after a change', pauseMs, () => own === latest && app.use(workZones).refresh('record changed'));
  };
}

const tables = new Set([
  'opportunity',
  'activity',
  'note',
  'call',
  'account_brief',
  'contact',
  'document',
  'transcript',
  'company_overview',
  'demo_plan',
]);

export function noteWrite({ table, record, previous }: Write, app: App): void {
  const own = table === 'company' || table === 'work_zone';
  if (!own && !tables.has(table)) return;
  const ids = own ? [record.id] : [record, previous ?? {}].flatMap((one) => [firstText(one, 'companyId'), firstText(one, 'entityId')]);
  for (const id of ids) if (id) app.use(touched).add(id);
}
