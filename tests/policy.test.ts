import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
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
  for (const _ of [1, 2, 3]) await page.keyboard.press('Escape');
  await notice.getByLabel('Passphrase').fill('a long walk home');
  await notice.getByLabel('Once more').fill('a long walk home');
  await notice.getByRole('button', { name: 'Set the passphrase' }).click();
  await page.locator('.toast-title', { hasText: 'Security policy met' }).waitFor();
  expect(await notice.count()).toBe(0);
});

test('an administrator sets the company’s rules and sees who has signed in', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const { installId } = (await (await app.request('/api/config')).json()) as { installId: string };
  const userEmail = 'ann@quill.example';
  const appToken = world.cloud.callers.issue({ email: userEmail, installId });
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ userEmail, appToken, userName: 'Ann' }) });
  await app.request('/api/teamsync/key/mint', { method: 'POST', body: '{}' });
  await app.request('/api/sso/policy', { method: 'POST', body: JSON.stringify({ security: { offboard: 'lock' } }) });
  const page = await app.open();
  await page.evaluate(`goPanel('config').then(() => _cfgSub('security', ''))`);
  const policy = page.locator('#zvSsoOrgCard');
  await policy.getByText('No exports: data stays in the app').click();
  await policy.getByRole('button', { name: 'Save the policy' }).click();
  await page.locator('.toast-title', { hasText: 'Organization policy saved' }).waitFor();
  await policy.getByRole('cell', { name: 'Ann' }).waitFor();
  if (process.env['ZOVIRA_SHOT']) await page.screenshot({ path: process.env['ZOVIRA_SHOT'] });
  expect((await app.request('/api/export/vcard?id=c1')).status).toBe(403);
});
