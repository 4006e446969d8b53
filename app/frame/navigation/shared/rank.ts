import { phrase } from '#core/shared/phrase.ts';
import { findable, hasLeftOut, lookedFor, searched, spelledOut, wordsTyped } from '#core/shared/searched.ts';

/** What somebody looks for; quotes around it are no part of a name. */
const wantedIn = (term: string): string =>
  searched(term)
    .replace(/["“”„]/g, '')
    .trim();

/** Whether `term` is contained in `hay`, or its characters stand there in order. */
export function _cmdkFuzzy(hay: string, term: string): boolean {
  return inOrder(searched(hay), wantedIn(term));
}

function inOrder(hay: string, term: string): boolean {
  let from = 0;
  for (let at = 0; at < term.length; at++) {
    const found = hay.indexOf(term[at] as string, from);
    if (found < 0) return false;
    from = found + 1;
  }
  return true;
}

/** How well a name answers to a term: 5 is the name itself, 1 its letters in order, 0 nothing. */
export function _cmdkRank(name: string, extra: string, term: string): number {
  const { text, end } = entry(name, extra);
  const wanted = wantedIn(term);
  return rankOf(text, end, wanted, wordsTyped(wanted)) || Number(inOrder(text, wanted));
}

/** A stored name may be anything: one record that holds a number, or nothing, must not keep the others from being found. */
function entry(name?: unknown, extra?: unknown): { text: string; end: number } {
  const start = searched(String(name ?? '')).trim();
  return { text: `${start} ${findable(String(extra ?? ''))}${phrase(' ', spelledOut(String(name ?? '')))}`, end: start.length };
}

/** Whether one of a text's words begins so. */
function hasWord(text: string, start: string): boolean {
  for (let at = text.indexOf(start); at >= 0; at = text.indexOf(start, at + 1)) {
    if (!at || !/[\p{L}\p{N}]/u.test(text[at - 1] as string)) return true;
  }
  return false;
}

/**
 * The rank of an entry that contains the term, or each of its words, as "Renewal" of Harlow does "harlow renewal"; 0 for
 * any other. The name ends at `end`, the extra text follows it.
 */
function rankOf(text: string, end: number, term: string, words: readonly string[]): number {
  if (!term) return 1;
  const at = text.indexOf(term);
  if (at < 0) return words.length > 1 && words.every((word) => hasWord(text, word)) ? 2 : 0;
  if (at + term.length > end) return at > end || text.includes(term, end + 1) ? 2 : 0;
  if (at === 0) return end === term.length ? 5 : 4;
  const word = text.indexOf(` ${term}`);
  return word >= 0 && word + term.length < end ? 3 : 2;
}

export type TextOf<Item> = (item: Item) => string | undefined;

/** A list that is searched on every key pressed: what can be worked out before the first key is kept beside it. */
export interface Finder<Item> {
  add(items: readonly Item[]): void;
  /** Another of the same kind that holds nothing yet. */
  empty(): Finder<Item>;
  /**
   * The `count` best entries, ties in the order of their names. Rank cuts the list, so nothing crowds out an exact match.
   * With `least` 2 only those that contain the term count.
   */
  best(term: string, count: number, least?: 1 | 2): Item[];
}

/** The characters that occur in a text, one bit each: most entries are ruled out by one comparison. */
function marksOf(text: string): number {
  let bits = 0;
  for (let at = 0; at < text.length; at++) bits |= 1 << (text.charCodeAt(at) & 31);
  return bits;
}

interface Found {
  at: number;
  rank: number;
  name: string;
}

export function finder<Item>(nameOf: TextOf<Item>, extraOf?: TextOf<Item>): Finder<Item> {
  const items: Item[] = [];
  const texts: string[] = [];
  const ends: number[] = [];
  const marks: number[] = [];

  /** The entry as it goes into `top`, or nothing when all that stand there lead it. */
  const leads = (at: number, term: string, words: readonly string[], last: Found | undefined): Found | undefined => {
    const text = texts[at] as string;
    // with enough names that begin with the term, no other can lead
    if (last && last.rank >= 4 && !text.startsWith(term)) return;
    const end = ends[at] as number;
    const rank = rankOf(text, end, term, words) || 1;
    if (last && (rank < last.rank || (rank === last.rank && text.charCodeAt(0) > last.name.charCodeAt(0)))) return;
    const name = text.slice(0, end);
    if (last && rank === last.rank && name >= last.name) return;
    return rank > 1 || inOrder(text, term) ? { at, rank, name } : undefined;
  };

  return {
    empty: () => finder(nameOf, extraOf),
    add(more) {
      for (const item of more) {
        const { text, end } = entry(nameOf(item), extraOf?.(item));
        items.push(item);
        texts.push(text);
        ends.push(end);
        marks.push(marksOf(text));
      }
    },
    best(wanted, count, least = 1) {
      const { term: plain, without } = lookedFor(wanted);
      const term = wantedIn(plain);
      const words = wordsTyped(term);
      const needed = marksOf(words.join(''));
      const top: Found[] = [];
      for (let at = 0; at < texts.length; at++) {
        if (((marks[at] as number) & needed) !== needed) continue;
        const found = leads(at, term, words, top[count - 1]);
        if (!found || found.rank < least || hasLeftOut(texts[at] as string, without)) continue;
        const place = top.findIndex((other) => found.rank > other.rank || (found.rank === other.rank && found.name < other.name));
        top.splice(place < 0 ? top.length : place, 0, found);
        if (top.length > count) top.pop();
      }
      return top.map(({ at }) => items[at] as Item);
    },
  };
}

export function _cmdkTop<Item>(
  list: readonly Item[],
  nameOf: TextOf<Item>,
  extraOf: TextOf<Item> | undefined,
  term: string,
  count: number,
): Item[] {
  const all = finder(nameOf, extraOf);
  all.add(list);
  return all.best(term, count);
}
