import { setImmediate as turn } from 'node:timers/promises';

/** How long one piece of work may hold the server's thread. */
export const sliceMs = 10;

/**
 * For loops over many records: called in each round, it gives others their turn when one is due, and nothing to wait for
 * when none is.
 */
export function makePause(): () => Promise<void> | undefined {
  let until = performance.now() + sliceMs;
  return () => {
    if (performance.now() < until) return undefined;
    return turn().then(() => {
      until = performance.now() + sliceMs;
    });
  };
}

/** Does the same with each of many items, in steps that leave others their turn; stops when `work` answers false. */
export async function eachInSteps<Item>(items: Iterable<Item>, work: (item: Item) => unknown): Promise<void> {
  const pause = makePause();
  for (const item of items) {
    if (work(item) === false) break;
    const due = pause();
    if (due) await due;
  }
  // What comes next has a step of its own.
  await turn();
}
