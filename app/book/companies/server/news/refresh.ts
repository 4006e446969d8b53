import type { App } from '#core/server/app.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import { isBuiltIn } from '#book/records/shared/built-in-types.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { withoutLegalForm } from '../../shared/company-name.ts';
import type { Headline, NewsAnswer, NewsCache, NewsFields, NoNews } from '../../shared/news.ts';
import { keysOf, _newsParseRss } from './feed.ts';

const patienceMs = 10_000;
const _NEWS_MAX = 25;
const mostBytes = 4 * 1024 * 1024;

export type Watched = AnyRecord & NewsFields;

/** A news feed is kept for accounts and for what users made types of, such as competitors. */
export function mayHaveNews(type: string): boolean {
  return type === 'company' || !isBuiltIn(type);
}

export async function _newsFetch(app: App, q: string): Promise<{ ok: true; items: Headline[] } | Refused> {
  const query = new URLSearchParams({ q: q.slice(0, 300), hl: 'en-US', gl: 'US', ceid: 'US:en' });
  try {
    const reply = await app.fetch('feed', `${address(app.loadConfig(), 'newsUrl')}/rss/search?${query}`, {
      headers: { accept: 'application/rss+xml, application/xml, text/xml;q=0.9, */*;q=0.8' },
      signal: AbortSignal.timeout(patienceMs),
    });
    if (!reply.ok) return { ok: false, error: `Google News answered ${reply.status}` };
    const items = _newsParseRss((await bodyUpTo(reply, mostBytes)).toString('utf8'));
    return items
      ? { ok: true, items: items.slice(0, _NEWS_MAX) }
      : { ok: false, error: 'Google News sent back something that is not a feed' };
  } catch (error) {
    return { ok: false, error: `could not reach Google News (${reasonOf(error)})` };
  }
}

/** A search may find an article some days after it came out; what is older than that is no news, whenever it turns up. */
const lateMs = 3 * 86_400_000;

/** What was found now, beside what the same search had found before. */
export function _newsMerge(before: NewsCache | undefined, q: string, found: readonly Headline[], now: string): NewsCache {
  const isSame = Boolean(before?.at) && before?.q === q;
  const known = isSame ? [...before!.items, ...(before!.gone ?? [])] : [];
  const knownAt = isSame ? before!.at : now;
  const seen = new Map(known.flatMap((item) => keysOf(item).map((key) => [key, item.seenAt])));
  const seenAt = (item: Headline): string | undefined =>
    keysOf(item)
      .map((key) => seen.get(key))
      .find(Boolean) ?? (Date.parse(item.date) < Date.parse(knownAt) - lateMs ? knownAt : now);
  const items = found.map((item) => ({ ...item, seenAt: seenAt(item) }));
  const there = new Set(items.flatMap(keysOf));
  // A search leaves an article out for a day and finds it again: it would be told twice, unless its age gives it away.
  const gone = known.filter((item) => !keysOf(item).some((key) => there.has(key)) && !(Date.parse(item.date) < Date.parse(now) - lateMs));
  return {
    at: now,
    prevAt: isSame ? (before?.at ?? '') : '',
    q,
    items,
    ...(gone.length && { gone: gone.slice(0, _NEWS_MAX) }),
    fresh: isSame ? items.filter(({ seenAt }) => seenAt === now).length : 0,
  };
}

export function _newsQueryFor(type: string, record: Watched): string {
  const shown = displayName(type, record);
  const name = type === 'company' ? withoutLegalForm(shown) : shown;
  return record.newsQuery?.trim() || (name && `"${name.replaceAll('"', '')}"`);
}

/** Fetches a record's headlines and keeps them on it; a failed try keeps those that are there. */
export async function _newsRefreshRecord(app: App, type: TableName, id: string, search = ''): Promise<NewsAnswer | NoNews> {
  const record = mayHaveNews(type) ? (app.store.get(type, id) as Watched | null) : null;
  if (!record) return { ok: false, error: 'record not found', items: [] };
  const q = search.trim() || _newsQueryFor(type, record);
  if (!q) return { ok: false, error: 'nothing to search for — give the record a name or save search terms', items: [] };
  const found = await _newsFetch(app, q);
  const now = new Date(app.now()).toISOString();
  const current = app.store.get(type, id) as Watched | null;
  const before = current?._newsCache;
  const keep = (_newsCache: NewsCache): Promise<unknown> =>
    app.store.patch(type, id, { _newsCache, _newsCheckedAt: now } as Partial<AnyRecord>, { actor: 'system' });
  if (!found.ok) {
    const { error } = found;
    await keep({ ...(before ?? { at: '', prevAt: '', q, items: [], fresh: 0 }), error, errorAt: now });
    return { ok: false, error, q, items: before?.items ?? [], at: before?.at ?? '', saved: true };
  }
  const merged = _newsMerge(before, q, found.items, now);
  await keep(merged);
  return { ok: true, ...merged, saved: true, watching: current?.newsWatch === true };
}
