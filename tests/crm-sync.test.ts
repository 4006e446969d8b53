import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

test('a CRM is brought over from the settings, less the field that was skipped', async () => {
  await using app = await startApp();
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ syncSample: true }) });
  const page = await app.open();
  await page.evaluate(`_handleCmdNavigation({ page: 'config', tab: 'integrations' })`);
  await page.getByRole('tab', { name: 'CRM' }).click();
  await page.getByRole('button', { name: 'Open the wizard' }).click();
  await page.locator('.li', { hasText: 'Sample CRM' }).getByRole('button', { name: 'Dry run' }).click();
  await page.getByLabel('What becomes of Service tier').selectOption('skip');
  await page.getByLabel('Name of the new field for Floor area').fill('Square metres');
  await page.locator('#zvSyncWiz').getByRole('button', { name: 'Import' }).click();
  await page.getByText('1 new field · new record types: Sites').waitFor();
  await page.getByRole('button', { name: 'Keep in step' }).click();
  await page.locator('#zvSyncWiz').getByRole('button', { name: 'Save' }).click();
  await page.getByText('Sample CRM: 6 linked').waitFor();
  const { fieldDefs } = await (await app.request('/api/field-defs')).json();
  expect(Object.values(fieldDefs)).toMatchObject([{ entityType: 'site', label: 'Square metres' }]);
});
