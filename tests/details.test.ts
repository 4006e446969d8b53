import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp, type RunningApp } from './kit/app.ts';

async function openCompany(app: RunningApp): Promise<Page> {
  const page = await app.open();
  await page.getByRole('button', { name: 'Find anything' }).waitFor();
  await page.evaluate(() =>
    (window as unknown as { _openEntityPage(type: string, id: string): unknown })._openEntityPage('company', 'company-1'),
  );
  await page.getByRole('heading', { name: 'Marsvik Seafood' }).waitFor();
  return page;
}

async function change(app: RunningApp, fields: object): Promise<void> {
  const body = JSON.stringify({ id: 'company-1', fields });
  expect((await app.request('/api/company-core', { method: 'POST', headers: { 'content-type': 'application/json' }, body })).status).toBe(
    200,
  );
}

async function stored(app: RunningApp, ...fields: string[]): Promise<unknown[]> {
  const { record } = (await (await app.request('/api/entity/company/company-1')).json()) as { record: Record<string, unknown> };
  return fields.map((field) => record[field]);
}

test('revenue typed as prose is stored as its number; a state of no list and a colleague’s change stay', async () => {
  await using app = await startApp({ companies: 10 });
  await change(app, { companyState: 'Bavaria' });
  const page = await openCompany(app);
  await page.getByRole('button', { name: 'Edit fields' }).click();
  await page.getByRole('textbox', { name: 'Revenue' }).fill('Over $100 million annually');
  await change(app, { companyCity: 'Munich' });
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  for (const shown of ['$100,000,000', 'Bavaria', 'Munich']) await page.locator('.card dd', { hasText: shown }).waitFor();
  expect(await stored(app, 'companyRevenue', 'companyState', 'companyCity')).toEqual([100_000_000, 'Bavaria', 'Munich']);
});
