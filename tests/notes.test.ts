import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { openFromList } from './kit/go.ts';

test('a note that names a person shows on both pages, and its promise is one task however often it is saved', async () => {
  await using app = await startApp({ companies: 20 });
  const page = await app.open();
  await openFromList(page, 'Companies', 'Marsvik Seafood');
  await page.getByRole('textbox', { name: 'Add a note' }).fill('Wants three loggers, follow up on Tuesday with');
  await page.keyboard.press('Enter');
  await page.keyboard.type(' @Dana');
  await page.getByRole('option', { name: /Dana Castell/ }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Save note' }).click();
  const row = page.getByRole('button', { name: /^Wants three loggers/ });
  await row.click();
  for (const more of [' and Tomas', '.']) {
    await page.getByRole('button', { name: 'Edit', exact: true }).click();
    await page.keyboard.type(more);
    await page.getByRole('button', { name: 'Save', exact: true }).click();
    await page
      .getByText(`@Dana Castell${more === '.' ? ' and Tomas.' : ' and Tomas'}`)
      .last()
      .waitFor();
  }
  await page.locator('.card[data-edkey=contacts]').getByText('Dana Castell').click();
  await page.getByRole('heading', { name: 'Dana Castell' }).waitFor();
  await row.waitFor();

  const { activities } = (await (await app.request('/api/activities?contactId=contact-1')).json()) as {
    activities: { source?: string; dueDate: string }[];
  };
  const made = activities
    .filter(({ source }) => source === 'note')
    .map(({ dueDate }) => new Date(`${dueDate}T00:00`).toDateString().slice(0, 3));
  expect(made).toEqual(['Tue']);
  await page.getByRole('button', { name: /^Follow up/ }).waitFor();
  await page.getByRole('button', { name: /^Follow up/ }).click();
  await page.getByRole('button', { name: 'See the note it comes from' }).click();
  await page.getByText('@Dana Castell and Tomas.').last().waitFor();
  await page.getByRole('checkbox', { name: 'Follow up with Dana Castell: done' }).click();
  await page.getByRole('button', { name: /^Follow up with Dana Castell Elin Hale/ }).waitFor();
});
