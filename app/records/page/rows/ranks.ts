import { placeOf } from '../../shared/cell-order.ts';

/** Where each row stands among all by its value in one column: rows with the same value have the same rank. */
export interface Ranks {
  ofRow: Uint32Array;
  /** How many ranks there are; the lowest `numbers` of them are those of numbers. */
  count: number;
  numbers: number;
}

/** The values of one kind, those that repeat held once. */
interface Values {
  places: Map<number | string, number>;
  /** A number or an instant; of a text the first letters, so that few texts are compared whole. */
  keys: number[];
  texts: string[];
}

const letters = 6;

/** Six letters as one number that stands in the same order; a letter beyond 8 bits ends it, and the texts decide. */
function prefixOf(text: string): number {
  let key = 0;
  for (let at = 0; at < letters; at++) {
    const letter = at < text.length ? text.charCodeAt(at) : 0;
    key = key * 256 + Math.min(letter, 255);
    if (letter >= 255) return key * 256 ** (letters - 1 - at);
  }
  return key;
}

const valuesToJudgeBy = 2000;

/** The place of a value among those held. Where hardly any repeats, looking for it costs more than holding it again. */
function placeIn({ places, keys, texts }: Values, value: number | string, seen: number): number {
  const looks = keys.length < valuesToJudgeBy || keys.length < seen / 2;
  const known = looks ? places.get(value) : undefined;
  if (known !== undefined) return known;
  if (looks) places.set(value, keys.length);
  if (typeof value === 'string') texts.push(value);
  return keys.push(typeof value === 'string' ? prefixOf(value) : value) - 1;
}

/** The places of the values in their order. Merging runs is many times quicker here than a sort that calls back. */
function sorted(keys: Float64Array, texts: readonly string[]): Uint32Array {
  const { length } = keys;
  const isBefore = (a: number, b: number): boolean => keys[a]! < keys[b]! || (keys[a] === keys[b] && texts.length > 0 && texts[a]! < texts[b]!);
  let from = Uint32Array.from(keys, (_, index) => index);
  let to = new Uint32Array(length);
  for (let run = 1; run < length; run *= 2) {
    for (let start = 0; start < length; start += 2 * run) {
      const middle = Math.min(start + run, length);
      const end = Math.min(middle + run, length);
      let [left, right] = [start, middle];
      for (let next = start; next < end; next++) {
        const takesRight = left === middle || (right < end && isBefore(from[right]!, from[left]!));
        to[next] = takesRight ? from[right++]! : from[left++]!;
      }
    }
    [from, to] = [to, from];
  }
  return from;
}

/** The rank of the value at each place, the lowest being `first`; and how many ranks there are now. */
function ranked({ keys, texts }: Values, first: number): [ranks: Uint32Array, count: number] {
  const order = sorted(Float64Array.from(keys), texts);
  const ranks = new Uint32Array(keys.length);
  let rank = first - 1;
  let last = -1;
  for (const place of order) {
    if (last < 0 || keys[last] !== keys[place] || texts[last] !== texts[place]) rank++;
    ranks[place] = rank;
    last = place;
  }
  return [ranks, rank + 1];
}

/** Ranks the rows by a value as `comparePlaces` orders it: numbers, blanks, dates, texts. */
export function ranksOf<Row>(rows: readonly Row[], valueOf: (row: Row) => unknown): Ranks {
  const kinds = [0, 1, 2, 3].map((): Values => ({ places: new Map(), keys: [], texts: [] }));
  const kindOf = new Uint8Array(rows.length);
  const ofRow = new Uint32Array(rows.length);
  for (let at = 0; at < rows.length; at++) {
    const { kind, value } = placeOf(valueOf(rows[at] as Row));
    kindOf[at] = kind;
    ofRow[at] = placeIn(kinds[kind]!, value, at);
  }
  const ends: number[] = [];
  const ranks = kinds.map((values) => {
    const [found, end] = ranked(values, ends.at(-1) ?? 0);
    ends.push(end);
    return found;
  });
  for (let at = 0; at < rows.length; at++) ofRow[at] = ranks[kindOf[at]!]![ofRow[at]!]!;
  return { ofRow, count: ends.at(-1)!, numbers: ends[0]! };
}

/** The rows in the order of their ranks, or in the reverse, where numbers still come first; equal ones keep theirs. */
export function inOrder<Row>(rows: readonly Row[], { ofRow, count, numbers }: Ranks, descending = false): Row[] {
  const rankOf = (at: number): number => {
    const rank = ofRow[at]!;
    if (!descending) return rank;
    return rank < numbers ? numbers - 1 - rank : count - 1 - rank + numbers;
  };
  const next = new Uint32Array(count + 1);
  for (let at = 0; at < rows.length; at++) next[rankOf(at) + 1]! += 1;
  for (let rank = 0; rank < count; rank++) next[rank + 1]! += next[rank]!;
  const ordered: Row[] = Array.from({ length: rows.length });
  for (let at = 0; at < rows.length; at++) ordered[next[rankOf(at)]!++] = rows[at] as Row;
  return ordered;
}
