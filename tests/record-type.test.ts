import { test } from 'vitest';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('a record type of one’s own is found in Settings, defined and used, and its records are found by its name', async () => {
  await using app = await startApp();
  const page = await app.open();
  await button(page, 'Settings').click();
  await page.getByRole('tab', { name: 'Data' }).click();
  await button(page, 'Open record types').click();
  await button(page, '+ New Entity Type').click();
  await page.getByLabel('Plural name').fill('Vessels');
  await page.getByLabel('Fields, parted by commas').fill('IMO number, harbour');
  await button(page, 'Create Entity Type').click();

  await page.locator('#leftNav').getByRole('button', { name: 'Vessels' }).click();
  await button(page, 'New Vessel').click();
  await page.getByRole('dialog', { name: 'New Vessel' }).waitFor();
  await page.keyboard.type('Havørn');
  await page.keyboard.press('Tab');
  await page.keyboard.type('9123456');
  await page.keyboard.press('Enter');
  const list = page.getByRole('grid', { name: 'Vessels' });
  for (const text of ['IMO number', '9123456']) await list.getByText(text, { exact: true }).waitFor();

  await button(page, 'Dashboard').click();
  await page.keyboard.press('Control+k');
  await page.keyboard.type('vessel');
  await page.getByRole('option', { name: /Havørn/ }).click();
  await page.getByRole('heading', { name: 'Havørn' }).waitFor();
});
