import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';
import { barriers } from './kit/barriers.ts';

test('a buyer tells in their own words what they look for, by the agent’s link', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 20, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const post = async (path: string, sent: object): Promise<unknown> =>
    (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json();
  const { userEmail: email = '', installId = '' } = (await (await app.request('/api/config')).json()) as Record<string, string>;
  await post('/api/config', { appToken: world.cloud.callers.issue({ email, installId }) });
  expect(await post('/api/verticals/install', { id: 'real_estate', sample: true })).toMatchObject({ ok: true });

  const page = await app.open();
  const faults: string[] = [];
  page.on('pageerror', ({ message }) => faults.push(message));
  const stage = page.locator('#zvStartStage');
  await page.evaluate(() => (globalThis as unknown as { _zvsWizOpen(key: string): unknown })._zvsWizOpen('find_home'));
  await stage.getByRole('button', { name: 'Make my link' }).click();
  const link = stage.getByRole('link', { name: /\/find\// });
  await link.waitFor();
  await stage.locator('#fhQr svg').waitFor();

  const buyer = await (
    await page
      .context()
      .browser()!
      .newContext({ viewport: { width: 390, height: 844 } })
  ).newPage();
  buyer.on('pageerror', ({ message }) => faults.push(message));
  await buyer.goto((await link.getAttribute('href'))!);
  await buyer.locator('textarea').fill('3 beds under 450k near Cedar Bend, no HOA');
  await buyer.getByRole('button', { name: 'Continue' }).click();
  await buyer.getByRole('button', { name: 'No: HOA', exact: true }).waitFor();
  await buyer.getByRole('button', { name: '3+ beds', exact: true }).click();
  await buyer.getByRole('textbox', { name: 'Size' }).fill('4 beds');
  await buyer.keyboard.press('Enter');
  await buyer.getByRole('button', { name: '4+ beds', exact: true }).waitFor();
  await buyer.getByText('Paying cash').click();
  await buyer.getByRole('button', { name: 'Remove Cash' }).waitFor();
  expect(await barriers(buyer)).toEqual([]);
  await buyer.getByLabel('First name').fill('Bea');
  // Nor does a phone that loads the page again, nor its own way back.
  await buyer.reload();
  await buyer.goBack();
  await buyer.getByRole('button', { name: 'Continue' }).click();
  expect(await buyer.getByLabel('First name').inputValue()).toBe('Bea');
  // A look back at the words loses nothing.
  await buyer.getByRole('button', { name: 'Change my words' }).click();
  await buyer.getByRole('button', { name: 'Continue' }).click();
  await buyer.getByRole('button', { name: 'Remove Cash' }).waitFor();
  expect(await buyer.getByLabel('First name').inputValue()).toBe('Bea');
  await buyer.getByRole('button', { name: /^Send to/ }).click();
  await buyer.getByText('Leave an email address or a phone number').waitFor();
  await buyer.getByLabel('Email').fill('bea@mail.example');
  await buyer.getByRole('button', { name: /^Send to/ }).click();
  await buyer.getByText('Thank you, Bea').waitFor();
  // Loaded again it begins anew, and one press still leads back to the words.
  await buyer.reload();
  await buyer.locator('textarea').fill('A condo');
  await buyer.getByRole('button', { name: 'Continue' }).click();
  await buyer.getByRole('button', { name: 'Change my words' }).click();
  await buyer.locator('textarea').waitFor();
  expect(faults).toEqual([]);
});
