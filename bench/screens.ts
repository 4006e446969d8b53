import type { Page } from 'playwright-core';
import { median, ms, type Figure } from './figure.ts';
import { untilDrawn } from './until-drawn.ts';

const rounds = 7;
const frameMs = 1000 / 60;

/** A press, until all that it shows is drawn, beside the slowest request that it makes. */
async function pressFigure(page: Page, what: string, target: number, press: string, back: string): Promise<Figure> {
  const times: [number, number][] = [];
  for (let round = 0; round <= rounds; round += 1) {
    await untilDrawn(page, back);
    await page.evaluate('performance.clearResourceTimings()');
    const drawn = await untilDrawn(page, press);
    const slowest = await page.evaluate<number>(
      `Math.max(0, ...performance.getEntriesByType('resource').filter(({ name }) => name.includes('/api/')).map(({ duration }) => duration))`,
    );
    if (round) times.push([drawn, slowest]);
  }
  const [ours, floor] = [median(times.map(([drawn]) => drawn)), median(times.map(([, slowest]) => slowest))];
  return {
    what: `${what}, beside its slowest request`,
    ours: ms(ours),
    floor: ms(floor),
    value: ours,
    unit: 'ms',
    target: { atMost: target },
  };
}

/** What a key in the box of the home page holds the window, beside one in a bare box. */
async function startBoxFigure(page: Page): Promise<Figure> {
  await untilDrawn(page, `goPanel('dashboard')`);
  const times = (await page.evaluate(`(async () => {
    const [box, bare] = [document.querySelector('#dashInput'), document.body.appendChild(document.createElement('textarea'))];
    const key = (input, text) => {
      const since = performance.now();
      input.value = text;
      input.dispatchEvent(new Event('input', { bubbles: true }));
      input.getBoundingClientRect();
      return performance.now() - since;
    };
    const times = [];
    for (const name of ['marsvik seafood', 'cold storage', 'ann at harlow', 'call dana tomorrow at nine']) {
      for (let length = 1; length <= name.length; length += 1) {
        await new Promise((later) => setTimeout(later, 60));
        times.push([key(box, name.slice(0, length)), key(bare, name.slice(0, length))]);
      }
    }
    key(box, '');
    bare.remove();
    return times;
  })()`)) as [number, number][];
  const slowest = (of: number[]): number => of.toSorted((a, b) => b - a)[Math.floor(of.length / 20)] ?? 0;
  const ours = slowest(times.map(([own]) => own));
  return {
    what: 'a key in the box of the home page (19 of 20), beside a bare box',
    ours: ms(ours),
    floor: ms(slowest(times.map(([, bare]) => bare))),
    value: ours,
    unit: 'ms',
    target: { atMost: 16 },
  };
}

export async function screenFigures(page: Page): Promise<Figure[]> {
  const home = `goPanel('dashboard')`;
  return [
    await startBoxFigure(page),
    await pressFigure(page, 'the inbox of 50,000 mails', 100, `goPanel('inbox')`, home),
    await pressFigure(page, 'a message', 2 * frameMs, `document.querySelector('#inbox [data-rowid]').click()`, `goPanel('inbox')`),
    await pressFigure(page, 'the pipeline of 5,000 open deals', 150, `goPanel('pipeline')`, home),
  ];
}
