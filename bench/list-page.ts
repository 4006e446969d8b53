import type { Page } from 'playwright-core';
import { median, ms, type Figure } from './figure.ts';

/** The share of frames that a page drops while `step` runs in each of them. */
function droppedWhile(page: Page, step: string): Promise<number> {
  return page.evaluate(`new Promise((done) => {
    const list = document.querySelector('#companyList .et');
    const frames = 200;
    const times = [];
    const next = (time) => {
      times.push(time);
      ${step};
      if (times.length <= frames) return requestAnimationFrame(next);
      const length = times.slice(1).map((time, at) => time - times[at]).toSorted((a, b) => a - b)[frames / 10];
      done(1 - frames / Math.round((times.at(-1) - times[0]) / length));
    };
    requestAnimationFrame(next);
  })`);
}

/** A scroll through the list, a few screens a second, beside the same page at rest. */
async function scrollFigure(page: Page): Promise<Figure> {
  const rounds: [number, number][] = [];
  for (let round = 0; round < 3; round += 1) rounds.push([await droppedWhile(page, 'list.scrollTop += 100'), await droppedWhile(page, '')]);
  const [ours, floor] = [median(rounds.map(([moving]) => moving)), median(rounds.map(([, resting]) => resting))];
  const percent = (share: number): string => `${(share * 100).toFixed(1)}%`;
  const value = Math.max(0, ours - floor) * 100;
  return {
    what: 'frames dropped in a scroll of all companies, beyond those of a page at rest',
    ours: percent(ours),
    floor: percent(floor),
    value,
    target: { atMost: 2 },
    unit: '%',
  };
}

/** What is typed under a heading, from the end of the pause until the rows are drawn, beside a bare search of the same names. */
async function filterFigure(page: Page): Promise<Figure> {
  const times = (await page.evaluate(`(async () => {
    const names = allCompanies.map(({ companyName }) => companyName);
    const times = [];
    for (const text of ['co', 'har', 'seafood', 'ar', 'mill', 'old', 'dairy', 'no', 'farm']) {
      let since = performance.now();
      names.filter((name) => name.toLowerCase().includes(text));
      const bare = performance.now() - since;
      since = performance.now();
      await _entityRenderOpts.company.onColFilterChange('companyName', { op: 'contains', val: text });
      document.querySelector('#companyList').getBoundingClientRect();
      times.push([performance.now() - since, bare]);
    }
    await _clearNavFilters('company');
    return times;
  })()`)) as [ours: number, bare: number][];
  const [ours, floor] = [median(times.map(([drawn]) => drawn)), median(times.map(([, bare]) => bare))];
  return {
    what: 'a filter of all companies until it is drawn, beside a bare search of their names',
    ours: ms(ours),
    floor: ms(floor),
    value: ours,
    target: { atMost: 100 },
    unit: 'ms',
  };
}

export async function listPageFigures(page: Page): Promise<Figure[]> {
  await page.evaluate(`goPanel('companies').then(() => {})`);
  return [await filterFigure(page), await scrollFigure(page)];
}
