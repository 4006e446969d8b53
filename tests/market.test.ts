// An agent's market in a window of the app, on a county's own server and the real rooms service.
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { TestApp } from '#core/server/testing.ts';
import { mintOpenAddress } from '#core/shared/server.ts';
import { features } from '#features.server.ts';
import { probeCounty, saveSource } from '#packs/market/shared/county.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { startCounties } from '../services/stand-ins/counties.ts';
import { wasShown } from './kit/app.ts';
import { startBrowser } from './kit/browser.ts';

const picture = (page: Page, name: string): unknown => process.env['PICTURES'] && page.screenshot({ path: `out/shots/${name}.png` });

async function openWindow(app: TestApp): Promise<Page> {
  const browser = await startBrowser();
  onTestFinished(() => browser.close());
  const context = await browser.newContext({ viewport: { width: 1440, height: 900 }, reducedMotion: 'reduce' });
  await context.addInitScript(wasShown);
  const page = await context.newPage();
  page.on('pageerror', ({ message }) => expect(message).toBe(''));
  const minted = await app.request(mintOpenAddress.path, { method: 'POST', body: '{}' });
  await page.goto(((await minted.json()) as { address: string }).address);
  return page;
}

test('what sold in an area becomes a postcard, and a seller’s page that can’t be taken down says so', async () => {
  const counties = await startCounties();
  onTestFinished(() => counties.close());
  const install = { page: join(import.meta.dirname, '../dist'), mayReach: () => true };
  await using world = await startWorld(features, ['ida@homes.example'], { install });
  const [ida] = world.installs;
  await ida.saveConfig({ ...counties.config, tourSeen: true, setupPackSkipped: true });
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const url = counties.layerUrl(counties.layers[0]!);
  const probe = await ida.api(probeCounty, { url });
  if (!probe.ok) throw new Error(probe.error);
  await ida.api(saveSource, { county: '__custom', url, map: probe.map, name: 'Clatsop County', nameOrder: 'last-first', zips: '97103' });

  const page = await openWindow(ida);
  const press = (name: string): Promise<void> => page.getByRole('button', { name, exact: true }).first().click();
  await page.waitForFunction(() => (globalThis as { _mktOn?: boolean })._mktOn);
  await page.evaluate('goPanel("market")');
  await press('Read it');
  await page.getByText('sold in 12 months').waitFor();
  await picture(page, 'market-read');
  await press('Postcards');
  const card = page.frameLocator('iframe[title="The postcard"]');
  await card.getByRole('heading', { name: 'What homes in' }).waitFor();
  await press('Make the files');
  await page.getByText('196 cards made.').waitFor();
  await picture(page, 'postcards-made');
  await press('Close');

  const [home] = await ida.store.find('on_market', { property: '18 Juniper Lane' });
  await page.evaluate(`_openEntityPage("on_market", ${JSON.stringify(home!.id)})`);
  await page.getByRole('tab', { name: 'Showings' }).click();
  await press('Publish their page');
  const link = page.locator('.seller-page a');
  await link.waitFor();
  const takeDown = async (): Promise<void> => {
    await press('Take it down');
    await page.locator('#confirmOkBtn').click();
  };
  await page.getByPlaceholder('A note to the seller, dated today').fill('Two showings on Saturday.');
  await world.restartCloud(async () => {
    await press('Send the note');
    await page.getByText('Could not send').last().waitFor();
    await takeDown();
    await page.getByText('Not taken down').last().waitFor();
    await page.getByText('The page still opens, though it was taken down').waitFor();
    await picture(page, 'seller-page-still-up');
  });
  expect(await page.getByPlaceholder('A note to the seller, dated today').inputValue()).toBe('Two showings on Saturday.');
  expect(ida.store.get('on_market', home!.id)).not.toHaveProperty('sellerUpdate');
  await takeDown();
  await link.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Publish' }).waitFor();
});
