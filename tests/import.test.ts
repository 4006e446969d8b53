import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

const columns = Array.from({ length: 18 }, (_, at) => `Trait ${at + 1}`);
const lines = Array.from({ length: 120 }, (_, at) => [`"Marsvik ${at}, the ""old"" one"`, 9_000_000 + at, ...columns.map((column) => `${column} of ${at}`)].join(','));
const sheet = { name: 'ships.csv', mimeType: 'text/csv', buffer: Buffer.from(['Ship,IMO number', ...columns].join(',') + `\n${lines.join('\n')}\n`) };

async function save(page: Page): Promise<string> {
  await page.getByRole('button', { name: /^Save / }).click();
  const outcome = page.locator('#uploadStatus:has(.ok)');
  await outcome.waitFor();
  return (await outcome.textContent()) ?? '';
}

test('a spreadsheet becomes a record type with its records, and changes nothing when it comes again', async () => {
  await using app = await startApp();
  const page = await app.open();
  await page.getByRole('button', { name: 'Companies' }).click();
  await page.getByRole('button', { name: 'Import a spreadsheet' }).click();
  await page.setInputFiles('#uploadFileInput', sheet);
  await page.getByRole('button', { name: 'New type…' }).click();
  await page.getByRole('textbox', { name: 'What are the rows of this file?' }).fill('Ships');
  await page.keyboard.press('Enter');
  await page.getByText('20 column(s) mapped — ready to save').waitFor();
  expect(await save(page)).toContain('120 new');

  const read = async (): Promise<string> => (await app.request('/api/entity/ships')).text();
  const first = await read();
  expect(JSON.parse(first).records[7]).toMatchObject({ name: 'Marsvik 7, the "old" one', 'IMO number': '9000007', 'Trait 18': 'Trait 18 of 7' });
  await page.getByRole('button', { name: 'Remove the file' }).click();
  await page.setInputFiles('#uploadFileInput', sheet);
  await page.getByText('20 column(s) mapped — ready to save').waitFor();
  expect(await save(page)).toContain('120 already here');
  expect(await read()).toBe(first);

  await page.getByRole('button', { name: 'What became of each row' }).click();
  await page.getByText('matched Marsvik 7, the "old" one by name').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Open the list' }).click();
  await page.getByRole('heading', { name: 'Ships' }).waitFor();
});
