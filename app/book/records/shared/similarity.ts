/** How alike two texts are, from 0 to 1: the Jaro-Winkler similarity, letter case aside. */
export function _jaroWinkler(a: string, b: string): number {
  if (!a || !b) return 0;
  const first = a.toLowerCase().trim();
  const second = b.toLowerCase().trim();
  if (first === second) return 1;
  const [left, right] = matchedLetters(first, second);
  const matches = left.length;
  if (!matches) return 0;
  const transpositions = left.filter((letter, at) => letter !== right[at]).length / 2;
  const jaro = (matches / first.length + matches / second.length + (matches - transpositions) / matches) / 3;
  let prefix = 0;
  while (prefix < 4 && prefix < first.length && first[prefix] === second[prefix]) prefix += 1;
  return jaro + prefix * 0.1 * (1 - jaro);
}

/** The letters that both texts hold near the same place, in the order of each. */
function matchedLetters(first: string, second: string): [string[], string[]] {
  const reach = Math.max(0, Math.floor(Math.max(first.length, second.length) / 2) - 1);
  const taken = new Set<number>();
  const left = first.split('').filter((letter, at) => {
    for (let other = Math.max(0, at - reach); other <= Math.min(second.length - 1, at + reach); other += 1) {
      if (taken.has(other) || second[other] !== letter) continue;
      taken.add(other);
      return true;
    }
    return false;
  });
  return [left, second.split('').filter((_, at) => taken.has(at))];
}

/** Whether one letter changed, added or dropped makes one text the other. */
export function isOneEditApart(a: string, b: string): boolean {
  const [short, long] = a.length <= b.length ? [a, b] : [b, a];
  if (long.length - short.length > 1) return false;
  let at = 0;
  while (at < short.length && short[at] === long[at]) at += 1;
  return short.slice(short.length === long.length ? at + 1 : at) === long.slice(at + 1);
}

/**
 * How many letters were added, left out, changed or swapped with their neighbour to make one text of the other; each letter
 * takes part once. Letter case counts.
 */
export function osa(a: string, b: string): number {
  type Row = number[];
  let [before, last, row]: [Row, Row, Row] = [[], [], Array.from({ length: b.length + 1 }, (_, at) => at)];
  for (let i = 1; i <= a.length; i += 1) {
    [before, last, row] = [last, row, [i]];
    for (let j = 1; j <= b.length; j += 1) {
      const isSame = a[i - 1] === b[j - 1];
      row[j] = Math.min(last[j]! + 1, row[j - 1]! + 1, last[j - 1]! + (isSame ? 0 : 1));
      if (i > 1 && j > 1 && a[i - 1] === b[j - 2] && a[i - 2] === b[j - 1]) row[j] = Math.min(row[j]!, before[j - 2]! + 1);
    }
  }
  return row[b.length]!;
}
