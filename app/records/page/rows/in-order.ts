import { placeOf } from '../../shared/cell-order.ts';

/** The rows of one kind of value: where they stand in the list, and by what they are compared. */
interface Lane {
  at: number[];
  /** A number or an instant; of a text the first letters, so that few texts are compared whole. */
  keys: number[];
  texts?: string[];
}

const letters = 6;

/** Six letters as one number that stands in the same order; a letter beyond 8 bits ends it, and the texts decide. */
function prefixOf(text: string): number {
  let key = 0;
  let at = 0;
  for (; at < letters; at++) {
    const letter = at < text.length ? text.charCodeAt(at) : 0;
    key = key * 256 + Math.min(letter, 255);
    if (letter >= 255) break;
  }
  return at < letters ? key * 256 ** (letters - 1 - at) : key;
}

/** Whether the later of two rows belongs before the earlier one. */
function isBefore({ keys, texts }: Lane, later: number, earlier: number, sign: number): boolean {
  const difference = (keys[later]! - keys[earlier]!) * sign;
  if (difference || !texts) return difference < 0;
  const [a, b] = sign < 0 ? [texts[earlier]!, texts[later]!] : [texts[later]!, texts[earlier]!];
  return a < b;
}

/** Merges runs of doubling length: many times quicker here than a sort that calls back for each comparison. */
function sorted(lane: Lane, descending: boolean): Uint32Array {
  const { length } = lane.at;
  const sign = descending ? -1 : 1;
  let from = Uint32Array.from({ length }, (_, index) => index);
  let to = new Uint32Array(length);
  for (let run = 1; run < length; run *= 2) {
    for (let start = 0; start < length; start += 2 * run) {
      const middle = Math.min(start + run, length);
      const end = Math.min(middle + run, length);
      let [left, right] = [start, middle];
      for (let next = start; next < end; next++) {
        const takesRight = left === middle || (right < end && isBefore(lane, from[right]!, from[left]!, sign));
        to[next] = takesRight ? from[right++]! : from[left++]!;
      }
    }
    [from, to] = [to, from];
  }
  return from;
}

/** The rows in the order of their values, as `comparePlaces` has it; equal ones keep theirs. */
export function inOrder<Row>(rows: readonly Row[], valueOf: (row: Row) => unknown, descending = false): Row[] {
  const lane = (): Lane => ({ at: [], keys: [] });
  const lanes: [Lane, Lane, Lane, Required<Lane>] = [lane(), lane(), lane(), { ...lane(), texts: [] }];
  for (let at = 0; at < rows.length; at++) {
    const { kind, value } = placeOf(valueOf(rows[at] as Row));
    const { at: places, keys } = lanes[kind];
    places.push(at);
    if (typeof value === 'number') keys.push(value);
    else keys.push(prefixOf(value));
    if (kind === 3) lanes[3].texts.push(String(value));
  }
  const [numbers, ...others] = lanes;
  const ordered: Row[] = [];
  for (const each of [numbers, ...(descending ? others.reverse() : others)]) {
    for (const index of sorted(each, descending)) ordered.push(rows[each.at[index]!] as Row);
  }
  return ordered;
}
