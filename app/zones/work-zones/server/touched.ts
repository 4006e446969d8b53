import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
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
  'account_share',
  'transcript',
  'company_overview',
  'demo_plan',
]);

/** A page can also be taken down or deleted from the list of zones; its Work Zone knows then, and no sweep revives it. */
function followPage(action: Write['action'], record: Partial<Zone>, app: App): void {
  const zone = record.entityType === 'work_zone' ? app.use(workZones).get(record.entityId ?? '') : undefined;
  if (zone?.roomId !== record.id || zone === undefined) return;
  const unpublishedAt = new Date(app.now()).toISOString();
  if (action === 'delete') void app.use(workZones).change(zone, () => ({ roomId: undefined, url: undefined, unpublishedAt }));
  else if (record.unpublishedAt && !zone.unpublishedAt)
    void app.use(workZones).change(zone, () => ({ unpublishedAt: record.unpublishedAt }));
}

export function noteWrite({ action, table, record, previous }: Write, app: App): void {
  if (table === 'prospect_room') return followPage(action, record, app);
  const own = table === 'company' || table === 'work_zone';
  if (!own && !tables.has(table)) return;
  const ids = own ? [record.id] : [record, previous ?? {}].flatMap((one) => [firstText(one, 'companyId'), firstText(one, 'entityId')]);
  for (const id of ids) if (id) app.use(touched).add(id);
}
