import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

test('App Lock is turned on in Settings, locks at a press, and opens with the passphrase', async () => {
  await using app = await startApp({ companies: 5 });
  const page = await app.open();
  await page.keyboard.press('Control+,');
  await expect.poll(() => page.evaluate(() => document.activeElement?.role)).toBe('tab');
  const tabs = await page.getByRole('tab').filter({ visible: true }).allInnerTexts();
  for (let steps = tabs.indexOf('Security'); steps > 0; steps -= 1) await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  await page.getByLabel('Passphrase', { exact: true }).fill('short');
  await page.keyboard.press('Enter');
  await page.getByText('Passphrase must be at least 6 characters').waitFor();
  await page.getByLabel('Passphrase', { exact: true }).fill('correct horse');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Lock now' }).click();

  const lock = page.getByRole('dialog', { name: 'zovira is locked' });
  await lock.waitFor();
  expect((await app.request('/api/config')).status).toBe(423);
  await page.keyboard.type('correct horse');
  await page.keyboard.press('Enter');
  await lock.waitFor({ state: 'detached' });

  // The page that was locked is where the user goes on.
  await page.getByLabel('Current').fill('wrong horse');
  await page.getByRole('button', { name: 'Remove App Lock' }).click();
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await page.getByText('Passphrase is wrong').waitFor();
  await page.getByLabel('Current').fill('correct horse');
  await page.getByRole('button', { name: 'Remove App Lock' }).click();
  await page.getByRole('button', { name: 'Remove', exact: true }).click();
  await page.getByRole('button', { name: 'Turn on App Lock' }).waitFor();
});

test('a stored secret is not shown again, outlives a save of its form, and goes when its field is emptied', async () => {
  const secrets: (string | null)[] = [];
  const cloud = createServer((request, answer) => {
    secrets.push(new URL(request.url ?? '', 'http://cloud').searchParams.get('auth'));
    request.resume().on('end', () => answer.end('{}'));
  }).listen(0, '127.0.0.1');
  await using app = await startApp();
  const page = await app.open();
  const secret = page.getByLabel('Its secret');
  const saveWith = async (typed?: string): Promise<void> => {
    await page.keyboard.press('Control+,');
    await page.getByRole('tab', { name: 'Export & backup' }).click();
    await secret.waitFor();
    if (typed !== undefined) await secret.fill(typed);
    await page.getByLabel('Firebase', { exact: true }).fill(`http://127.0.0.1:${(cloud.address() as AddressInfo).port}`);
    await page.getByRole('button', { name: 'Save', exact: true }).click();
    await expect.poll(() => page.locator('#cfgExportStatus').textContent()).toBe('Saved');
    await app.request('/api/export/to-cloud?name=book.json', { method: 'POST', body: '{}' });
  };
  await saveWith('s3cret');
  await page.reload();
  await saveWith();
  expect(await secret.inputValue()).toMatch(/^•+$/);
  await saveWith('');
  expect(secrets).toEqual(['s3cret', 's3cret', null]);
  cloud.close();
});
