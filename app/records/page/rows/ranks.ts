import { placeOf } from '../../shared/cell-order.ts';

/** Where each row stands among all by its value in one column: rows with the same value have the same rank. */
export interface Ranks {
  ofRow: Uint32Array;
  /** How many ranks there are; the lowest `numbers` of them are those of numbers. */
  count: number;
  numbers: number;
}

type Compare = (a: number, b: number) => number;

// Two functions, since one that has met both kinds of values compares either several times slower.
function byNumber(values: readonly number[]): Compare {
  return (a, b) => values[a]! - values[b]!;
}

function byText(values: readonly string[]): Compare {
  return (a, b) => (values[a]! < values[b]! ? -1 : values[a]! > values[b]! ? 1 : 0);
}

/** Ranks the rows by a value as `comparePlaces` orders it: numbers, blanks, dates, texts. */
export function ranksOf<Row>(rows: readonly Row[], valueOf: (row: Row) => unknown): Ranks {
  const kinds: [number[], number[], number[], number[]] = [[], [], [], []];
  const numbers: number[] = [];
  const texts: string[] = [];
  for (let at = 0; at < rows.length; at++) {
    const { kind, value } = placeOf(valueOf(rows[at] as Row));
    kinds[kind].push(at);
    numbers.push(typeof value === 'number' ? value : 0);
    texts.push(typeof value === 'string' ? value : '');
  }
  const ofRow = new Uint32Array(rows.length);
  const ends: number[] = [];
  for (const [kind, places] of kinds.entries()) {
    const compare = kind === 3 ? byText(texts) : byNumber(numbers);
    let rank = (ends.at(-1) ?? 0) - 1;
    places.sort(compare);
    for (const [index, at] of places.entries()) {
      if (index === 0 || compare(places[index - 1]!, at)) rank++;
      ofRow[at] = rank;
    }
    ends.push(rank + 1);
  }
  return { ofRow, count: ends[3]!, numbers: ends[0]! };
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
