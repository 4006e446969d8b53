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
