import { Parser } from 'htmlparser2';
import { decodeEntities } from '#core/server/html-sanitize.ts';
import { _feedUrlOk } from '#core/server/outbound/address.ts';
import type { Headline } from '../../shared/news.ts';

const entries: ReadonlySet<string> = new Set(['item', 'entry']);
const dates = ['pubdate', 'published', 'updated', 'dc:date'];
const longest = { title: 240, url: 1200, source: 80 };

/** References as HTML writes them, each once: one that was itself written out stays as it is. */
export function _newsUnescape(text: string): string {
  return decodeEntities(text).replaceAll('\u00a0', ' ');
}

/** The text of each element of an entry, by its name; a link that is an attribute stands under `href`. */
type Parts = { [name: string]: string };

function readEntries(xml: string): Parts[] {
  const found: Parts[] = [];
  let entry: Parts | undefined;
  let open = '';
  let isRaw = false;
  const parser = new Parser(
    {
      onopentag(name, { href, url }) {
        if (entries.has(name)) found.push((entry = {}));
        else if (entry && !open) {
          open = name;
          if (name === 'link' && href) entry['href'] ??= href;
          if (name === 'source' && url) entry['source-url'] ??= url;
        }
      },
      // Such a section holds HTML as it is, whose references nobody has read yet.
      oncdatastart: () => void (isRaw = true),
      oncdataend: () => void (isRaw = false),
      ontext(text) {
        if (entry && open) entry[open] = (entry[open] ?? '') + (isRaw ? _newsUnescape(text) : text);
      },
      onclosetag(name) {
        if (name === open) open = '';
        if (entries.has(name)) entry = undefined;
      },
    },
    { xmlMode: true, lowerCaseTags: true },
  );
  parser.end(xml);
  return found;
}

/** Titles and links come as HTML within the feed's own text. */
function plain(text = ''): string {
  return text
    .replace(/<[a-z/!][^>]*(?:>|$)/gi, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

function headline(parts: Parts): Headline | undefined {
  const guid = parts['guid'] ?? '';
  const url = (plain(parts['link']) || parts['href'] || (/^https?:\/\//.test(guid) ? guid : '')).trim().replace(/#.*$/s, '');
  const source = plain(parts['source']) || URL.parse(parts['source-url'] ?? '')?.hostname || plain(parts['author']);
  const title = plain(parts['title']);
  // The search writes the publisher behind the headline.
  const tail = ` - ${source}`.toLowerCase();
  const own = source && title.toLowerCase().endsWith(tail) ? title.slice(0, -tail.length) : title;
  const at = Date.parse(dates.map((name) => parts[name]).find(Boolean) ?? '');
  if (!own || !_feedUrlOk(url)) return undefined;
  return {
    title: own.slice(0, longest.title),
    url: url.slice(0, longest.url),
    source: source.slice(0, longest.source),
    date: at ? new Date(at).toISOString() : '',
  };
}

/** A headline is the same under its address or in its words: a search may give it another address the next day. */
export const keysOf = ({ title, url }: Headline): string[] => [
  url,
  title
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim(),
];

/** The headlines of a feed, the newest first, each once. Undefined for a text that is no feed. */
export function _newsParseRss(xml: string): Headline[] | undefined {
  const found = readEntries(xml).flatMap((parts) => headline(parts) ?? []);
  if (!found.length && !/<(?:\w+:)?(?:rss|feed|channel|item|entry)\b/i.test(xml)) return undefined;
  const seen = new Set<string>();
  const once = found.filter((one) => {
    const keys = keysOf(one);
    const isNew = !keys.some((key) => seen.has(key));
    for (const key of keys) seen.add(key);
    return isNew;
  });
  return once.toSorted((a, b) => b.date.localeCompare(a.date));
}
