import { placeOf } from '../../shared/cell-order.ts';

/** Where each row stands among all by its value in one column: rows with the same value have the same rank. */
export interface Ranks {
  ofRow: Uint32Array;
  /** How many ranks there are; the lowest `numbers` of them are those of numbers. */
  count: number;
  numbers: number;
}

interface Rank {
  rank: number;
}

/** Without a function that compares, the browser sorts several times faster. */
function ascending(values: (number | string)[]): Iterable<number | string> {
  return typeof values[0] === 'number' ? Float64Array.from(values as number[]).toSorted() : values.toSorted();
}

/** Ranks the rows by a value as `comparePlaces` orders it: numbers, blanks, dates, texts. Each value is sorted once. */
export function ranksOf<Row>(rows: readonly Row[], valueOf: (row: Row) => unknown): Ranks {
  const kinds = Array.from({ length: 4 }, () => new Map<number | string, Rank>());
  const ranks = rows.map((row) => {
    const { kind, value } = placeOf(valueOf(row));
    let rank = kinds[kind]!.get(value);
    if (!rank) kinds[kind]!.set(value, (rank = { rank: 0 }));
    return rank;
  });
  let count = 0;
  for (const met of kinds) for (const value of ascending([...met.keys()])) met.get(value)!.rank = count++;
  return { ofRow: new Uint32Array(ranks.map(({ rank }) => rank)), count, numbers: kinds[0]!.size };
}

/** The places of the rows in the order of their ranks, or in the reverse, where numbers still come first; equal ones keep theirs. */
export function inOrder({ ofRow, count, numbers }: Ranks, descending = false): Uint32Array<ArrayBuffer> {
  const rankOf = (at: number): number => {
    const rank = ofRow[at]!;
    if (!descending) return rank;
    return rank < numbers ? numbers - 1 - rank : count - 1 - rank + numbers;
  };
  const next = new Uint32Array(count + 1);
  for (let at = 0; at < ofRow.length; at++) next[rankOf(at) + 1]! += 1;
  for (let rank = 0; rank < count; rank++) next[rank + 1]! += next[rank]!;
  const places = new Uint32Array(ofRow.length);
  for (let at = 0; at < ofRow.length; at++) places[next[rankOf(at)]!++] = at;
  return places;
}
