import { DomUtils, parseDocument } from 'htmlparser2';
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

const longestTitle = 140;

/** What a text says that comes as HTML, as nearly all do, whatever their format asks for. */
function said(html: unknown): string {
  return DomUtils.textContent(parseDocument(textOf(html)))
    .replace(/\s+/g, ' ')
    .trim();
}

/** The zones that a date may name are few: one that is read an hour off still has its day. */
function timeOf(date: unknown): string {
  const written = textOf(date);
  const time = Date.parse(written) || Date.parse(written.replace(/ [A-Z]{3,5}$/, ' GMT'));
  return time ? new Date(time).toISOString() : '';
}

/** A short post has a text and no title. */
function entryOf(from: string, titles: readonly unknown[], links: readonly unknown[], date: unknown): FeedEntry {
  const title = said(titles.find((one) => said(one) !== ''));
  const url = URL.parse(links.map(textOf).find(Boolean) ?? 'none:', from)?.href ?? '';
  return {
    title: title.length > longestTitle ? `${title.slice(0, longestTitle).trimEnd()}…` : title,
    url: /^https?:/.test(url) ? url : '',
    at: timeOf(date),
  };
}

async function entriesIn(text: string, from: string): Promise<FeedEntry[] | undefined> {
  const { parseFeed } = await import('feedsmith');
  const read = parseFeed(text);
  if (read.format === 'rss')
    return read.feed.items?.map(({ title, link, guid, description, pubDate }) =>
      entryOf(from, [title, description], [link, /^https?:/.test(guid?.value ?? '') && guid], pubDate),
    );
  if (read.format === 'rdf') return read.feed.items?.map(({ title, link, description }) => entryOf(from, [title, description], [link], ''));
  if (read.format === 'json')
    return read.feed.items?.map(({ title, url, content_text, content_html, date_published }) =>
      entryOf(from, [title, content_text, content_html], [url], date_published),
    );
  return read.feed.entries?.map(({ title, links, summary, content, published, updated }) =>
    entryOf(from, [title, summary, content], [links?.find(({ rel = 'alternate' }) => rel === 'alternate')?.href], published ?? updated),
  );
}

/** The entries of an RSS, Atom, RDF or JSON feed at an address from outside. Throws a sentence when there is none. */
export async function readFeed(app: Pick<App, 'fetch'>, purpose: string, given: string): Promise<FeedEntry[]> {
  // Sites also give it as `feed://…`, and people without anything before the name.
  const plain = given.trim().replace(/^feed:(?:\/\/)?/i, '');
  const url = /^https?:\/\//i.test(plain) ? plain : `https://${plain}`;
  const answer = await app.fetch(purpose, url, { outside: true, signal: AbortSignal.timeout(10_000) });
  if (!answer.ok) throw new Error(`The feed answered with HTTP ${answer.status}.`);
  const text = await pageUpTo(answer, mostBytes);
  const entries = await entriesIn(text, url).catch(() => Promise.reject(new Error('There is no feed that can be read at that address.')));
  return (entries ?? []).filter(({ title }) => title);
}
