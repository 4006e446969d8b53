import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { findable } from '#core/shared/searched.ts';

/** Names squashed to their letters and digits, found by a domain's own word: `fernwayhotels.com` is Fernway's. */
export interface Brands<Value> {
  exact(word: string): Value | undefined;
  /** Those whose name begins with the word, and those with which the word begins; the word's own is among the latter. */
  longer(word: string): { key: string; value: Value }[];
  shorter(word: string): { key: string; value: Value }[];
}

/** Many names begin with a common word; the first ones are enough to choose from. */
const mostLonger = 200;

/** Of two with one name, the first given keeps it. */
export async function brandsOf<Value>(entries: Iterable<readonly [key: string, value: Value]>, least: number): Promise<Brands<Value>> {
  const known = new LargeMap<Value>();
  const found: string[] = [];
  await eachInSteps(entries, ([key, value]) => {
    if (key.length < least || known.has(key)) return;
    known.set(key, value);
    found.push(key);
  });
  const keys = await sortInSteps(found, (a, b) => (a < b ? -1 : 1));
  const placeOf = (word: string): number => {
    let [low, high] = [0, keys.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (keys[middle]! < word) low = middle + 1;
      else high = middle;
    }
    return low;
  };
  return {
    exact: (word) => known.get(word),
    longer(word) {
      const found: { key: string; value: Value }[] = [];
      for (let at = placeOf(word); found.length < mostLonger && keys[at]?.startsWith(word); at++) {
        if (keys[at] !== word) found.push({ key: keys[at]!, value: known.get(keys[at]!)! });
      }
      return found;
    },
    shorter(word) {
      const beginnings = Array.from({ length: Math.max(0, word.length - least + 1) }, (_, at) => word.slice(0, least + at));
      return beginnings.flatMap((key) => (known.has(key) ? [{ key, value: known.get(key)! }] : []));
    },
  };
}

/** A name as it is compared with a domain's word. */
export const squashed = (name: unknown): string =>
  String(name ?? '')
    .toLowerCase()
    .normalize('NFD')
    .replace(/[^a-z0-9]/g, '');

/** The same of each of its spellings: "Müller & Co." is at `mueller-co.example`, `muller-co.example` or `muellerandco.example`. */
export const squashedNames = (name: unknown): string[] => [
  ...new Set(
    findable(String(name ?? ''))
      .split('\n')
      .map(squashed),
  ),
];
