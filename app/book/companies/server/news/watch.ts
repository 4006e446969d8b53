import type { App } from '#core/server/app.ts';
import { tableName, type TableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { _newsRefreshRecord, mayHaveNews } from './refresh.ts';

const day = 86_400_000;
const mostAtOnce = 5;

/** Fetches the news of those watched records that were not looked at for a day, the longest unseen first. */
export async function _newsWatchTick(app: App): Promise<void> {
  const types = [tableName('company'), ...app.use(customTypes).all().keys()].filter(mayHaveNews) as TableName[];
  const due: { type: TableName; id: string; checkedAt: number }[] = [];
  for (const type of new Set(types)) {
    for (const { id, newsWatch, _newsCheckedAt } of await app.store.findLiteSoon(type, ['newsWatch', '_newsCheckedAt'])) {
      const checkedAt = Date.parse(String(_newsCheckedAt)) || 0;
      if (newsWatch && app.now() - checkedAt >= day) due.push({ type, id, checkedAt });
    }
  }
  for (const { type, id } of due.toSorted((a, b) => a.checkedAt - b.checkedAt).slice(0, mostAtOnce))
    await _newsRefreshRecord(app, type, id);
}
