import type { App } from './app.ts';
import { pageUpTo } from './outbound/body-up-to.ts';

export interface FeedEntry {
  title: string;
  /** A web address, or empty. */
  url: string;
  /** ISO, or empty. */
  at: string;
}

const mostBytes = 1_000_000;

/** Formats differ in whether a text is given bare or with its type. */
function textOf(given: unknown): string {
  const text = given && typeof given === 'object' && 'value' in given ? given.value : given;
  return typeof text === 'string' ? text.trim() : '';
}

function entryOf(title: unknown, link: unknown, date: unknown): FeedEntry {
  const [url, time] = [textOf(link), Date.parse(textOf(date))];
  return { title: textOf(title), url: /^https?:\/\//i.test(url) ? url : '', at: time ? new Date(time).toISOString() : '' };
}

async function entriesIn(text: string): Promise<FeedEntry[] | undefined> {
  const { parseFeed } = await import('feedsmith');
  const read = parseFeed(text);
  if (read.format === 'rss') return read.feed.items?.map(({ title, link, pubDate }) => entryOf(title, link, pubDate));
  if (read.format === 'rdf') return read.feed.items?.map(({ title, link }) => entryOf(title, link, ''));
  if (read.format === 'json') return read.feed.items?.map(({ title, url, date_published }) => entryOf(title, url, date_published));
  return read.feed.entries?.map(({ title, links, published, updated }) =>
    entryOf(title, links?.find(({ rel = 'alternate' }) => rel === 'alternate')?.href, published ?? updated),
  );
}

/** The entries of an RSS, Atom, RDF or JSON feed at an address from outside. Throws a sentence when there is none. */
export async function readFeed(app: Pick<App, 'fetch'>, purpose: string, url: string): Promise<FeedEntry[]> {
  const answer = await app.fetch(purpose, url, { outside: true, signal: AbortSignal.timeout(10_000) });
  if (!answer.ok) throw new Error(`The feed answered with HTTP ${answer.status}.`);
  const text = await pageUpTo(answer, mostBytes);
  const entries = await entriesIn(text).catch(() => Promise.reject(new Error('There is no feed that can be read at that address.')));
  return (entries ?? []).filter(({ title }) => title);
}
