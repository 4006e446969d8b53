import { localDayOf } from '#book/records/shared/calendar-day.ts';
import type { Headline, NewsCache, NewsFields } from './news.ts';

const most = 8;

/** Those that the last fetch found for the first time; none where the search had not run before. */
export function freshHeadlines({ at, prevAt, items = [] }: Partial<NewsCache> = {}): Headline[] {
  return prevAt ? items.filter(({ seenAt }) => seenAt === at) : [];
}

const sourceAndDay = ({ source, date }: Headline): string => `${source && ` — ${source}`}${date && ` (${localDayOf(date)})`}`;

/** What `{headlines}` stands for in a note: the new headlines of a record, else the latest. */
export function _newsLines(record: object): string {
  const { _newsCache } = record as NewsFields;
  const fresh = freshHeadlines(_newsCache);
  const shown = fresh.length ? fresh : (_newsCache?.items ?? []);
  return shown
    .slice(0, most)
    .map((item) => `• ${item.title}${sourceAndDay(item)}`)
    .join('\n');
}

export interface NoticedNews {
  title: 'New headlines' | 'Latest headlines';
  items: { title: string; url: string; more: string }[];
}

/** The headlines that a notice shows: new ones with any event, the latest only where news are what happened. */
export function newsForNotice(record: object, event: string): NoticedNews | undefined {
  const { _newsCache } = record as NewsFields;
  const fresh = freshHeadlines(_newsCache);
  const shown = fresh.length || event !== 'news.found' ? fresh : (_newsCache?.items ?? []);
  const items = shown.slice(0, most).map((item) => ({ title: item.title, url: item.url, more: sourceAndDay(item) }));
  return items.length ? { title: fresh.length ? 'New headlines' : 'Latest headlines', items } : undefined;
}
