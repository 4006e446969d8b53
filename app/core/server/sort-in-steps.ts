import { pause } from './pause.ts';

const runLength = 1024;

/** A sorted copy, as `toSorted` gives it, made in steps that never hold the server for long. */
export async function sortInSteps<Item>(items: readonly Item[], compare: (a: Item, b: Item) => number): Promise<Item[]> {
  let runs: Item[][] = [];
  for (let from = 0; from < items.length; from += runLength) {
    runs.push(items.slice(from, from + runLength).sort(compare));
    await pause();
  }
  while (runs.length > 1) {
    const merged: Item[][] = [];
    for (let at = 0; at < runs.length; at += 2) merged.push(await merge(runs[at] ?? [], runs[at + 1] ?? [], compare));
    runs = merged;
  }
  return runs[0] ?? [];
}

async function merge<Item>(a: Item[], b: Item[], compare: (a: Item, b: Item) => number): Promise<Item[]> {
  const merged: Item[] = [];
  let [nextA, nextB] = [0, 0];
  while (nextA < a.length && nextB < b.length) {
    merged.push(compare(a[nextA] as Item, b[nextB] as Item) <= 0 ? (a[nextA++] as Item) : (b[nextB++] as Item));
    if (merged.length % runLength === 0) await pause();
  }
  return merged.concat(a.slice(nextA), b.slice(nextB));
}
