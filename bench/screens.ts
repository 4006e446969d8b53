import type { Page } from 'playwright-core';
import { median, ms, type Figure } from './figure.ts';
import { untilDrawn } from './until-drawn.ts';

const rounds = 7;
const frameMs = 17;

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

/** One conversation after the other in the list of all, from the press until its text is laid out, beside the request that brings it. */
async function messageFigure(page: Page): Promise<Figure> {
  await page.locator('#inboxTabInbox').click();
  await page
    .locator('#inboxFlat [data-rowid]')
    .nth(rounds + 1)
    .waitFor();
  const times = (await page.evaluate(`(async () => {
    const times = [];
    const texts = '#inboxMsgPane :is(.turn, .original)';
    const rows = [...document.querySelectorAll('#inboxFlat [data-rowid]')].slice(0, ${rounds + 1});
    for (const [at, row] of rows.entries()) {
      for (const text of document.querySelectorAll(texts)) text.dataset.read = '';
      performance.clearResourceTimings();
      const since = performance.now();
      row.click();
      await new Promise((shown, failed) => {
        setTimeout(() => failed(new Error('The mail did not come.')), 10000);
        const look = () => document.querySelector(texts + ':not([data-read])') && shown(watch.disconnect());
        const watch = new MutationObserver(look);
        watch.observe(document.body, { subtree: true, childList: true });
      });
      document.querySelector('#inboxMsgPane').getBoundingClientRect();
      const drawn = performance.now() - since;
      await new Promise((rested) => setTimeout(rested, 1500));
      const [request] = performance.getEntriesByType('resource').filter(({ name }) => name.includes('/api/inbox/'));
      if (at) times.push([drawn, request?.duration ?? 0]);
    }
    return times;
  })()`)) as [number, number][];
  const [ours, floor] = [median(times.map(([drawn]) => drawn)), median(times.map(([, request]) => request))];
  return { what: 'a mail, beside its request', ours: ms(ours), floor: ms(floor), value: ours, unit: 'ms', target: { atMost: 2 * frameMs } };
}

export async function screenFigures(page: Page): Promise<Figure[]> {
  const home = `goPanel('dashboard')`;
  return [
    await startBoxFigure(page),
    await pressFigure(page, 'the inbox of 50,000 mails', 100, `goPanel('inbox')`, home),
    await messageFigure(page),
    await pressFigure(page, 'the pipeline of 5,000 open deals', 150, `goPanel('pipeline')`, home),
  ];
}
