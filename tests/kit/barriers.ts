import axe from 'axe-core';
import type { Page } from 'playwright-core';

/** What still fades in would count as too faint to read. */
const shownWhole = `document.getAnimations().filter((one) => one.effect.getComputedTiming().endTime < Infinity).forEach((one) => one.finish())`;

/** What keeps people who see, hear or move less well from what the page shows, a line for each element. */
export async function barriers(page: Page): Promise<string[]> {
  if (!(await page.evaluate(`'axe' in globalThis`))) await page.evaluate(axe.source);
  await page.evaluate(shownWhole);
  return page.evaluate(`axe.run(document, { resultTypes: ['violations'] }).then(({ violations }) => violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.slice(0, 3).map(({ target, failureSummary }) => id + ' ' + target + ' ' + failureSummary)))`);
}
