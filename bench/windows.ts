import type { Page } from 'playwright-core';
import { startApp } from '../tests/kit/app.ts';
import { median, ms, type Figure } from './figure.ts';
import { listPageFigures } from './list-page.ts';
import { paletteFigure } from './palette.ts';
import { recordPageFigure } from './record-page.ts';
import { screenFigures } from './screens.ts';

/** What a person sees of the large book, in one window. */
export async function windowFigures(dataDir: string): Promise<Figure[]> {
  await using app = await startApp({ dataDir });
  const page = await app.open();
  return [await paletteFigure(page), await recordPageFigure(page), ...(await listPageFigures(page)), ...(await screenFigures(page))];
}

/** Milliseconds from the call of an address until a frame shows what `isThere` looks for. */
async function shownAfter(page: Page, address: string, isThere: string): Promise<number> {
  await page.goto(address, { waitUntil: 'commit' });
  return page.evaluate(`new Promise((shown, failed) => {
    setTimeout(() => failed(new Error('The page never showed what was waited for.')), 30000);
    const look = () => requestAnimationFrame(${isThere} ? () => shown(performance.now()) : look);
    look();
  })`);
}

/** The first screen of a small business, from the call until it can be used, beside a page of the same server that holds nothing. */
export async function firstScreenFigure(): Promise<Figure> {
  await using app = await startApp({ companies: 60, arranged: true });
  const page = await app.open();
  const times: [number, number][] = [];
  for (let round = 0; round < 12; round += 1) {
    const screen = await shownAfter(
      page,
      app.server.address,
      `document.querySelector('#topFind .find') && document.querySelector('#dashMain')`,
    );
    times.push([screen, await shownAfter(page, `${app.server.address}/api/version`, 'document.body')]);
  }
  const [ours, floor] = [median(times.map(([screen]) => screen)), median(times.map(([, empty]) => empty))];
  return {
    what: 'the first screen can be used, later than an empty page',
    ours: ms(ours),
    floor: ms(floor),
    value: ours - floor,
    unit: 'ms',
    target: { atMost: 100 },
  };
}
