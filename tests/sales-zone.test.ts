import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

test('a manager’s page is made from the Shares page, and opens with the rep’s record', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 20, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const post = async (path: string, sent: object): Promise<unknown> =>
    (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json();
  const { userEmail: email = '', installId = '' } = (await (await app.request('/api/config')).json()) as Record<string, string>;
  await post('/api/config', { appToken: world.cloud.callers.issue({ email, installId }) });

  const page = await app.open();
  const faults: string[] = [];
  page.on('pageerror', ({ message }) => faults.push(message));
  const picture = async (name: string): Promise<void> => {
    if (process.env['PICTURES']) await page.screenshot({ path: `${process.env['PICTURES']}/${name}.png` });
  };
  await page.locator('.nav-item[data-panel="shared-accounts"]').click();
  await page.locator('#zvSalesZoneBtn').click();
  const stage = page.locator('#zvStartStage');
  // Whoever is typed takes the place of a colleague who was picked.
  await stage.getByRole('radio').first().check();
  await stage.getByRole('textbox', { name: 'Name' }).fill('Max Berg');
  await stage.getByRole('button', { name: 'Continue' }).click();
  await stage.getByText('That email address does not look right.').waitFor();
  await stage.getByRole('textbox', { name: 'Email' }).fill('Max@halewright.example');
  await picture('sz1');
  await stage.getByRole('button', { name: 'Continue' }).click();
  await picture('sz2');
  await stage.getByRole('button', { name: 'Publish' }).click();
  await stage.getByText('The Sales Zone is live').waitFor();
  await picture('sz3');
  await stage.getByRole('button', { name: 'Open it' }).click();
  const shown = page.frameLocator('#wzFrame');
  await shown.getByText('Elin Hale').first().waitFor();
  await picture('sz4');
  await shown.locator('nav').getByText('Elin Hale').first().click();
  await shown.getByText('Forecast').first().waitFor();
  await picture('sz5');
  expect(faults).toEqual([]);
});
