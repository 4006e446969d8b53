import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { button, openFromList } from './kit/go.ts';

const columns = Array.from({ length: 18 }, (_, at) => `Trait ${at + 1}`);
const lines = Array.from({ length: 120 }, (_, at) =>
  [`"Marsvik ${at}, the ""old"" one"`, 9_000_000 + at, ...columns.map((column) => `${column} of ${at}`)].join(','),
);
const sheet = {
  name: 'ships.csv',
  mimeType: 'text/csv',
  buffer: Buffer.from(['Ship,IMO number', ...columns].join(',') + `\n${lines.join('\n')}\n`),
};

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
  expect(JSON.parse(first).records[7]).toMatchObject({
    name: 'Marsvik 7, the "old" one',
    'IMO number': '9000007',
    'Trait 18': 'Trait 18 of 7',
  });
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

const file = (name: string, lines: string[]): { name: string; mimeType: string; buffer: Buffer } => ({
  name,
  mimeType: 'text/csv',
  buffer: Buffer.from(lines.join('\n')),
});
const people = file('people.csv', [
  'Full name,Work email,Position,Organisation',
  'Dana Castell,dana@marsvik.example,Purchasing,Marsvik Seafood',
  '"Ødegård, Kari",kari@nordvik.example,CEO,Nordvik Fisheries',
  'Pete Weiss,pete(at)marsvik,Driver,Marsvik Seafood',
]);
const accounts = file('accounts.csv', [
  'Account name;Web site;Town;Staff',
  'Marsvik Seafood;marsvik.example;Astoria;240',
  'Nordvik Fisheries;nordvik.example;Bergen;85',
  ';;Oslo;',
]);

test('a list of people and one of companies come in one after the other, with what is wrong in them, and stand on one account’s page', async () => {
  await using app = await startApp();
  const page = await app.open();
  await button(page, 'Import a spreadsheet').click();
  await page.setInputFiles('#uploadFileInput', people);
  await button(page, 'Bring in contacts').click();
  await page.getByText('Row 4: “pete(at)marsvik” is no email address').waitFor();
  expect(await save(page)).toContain('3 new');
  await button(page, 'Open the list').click();
  for (const text of ['Kari', 'Ødegård']) await page.getByRole('grid', { name: 'Contacts' }).getByText(text, { exact: true }).waitFor();

  await button(page, 'Import').click();
  await page.setInputFiles('#uploadFileInput', accounts);
  await button(page, 'Bring in companies').click();
  await page.getByText('Row 4: it has no name, and is left out').waitFor();
  await page.getByLabel('Destination of Town').selectOption('(ignore)');
  expect(await save(page)).toContain('2 new');
  await openFromList(page, 'Companies', 'Marsvik Seafood');
  const card = page.locator('.card[data-edkey=contacts]');
  for (const name of ['Dana Castell', 'Pete Weiss']) await card.getByText(name).waitFor();
  await card.getByText('Dana Castell').click();
  await page.getByRole('heading', { name: 'Dana Castell' }).waitFor();
  expect(await page.getByText('Link to Marsvik Seafood').count()).toBe(0);
});
