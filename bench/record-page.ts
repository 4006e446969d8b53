import type { Page } from 'playwright-core';
import { median, ms, type Figure } from './figure.ts';

/** The page of the busiest company, from the press until all cards of its open tab are laid out and show, beside the slowest single request of the same opening. */
export async function recordPageFigure(page: Page): Promise<Figure> {
  const times = (await page.evaluate(`(async () => {
    const { records } = await (await fetch('/api/entity/opportunity')).json();
    const deals = Map.groupBy(records, ({ companyId }) => companyId);
    const [busiest] = [...deals].toSorted(([, a], [, b]) => b.length - a.length)[0];
    const times = [];
    for (let round = 0; round < 9; round += 1) {
      performance.clearResourceTimings();
      const since = performance.now();
      const opened = _openEntityPage('company', busiest);
      await new Promise((stands) => {
        const watch = new MutationObserver(([{ target }]) => target.ariaBusy || stands(watch.disconnect()));
        watch.observe(document.body, { subtree: true, attributeFilter: ['aria-busy'] });
      });
      document.querySelector('#edBody').getBoundingClientRect();
      const drawn = performance.now() - since;
      if (document.querySelector('.ed-page:not([hidden]) [aria-busy]')) throw new Error('A card was still waiting.');
      await opened;
      // cards read anew what they have not read for this long
      await new Promise((rested) => setTimeout(rested, 1600));
      const asked = performance.getEntriesByType('resource').filter(({ name }) => name.includes('/api/'));
      if (round > 1) times.push([drawn, Math.max(...asked.map(({ duration }) => duration))]);
    }
    return times;
  })()`)) as [drawn: number, slowest: number][];
  const [drawn, slowest] = [median(times.map(([ours]) => ours)), median(times.map(([, floor]) => floor))];
  return {
    what: 'the page of the busiest company, beside its slowest request',
    ours: ms(drawn),
    floor: ms(slowest),
    value: drawn,
    unit: 'ms',
    target: { atMost: 150 },
  };
}
