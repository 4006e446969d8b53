/**
 * The page comes in two halves, so that its first screen waits for little. What that screen doesn't need stands in a
 * feature's `page/second-half.ts`. All of these load together: once the first screen stands, or when any of it is called,
 * and before any other screen is drawn. So functions of the second half answer one another at once.
 */

let load: (() => Promise<unknown>) | undefined;
let loading: Promise<void> | undefined;

export function comesInTwo(second: () => Promise<unknown>): void {
  load = second;
}

export function isWhole(): boolean {
  return !load;
}

async function complete(): Promise<void> {
  try {
    await load?.();
    load = undefined;
  } finally {
    // Without its server the page tries again at the next call.
    loading = undefined;
  }
}

/** Loads the second half, unless it is there. */
export function completePage(): Promise<void> {
  return (loading ??= complete());
}
