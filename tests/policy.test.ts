import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

test('a computer without the passphrase that its rules ask for says so, takes one, and opens', async () => {
  await using app = await startApp({ companies: 5 });
  const page = await app.open();
  await app.request('/api/policy/set', { method: 'POST', body: JSON.stringify({ requireAppLock: true }) });
  expect((await app.request('/api/entity/company')).status).toBe(423);
  await page.evaluate(`void goPanel('companies')`);
  const notice = page.locator('#zvPolicyGate');
  await notice.getByText('App Lock has no passphrase.').waitFor();
  if (process.env['ZOVIRA_SHOT']) await page.screenshot({ path: process.env['ZOVIRA_SHOT'] });
  await notice.getByLabel('Passphrase').fill('a long walk home');
  await notice.getByLabel('Once more').fill('a long walk home');
  await notice.getByRole('button', { name: 'Set the passphrase' }).click();
  await page.locator('.toast-title', { hasText: 'Security policy met' }).waitFor();
  expect(await notice.count()).toBe(0);
});
