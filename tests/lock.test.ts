import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

test('a locked app shows nothing but its lock, in the theme that was worn, and opens by keyboard', async () => {
  await using app = await startApp({ companies: 5 });
  const page = await app.open();
  const second = await page.context().newPage();
  await second.goto(new URL('/?zvwin=companies&zvrole=records&zvopen=company:company-1', page.url()).href);
  const record = second.getByText('Marsvik Seafood');
  await record.first().waitFor();
  await expect.poll(() => second.title()).toBe('Marsvik Seafood — zovira');
  // Waits for the page's second half: before it, a window draws the lock over what it shows.
  await second.evaluate('_inboxFitHeight()');
  const theme = page.getByRole('combobox', { name: 'Theme and backdrop' });
  await theme.selectOption('Ocean');
  const send = (path: string, body: object): Promise<Response> =>
    app.request(path, { method: 'POST', body: JSON.stringify(body), headers: { 'content-type': 'application/json' } });
  for (const path of ['/api/lock/set', '/api/lock/now']) expect((await send(path, { passphrase: 'correct horse' })).status).toBe(200);

  const lock = page.getByRole('dialog', { name: 'zovira is locked' });
  await lock.waitFor();
  await second.getByRole('dialog', { name: 'zovira is locked' }).waitFor();
  // A read that was refused may bring the lock up a moment before the page is loaded anew.
  await expect.poll(() => record.count()).toBe(0);
  await second.waitForTimeout(1500);
  expect(await second.title()).toBe('zovira');
  await second.close();
  expect(await page.evaluate(() => getComputedStyle(document.body).getPropertyValue('--bg'))).toBe('#07151c');
  // The shortcut that opens the search from any program.
  await page.evaluate(`_zvExternalSearch('')`);
  expect(await page.locator('#cmdkOverlay').count()).toBe(0);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await page.keyboard.type('wrong horse');
  await page.keyboard.press('Enter');
  await page.getByText('That passphrase is wrong.').waitFor();
  await page.keyboard.type('correct horse');
  await page.keyboard.press('Enter');
  await lock.waitFor({ state: 'detached' });
  await expect.poll(() => theme.inputValue()).toBe('Ocean');

  // A server that started again is locked, and the window still holds what was being typed.
  await page.evaluate(`void _zvAskModal('Plan a visit', [{ key: 'about', label: 'About', textarea: true }])`);
  const about = page.getByLabel('About');
  await about.fill('The cold room');
  await app.restart();
  await lock.waitFor();
  await page.keyboard.type('correct horse');
  await page.keyboard.press('Enter');
  await lock.waitFor({ state: 'detached' });
  expect(await about.inputValue()).toBe('The cold room');
});
