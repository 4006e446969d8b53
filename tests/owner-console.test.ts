import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

const secret = 'open sesame';

test('the owner sees who uses the app, and tells everybody something; others have no way in', async () => {
  const more: Record<string, string> = { OWNER_SECRET: secret, OWNER_EMAIL: 'olga@maker.example' };
  await using world = await startWorld([], [], { more });
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address };
  await using owner = await startApp({ environment: { ...environment, ZOVIRA_OWNER: '1' } });
  await using ann = await startApp({ companies: 5, environment });
  for (const [app, email] of [
    [owner, 'olga@maker.example'],
    [ann, ''],
  ] as const) {
    const config = (await (await app.request('/api/config')).json()) as Record<'userEmail' | 'installId', string>;
    const userEmail = email || config.userEmail;
    const appToken = world.cloud.callers.issue({ email: userEmail, installId: config.installId });
    if (email) more['OWNER_REPORT_ID'] = config.installId;
    await app.request('/api/config', {
      method: 'POST',
      body: JSON.stringify({ userEmail, appToken, ownerReportId: more['OWNER_REPORT_ID'] }),
    });
  }
  const page = await owner.open();
  const faults: string[] = [];
  page.on('pageerror', ({ message }) => faults.push(message));
  await page.locator('#ownerDashNav').click();
  await page.getByLabel('Owner secret').fill(secret);
  await page.getByRole('button', { name: 'Claim owner mode' }).click();
  await page.locator('#ownerHeadlineMount').waitFor();

  await ann.request('/api/usage/push-now', { method: 'POST', body: '{}' });
  await page.getByRole('button', { name: 'Read again' }).click();
  await page.getByRole('tab', { name: 'Installs' }).click();
  await page.locator('#ownerInstalls').getByRole('button', { name: 'Elin Hale' }).click();
  await page.locator('#oiOverlay').getByText('Counters, and their change in a week').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('tab', { name: 'Sign-ups & mail' }).click();
  await page.getByText('Every verified signup gets the welcome email').waitFor();
  // What is being written outlives a fresh look at the rest.
  await page.locator('#custSubj').fill('New for you');
  await page.getByRole('checkbox', { name: 'Write to Elin Hale' }).check();
  await page.getByRole('row', { name: 'Elin Hale' }).getByRole('button', { name: 'No more mail' }).click();
  await page.getByRole('row', { name: 'Elin Hale' }).getByRole('button', { name: 'Mail again' }).waitFor();
  expect(await page.getByRole('checkbox', { name: 'Write to Elin Hale' }).isChecked()).toBe(true);
  const read = page.waitForResponse((answer) => answer.url().endsWith('/api/owner/customers'));
  await page.getByRole('button', { name: 'Read again' }).click();
  await (await read).finished();
  expect(await page.locator('#custSubj').inputValue()).toBe('New for you');

  await page.evaluate(`goPanel('summary')`);
  await page.getByText('Tell every install something').click();
  await page.locator('#symTitle').fill('New on Monday');
  // What is being written for everybody is there still after a look elsewhere.
  const readAgain = page.waitForResponse((answer) => answer.url().endsWith('/api/system-message'));
  await page.evaluate(`goPanel('owner').then(() => goPanel('summary'))`);
  await (await readAgain).finished();
  await page.evaluate(() => new Promise(requestAnimationFrame));
  expect(await page.locator('#symTitle').inputValue()).toBe('New on Monday');
  await page.locator('#dashSysMsgSlot').getByRole('button', { name: 'Save' }).click();
  await page.locator('.sysmsg', { hasText: 'New on Monday' }).waitFor();

  const other = await ann.open();
  await other
    .locator('.sysmsg', { hasText: 'New on Monday' })
    .waitFor({ timeout: 5000 })
    .catch(() => other.reload());
  await other.locator('.sysmsg', { hasText: 'New on Monday' }).waitFor();
  expect(await other.locator('#ownerDashNav').count()).toBe(0);
  expect(faults).toEqual([]);
});
