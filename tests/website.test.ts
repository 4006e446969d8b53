import { expect, test } from 'vitest';
import { startHosting } from '../services/stand-ins/hosting.ts';
import { startApp } from './kit/app.ts';
import { barriers } from './kit/barriers.ts';

test('a website is made, put online with the user’s own hosting, and later edits wait until they are published', async () => {
  const hosting = await startHosting('hill-riders');
  await using app = await startApp({ environment: { ZOVIRA_STAY: '1', ZOVIRA_FBH_LIVE: `${hosting.url}/live` } });
  const post = (path: string, body: object): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(body) });
  await post('/api/config', { firebaseHostingUrl: hosting.url });
  await post('/api/verticals/install', { id: 'website' });
  const page = await app.open();
  const faults: string[] = [];
  page.on('pageerror', ({ message }) => faults.push(message));
  const press = (name: string): Promise<void> => page.locator('#panel-website').getByRole('button', { name, exact: true }).click();
  const live = async (): Promise<string> => (await fetch(`${hosting.url}/live/`)).text();

  await page.getByRole('button', { name: 'Website' }).click();
  await page.getByLabel('Its name').fill('Hill Riders');
  await press('Make my site');
  await page.frameLocator('#wsFrame').getByRole('heading', { name: 'Hill Riders' }).waitFor();

  await press('Put it online');
  await press('Continue');
  const chooser = page.waitForEvent('filechooser');
  await press('Choose the key file');
  await (await chooser).setFiles({ name: 'key.json', mimeType: 'application/json', buffer: Buffer.from(hosting.keyFile) });
  await page.getByText('Connected to').waitFor();
  await press('Continue');
  await press('Continue without forms');
  await press('Continue');
  await press('Put my site online');
  await page.getByText('Your site is online').waitFor();
  await page.getByText('hill-riders.web.app shows your site.').waitFor();
  expect(await live()).toContain('Hill Riders');

  await page.locator('#wsWiz').getByRole('button', { name: 'Back to the builder' }).last().click();
  await page.getByRole('tab', { name: 'Look' }).click();
  await page.getByLabel('Name', { exact: true }).fill('Hill Riders of Tamar');
  await page.frameLocator('#wsFrame').getByRole('heading', { name: 'Hill Riders of Tamar' }).waitFor();
  await page.getByText('pages not live yet').waitFor();
  expect(await live()).not.toContain('Tamar');
  await press('Publish changes');
  await press('Continue');
  await press('Publish changes');
  await page.getByText('Your changes are live').waitFor();
  expect(await live()).toContain('Tamar');
  expect(faults).toEqual([]);
  await hosting.close();
});

test('everyone can read what a club’s site says, also on its tinted parts', async () => {
  await using app = await startApp({ packs: ['club'] });
  const body = JSON.stringify({ kind: 'club', name: 'Hill Riders' });
  const made = (await (await app.request('/api/website/create', { method: 'POST', body })).json()) as { site: { id: string } };
  const page = await app.open();
  for (const part of ['', 'schedule/', 'join/', 'contact/']) {
    await page.goto(`${app.server.address}/api/website/preview/${made.site.id}/${part}`);
    expect(await barriers(page)).toEqual([]);
  }
});
