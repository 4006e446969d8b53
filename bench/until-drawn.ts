import type { Page } from 'playwright-core';
import { settled } from '../tests/kit/settled.ts';

/** Milliseconds from an action in the page until it changed for the last time, with nothing left that waits. */
export function untilDrawn(page: Page, action: string): Promise<number> {
  return page.evaluate(`(async () => {
    const began = performance.now();
    let changed = began;
    const watch = new MutationObserver(() => (changed = performance.now()));
    watch.observe(document, { subtree: true, childList: true });
    void ${action};
    do await ${settled};
    while ([...document.querySelectorAll('.waiting, [aria-busy=true]')].some((row) => row.checkVisibility()) && performance.now() - began < 30000);
    watch.disconnect();
    return changed - began;
  })()`);
}
