import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('a zone laid out on the start page shows each edit as its reader will see it, and opens elsewhere with its password', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 5, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const config = (await (await app.request('/api/config')).json()) as { userEmail: string; installId: string };
  const appToken = world.cloud.callers.issue({ email: config.userEmail, installId: config.installId });
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ appToken }) });
  const { record } = (await (await app.request('/api/entity/company/company-5')).json()) as { record: { companyName: string } };
  const mate = { id: 'mate', firstName: 'Dora', lastName: 'Klee', email: 'dora@klee.example', companyId: 'company-5' };
  await app.request('/api/entity/contact', { method: 'POST', body: JSON.stringify({ record: mate }) });

  const page = await app.open();
  const [box, stage] = [page.locator('#zvsInHost #dashInput'), page.locator('#zvStartStage')];
  await button(page, 'Switch to Start').click();
  await box.fill(`create a prospect zone for ${record.companyName}`);
  await box.press('Escape');
  await box.press('Enter');
  await stage.getByRole('button', { name: record.companyName }).first().click();
  await stage.getByLabel('Title').fill('Plans for Dora');
  await stage.getByRole('button', { name: 'Continue' }).click();
  await stage.getByLabel(/Dora Klee/).check();
  await stage.getByRole('button', { name: 'Continue' }).click();

  const shown = page.frameLocator('#zvsZnPrev');
  await shown.getByText('Plans for Dora').first().waitFor();
  await stage.getByRole('button', { name: 'Add a block' }).click();
  await stage.getByRole('button', { name: 'Section', exact: true }).click();
  await stage.getByLabel('Heading').fill('For you alone');
  await stage.getByRole('textbox', { name: 'Text' }).fill('Dora, this is yours.');
  await stage.getByText('Where, when and for whom').click();
  await stage.getByLabel('Dora Klee').check();
  await expect.poll(() => shown.getByText('For you alone').count()).toBe(0);
  await stage.getByLabel('As seen by').selectOption({ label: 'Dora Klee' });
  await shown.getByText('For you alone').first().waitFor();

  await stage.getByRole('button', { name: 'Continue' }).click();
  await stage.getByLabel('With a new password').check();
  await stage.getByRole('button', { name: 'Continue' }).click();
  await stage.getByText('Type the password, or choose').waitFor();
  await stage.getByLabel('Password', { exact: true }).fill('harbour');
  await stage.getByRole('button', { name: 'Continue' }).click();
  await stage.getByRole('button', { name: 'Continue' }).click();
  await stage.getByText('It needs a password to open.').waitFor();
  await stage.getByRole('button', { name: 'Publish the zone' }).click();
  const address = await stage.locator('.wiz-part a').getAttribute('href');

  const reader = await (await page.context().browser()!.newContext()).newPage();
  await reader.goto(address!);
  expect(await reader.getByText('Plans for Dora').count()).toBe(0);
  await reader.locator('input[type=password]').fill('harbour');
  await reader.keyboard.press('Enter');
  await reader.getByText('Plans for Dora').first().waitFor();
});
