import { chromium as driver } from 'playwright-core';
import { chromium, findProgram } from '../tools/programs.ts';
import { runServer } from '../tools/run-server.ts';
import { median, type Figure } from './figure.ts';

/** The page of the busiest company, from the press until all of its cards are drawn, beside the slowest single request of the same opening. */
export async function recordPageFigure(dataDir: string): Promise<Figure> {
  const server = await runServer({ dataDir, environment: { ZOVIRA_STAY: '1' } });
  const browser = await driver.launch({ executablePath: findProgram(chromium) ?? '' });
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  await page.goto(await server.invite());
  await page.locator('#topFind .find').waitFor();
  const times = (await page.evaluate(`(async () => {
    const { records } = await (await fetch('/api/entity/opportunity')).json();
    const deals = Map.groupBy(records, ({ companyId }) => companyId);
    const [busiest] = [...deals].toSorted(([, a], [, b]) => b.length - a.length)[0];
    // what the cards of people and notes read, where no feature has brought them
    const reads = { notes: '/api/entity/note?about=', contacts: '/api/entity-links/' };
    for (const [type, path] of Object.entries(reads)) {
      const loadEntity = async ({ id }) => void (await (await fetch(path + id)).json());
      if (!SECTION_REGISTRY[type]) registerSection({ type, label: type, loadEntity, renderEntity: () => _raw('<p>' + type + '</p>') });
    }
    const times = [];
    for (let round = 0; round < 12; round += 1) {
      performance.clearResourceTimings();
      const since = performance.now();
      await _openEntityPage('company', busiest);
      document.querySelector('#edBody').getBoundingClientRect();
      const drawn = performance.now() - since;
      await new Promise(requestAnimationFrame);
      const asked = performance.getEntriesByType('resource').filter(({ name }) => name.includes('/api/'));
      if (round > 1) times.push([drawn, Math.max(...asked.map(({ duration }) => duration))]);
    }
    return times;
  })()`)) as [drawn: number, slowest: number][];
  await browser.close();
  await server.stop('SIGKILL');
  const [drawn, slowest] = [median(times.map(([ours]) => ours)), median(times.map(([, floor]) => floor))];
  const ms = (value: number): string => `${value.toFixed(1)} ms`;
  return { what: 'the page of the busiest company, beside its slowest request', ours: ms(drawn), floor: ms(slowest), value: drawn / slowest, limit: { atMost: 1.3 } };
}
