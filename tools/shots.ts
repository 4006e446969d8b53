// Takes a picture of each main screen into out/shots: `npm run shots`, or `npm run shots -- company inbox` for some.
import { globSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { startApp, type RunningApp } from '../tests/kit/app.ts';
import { settled } from '../tests/kit/settled.ts';
import { root } from './build-page.ts';
import { buildApp } from './build-server.ts';

interface Shot {
  name: string;
  address?: string;
  call?: [name: string, ...given: unknown[]];
  pack?: string;
  record?: [type: string, name: string];
  press?: string;
}

const looks = [
  { suffix: '', viewport: { width: 1440, height: 900 } },
  { suffix: '-wide', viewport: { width: 2200, height: 1240 } },
];
const themes = ['light', 'dark'];
const folder = join(root, 'out/shots');

async function findShots(): Promise<Shot[]> {
  const files = globSync('app/**/page/shots.ts', { cwd: root }).toSorted();
  const lists = await Promise.all(files.map((file) => import(join(root, file)) as Promise<{ shots: Shot[] }>));
  return lists.flatMap(({ shots }) => shots);
}

async function open(page: Page, { address = '/', call, press }: Shot, theme: string): Promise<void> {
  // A window opens where it was left: here each picture begins on the first page.
  await page.evaluate(`localStorage.setItem('zovira-theme', '_${theme}'); sessionStorage.clear()`);
  await page.goto(new URL(address, page.url()).href);
  if (call) {
    const [name, ...given] = call;
    // Not every function of the second half is announced.
    await page.waitForFunction((wanted) => wanted in globalThis, name);
    const called = `Promise.resolve(window[${JSON.stringify(name)}](...${JSON.stringify(given)})).then((answer) => answer !== false)`;
    // A pack's page is added once its types have been read: until then there is none to go to.
    for (let tries = 0; !(await page.evaluate(called)) && name === 'goPanel' && tries < 100; tries++) await page.waitForTimeout(50);
  }
  await page.evaluate(settled);
  if (!press) return;
  const named = { name: press, exact: true };
  await page.getByRole('tab', named).or(page.getByRole('button', named)).first().click();
  await page.evaluate(settled);
}

/** The records of a pack's example have other ids each time. */
async function opening(app: RunningApp, [type, name]: [string, string]): Promise<Shot['call']> {
  const { records } = (await (await app.request(`/api/entity/${type}`)).json()) as { records: { id: string; name?: string }[] };
  return ['_openEntityPage', type, records.find((record) => record.name === name)?.id];
}

async function takeAll(app: RunningApp, shots: Shot[]): Promise<void> {
  for (const { suffix, viewport } of looks) {
    const page = await app.open({ viewport });
    page.on('pageerror', (error) => console.error(`  ${error.message}`));
    for (const shot of shots) {
      if (shot.record) shot.call = await opening(app, shot.record);
      for (const theme of themes) {
        const name = `${shot.name}-${theme}${suffix}.png`;
        await open(page, shot, theme);
        await page.screenshot({ path: join(folder, name) });
        console.log(`out/shots/${name}`);
      }
    }
  }
}

const wanted = new Set(process.argv.slice(2));
const shots = (await findShots()).filter(({ name }) => !wanted.size || wanted.has(name));
mkdirSync(folder, { recursive: true });
await buildApp();
for (const [pack, ofPack] of Map.groupBy(shots, (shot) => shot.pack)) {
  await using app = await startApp({ companies: 60, arranged: true, ...(pack && { packs: [pack] }) });
  await takeAll(app, ofPack);
}
