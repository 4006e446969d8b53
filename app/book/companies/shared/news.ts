import type { TableName } from '#core/shared/records.ts';
import { route, type Refused, type Route } from '#core/shared/route.ts';

export interface Headline {
  title: string;
  url: string;
  /** The publisher; may be empty. */
  source: string;
  /** An ISO time, or empty. */
  date: string;
  /** When it was first found by the search that runs now. */
  seenAt?: string;
}
/** What the last refresh of a record's news found. */
export interface NewsCache {
  /** When the headlines were fetched; empty before the first time. */
  at: string;
  /** When the same search ran before; empty for the first time. */
  prevAt: string;
  q: string;
  /** The newest first. */
  items: Headline[];
  /** How many of them had not been there before. */
  fresh: number;
  /** Recent ones that an earlier fetch found and the last one did not. */
  gone?: Headline[];
  /** Why the last try failed; the headlines are those of the last good one then. */
  error?: string;
  errorAt?: string;
}
export interface NewsFields {
  /** What to search for; the record's name when empty. */
  newsQuery?: string;
  /** Its news are fetched once a day. */
  newsWatch?: boolean;
  _newsCache?: NewsCache;
  _newsCheckedAt?: string;
}

export interface NewsAnswer extends NewsCache {
  ok: true;
  /** Kept on the record. */
  saved?: true;
  watching?: boolean;
}
export type NoNews = Refused & Partial<Pick<NewsCache, 'q' | 'at' | 'items'>> & { saved?: true };

/** Fetches a record's headlines, or those of a search that belongs to none. */
export const readNews: Route<{ type?: TableName; id?: string; q?: string }, NewsAnswer | NoNews> = route('GET', '/api/news');

type Change = { newsQuery: string } | { newsWatch: boolean };
export const watchNews: Route<{ type: TableName; id: string } & Change, { ok: true; newsQuery: string; newsWatch: boolean; q: string }> =
  route('POST', '/api/news/watch');
