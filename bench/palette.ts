import type { Page } from 'playwright-core';
import { median, ms, type Figure } from './figure.ts';

/** Typed one after the other, as a person would: each is one more key. */
const typed = ['c', 'co', 'col', 'cold', 'cold ', 'cold s', 'e', 'ea', 'h', 'ha', 'har', 'mrs', 'mrsv'];

/** What one key in the command palette costs, from the press to the rows being laid out, beside looking once through all names. */
export async function paletteFigure(page: Page): Promise<Figure> {
  await page.locator('#topFind .find').click();
  await page.locator('#cmdkInput').waitFor();
  await page.evaluate('_cmdkWarmCache()');
  const times = (await page.evaluate(`(async () => {
    const names = _cmdkCache.companies.map(({ name }) => name.toLowerCase());
    const input = document.querySelector('#cmdkInput');
    const timed = (work) => { const since = performance.now(); work(); return performance.now() - since; };
    const times = [];
    for (let round = 0; round < 6; round += 1) {
      for (const term of ${JSON.stringify(typed)}) {
        await new Promise(requestAnimationFrame);
        const key = timed(() => { input.value = term; input.dispatchEvent(new Event('input')); document.querySelector('#cmdkList').getBoundingClientRect(); });
        if (round) times.push([key, timed(() => names.filter((name) => name.includes(term)).length)]);
      }
    }
    return times;
  })()`)) as [key: number, floor: number][];
  await page.keyboard.press('Escape');
  const key = median(times.map(([ours]) => ours));
  return {
    what: 'a key in the palette, beside one look at all names',
    ours: ms(key),
    floor: ms(median(times.map(([, floor]) => floor))),
    value: key,
    unit: 'ms',
    target: { atMost: 16 },
  };
}
