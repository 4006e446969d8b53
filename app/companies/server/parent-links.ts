import type { App } from '#core/server/app.ts';
import { makePause } from '#core/server/pause.ts';

/** Links people and deals to the account or partner they name, where an import or an older version left the link out. */
export async function _linkParentBackfill({ store, log }: Pick<App, 'store' | 'log'>): Promise<void> {
  const pause = makePause();
  const fields = ['companyId', 'partnerId'] as const;
  let count = 0;
  try {
    for (const type of ['contact', 'opportunity'] as const) {
      await store.findLiteWarm(type, fields);
      for (const { id, companyId, partnerId } of store.findLite(type, fields)) {
        const parent = String(companyId || partnerId || '');
        if (parent && !store.getLinked(id).includes(parent)) {
          await store.link(parent, id);
          count += 1;
        }
        await pause();
      }
    }
    if (count) log(`[links] backfilled ${count} parent link(s) for records that had a parent id but no edge`);
  } catch (error) {
    log(`[links] parent backfill failed: ${error instanceof Error ? error.message : error}`);
  }
}
