import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { type AnyRecord, isTableName, type TableName } from '#core/shared/records.ts';
import { readNews, watchNews } from '../../shared/news.ts';
import { _newsFetch, _newsRefreshRecord, mayHaveNews, _newsQueryFor, type Watched } from './refresh.ts';

const type = z.custom<TableName>(
  (name) => typeof name === 'string' && isTableName(name) && mayHaveNews(name),
  'no news is kept for such records',
);
const record = { type, id: z.string().min(1) };

export const answerNews: Answered[] = [
  answer(
    readNews,
    { type: type.optional(), id: z.string().optional(), q: z.string().optional() },
    async ({ type: table, id, q = '' }, app) => {
      if (table && id) return _newsRefreshRecord(app, table, id, q);
      if (!q.trim()) return { ok: false, error: 'nothing to search for', items: [] };
      const found = await _newsFetch(app, q.trim());
      return found.ok
        ? { ok: true, items: found.items, q: q.trim(), at: new Date(app.now()).toISOString(), prevAt: '', fresh: 0 }
        : { ...found, items: [] };
    },
  ),
  answer(
    watchNews,
    z.union([z.object({ ...record, newsQuery: z.string().trim() }), z.object({ ...record, newsWatch: z.boolean() })]),
    async ({ type: table, id, ...change }, { store }) => {
      const saved = (await store.patch(table, id, change as Partial<AnyRecord>)) as Watched | null;
      if (!saved) return { ok: false, error: 'This record is not on file any more.' };
      return { ok: true, newsQuery: saved.newsQuery ?? '', newsWatch: saved.newsWatch === true, q: _newsQueryFor(table, saved) };
    },
  ),
];
