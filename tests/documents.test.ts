import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

test('a file is added to a company, read, written on and deleted, by keyboard where one types', async () => {
  await using app = await startApp({ companies: 2, arranged: true });
  const page = await app.open();
  await page.evaluate(`_openEntityPage('company', 'company-1')`);
  const card = page.locator('.card[data-edkey=documents]');
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), card.getByRole('button', { name: 'Add a file' }).click()]);
  await chooser.setFiles({ name: 'Minutes.md', mimeType: 'text/markdown', buffer: Buffer.from('Dock 2') });

  const row = card.locator('.li', { hasText: 'Minutes.md' }).locator('.two');
  await row.press('Enter');
  const over = page.locator('#zvTlDoc');
  await over.getByRole('button', { name: 'Edit' }).click();
  await over.locator('textarea').fill('Dock 3');
  // Each time it asks, and the second key takes the question away.
  for (const _ of [1, 2, 3, 4]) await page.keyboard.press('Escape');
  await over.getByRole('button', { name: 'Save', exact: true }).click();
  expect(await over.locator('pre').textContent()).toBe('Dock 3');
  await page.keyboard.press('Escape');
  await over.waitFor({ state: 'detached' });

  const found = (await (await app.request('/api/record-files/company-1?type=company')).json()) as { files: { docId?: string }[] };
  const id = found.files.find(({ docId }) => docId)?.docId;
  expect(await (await app.request(`/api/documents/${id}/download`)).text()).toBe('Dock 3');

  await row.click();
  await over.getByRole('button', { name: 'Delete this document' }).click();
  await page.keyboard.press('Enter');
  await row.waitFor({ state: 'detached' });
  expect(await over.count()).toBe(0);
});
