import { setTimeout } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type TableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { _newsRefreshRecord, mayHaveNews, _newsQueryFor, type Watched } from './refresh.ts';

const _NEWS_WATCH_GAP_MS = 86_400_000;
const _NEWS_WATCH_PER_TICK = 5;
/** The news service is asked no faster than a reader would. */
const restMs = 1500;

interface Due {
  type: TableName;
  id: string;
  checkedAt: number;
}

async function dueNow(app: App): Promise<Due[]> {
  const types = [tableName('company'), ...app.use(customTypes).all().keys()].filter(mayHaveNews) as TableName[];
  const due: Due[] = [];
  for (const type of new Set(types)) {
    const rows = await app.store.findLiteSoon(type, ['newsWatch', '_newsCheckedAt']).catch(() => []);
    await eachInSteps(rows, ({ id, newsWatch, _newsCheckedAt }) => {
      const checkedAt = Date.parse(String(_newsCheckedAt)) || 0;
      if (newsWatch && Math.abs(app.now() - checkedAt) >= _NEWS_WATCH_GAP_MS) due.push({ type, id, checkedAt });
    });
  }
  return due.toSorted((a, b) => a.checkedAt - b.checkedAt);
}

async function look(app: App, { type, id }: Due): Promise<void> {
  const found = await _newsRefreshRecord(app, type, id);
  const rec = found.ok && found.fresh ? app.store.get(type, id) : null;
  if (found.ok && rec) await app.use(rules)._autoEvalEvent('news.found', { type, rec }, { count: found.fresh, q: found.q });
}

/** Fetches the news of those watched records that were not looked at for a day, the longest unseen first; one run at a time. */
export function makeNewsWatch(app: App, rest: number = restMs): () => Promise<void> {
  let isRunning = false;
  return async function _newsWatchTick() {
    // The news is told to the user's rules once, whose actions fail behind the App Lock.
    if (isRunning || app.config.isLocked()) return;
    isRunning = true;
    try {
      // One with nothing to search for would come first each time.
      const hasSearch = ({ type, id }: Due): boolean => _newsQueryFor(type, (app.store.get(type, id) ?? { id }) as Watched) !== '';
      let looked = 0;
      for (const one of await dueNow(app)) {
        if (looked >= _NEWS_WATCH_PER_TICK) break;
        if (!hasSearch(one)) continue;
        if (looked++) await setTimeout(rest, undefined, { ref: false });
        await look(app, one).catch((error: Error) => app.log(`[news] ${one.id}: ${error.message}`));
      }
    } finally {
      isRunning = false;
    }
  };
}
