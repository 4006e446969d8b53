import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('somebody new gives their name and writes down a first company; the first page leads on from there', async () => {
  await using app = await startApp();
  const page = await app.open();
  await button(page, 'Import a spreadsheet').waitFor();
  await button(page, /^\?? ?Settings$/).click();
  await page.getByLabel('Name', { exact: true }).fill('Mara Lindqvist');
  await page.keyboard.press('Enter');
  await button(page, /Mara Lindqvist Settings/).waitFor();

  await button(page, 'Dashboard').click();
  await button(page, 'New company').click();
  await page.getByRole('dialog', { name: 'New company' }).waitFor();
  await page.keyboard.press('Enter');
  await page.keyboard.type('Nordvik Fisheries');
  await page.keyboard.press('Tab');
  await page.keyboard.type('nordvik.example');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Nordvik Fisheries' }).waitFor();

  await app.restart();
  const later = await app.open();
  await button(later, /Mara Lindqvist Settings/).waitFor();
  await button(later, 'Connect').click();
  await later.getByRole('heading', { name: 'Which mailbox do you write from?' }).waitFor();
  await button(later, 'Dashboard').click();
  expect(await button(later, 'New company').count()).toBe(0);
  await button(later, 'Companies').click();
  await later.getByRole('grid', { name: 'Companies' }).getByText('Nordvik Fisheries').waitFor();
});
