import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

test('a window tells that the server is gone, keeps what was typed, and goes on by itself once it is back', async () => {
  await using app = await startApp({ companies: 10, arranged: true });
  const page = await app.open();
  await page.getByRole('button', { name: 'Find anything' }).waitFor();
  const openCompany = (id: string): Promise<unknown> => page.evaluate(`_openEntityPage('company', '${id}')`);
  await openCompany('company-1');
  await page.getByRole('textbox', { name: 'Add a note' }).fill('Wants three loggers');
  await page.keyboard.press('Enter');
  const text = page.getByRole('dialog', { name: 'New note' }).getByRole('textbox').first();

  app.server.process.kill('SIGKILL');
  const notice = page.locator('.toast', { hasText: 'zovira can’t read or save anything right now' });
  await notice.waitFor();
  const footer = page.locator('#footerStatus');
  await expect.poll(() => footer.textContent()).toBe('not connected');
  await page.getByRole('button', { name: 'Save note' }).click();
  await page.locator('.toast', { hasText: 'zovira does not answer right now.' }).waitFor();
  expect(await text.inputValue()).toBe('Wants three loggers');
  await app.restart();
  await notice.waitFor({ state: 'detached' });
  expect(await footer.textContent()).not.toBe('not connected');
  await page.getByRole('button', { name: 'Save note' }).click();
  await page.getByRole('button', { name: /^Wants three loggers/ }).waitFor();

  app.server.process.kill('SIGKILL');
  await page.evaluate('_entityDetailRefresh()');
  const unread = page.locator('#viewEntityDetail').getByText('could not be read');
  await expect.poll(() => unread.count()).toBeGreaterThan(0);
  await app.restart();
  await expect.poll(() => unread.count()).toBe(0);

  app.server.process.kill('SIGKILL');
  // The code of this screen was never loaded.
  const add = page.getByRole('button', { name: 'Add a contact' }).first();
  await add.click();
  await openCompany('company-2');
  await page.getByRole('button', { name: 'Try again' }).waitFor();
  await app.restart();
  await page.getByRole('heading', { name: 'Corvane Cold Logistics' }).waitFor();
  await add.click();
  await page.getByRole('dialog', { name: 'Add a contact' }).waitFor();
});
