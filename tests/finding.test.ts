import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

async function openPalette(page: Page): Promise<Locator> {
  await page.locator('#topFind .find').waitFor();
  await page.keyboard.press('Control+k');
  return page.getByRole('combobox', { name: 'Find anything' });
}

test('whoever and whatever was written is found from any page, by keyboard alone', async () => {
  await using app = await startApp({ companies: 60 });
  const page = await app.open();
  const find = await openPalette(page);
  const rows = page.locator('#cmdkList [role=option]');
  await find.fill('marsvik');
  await expect.poll(() => rows.first().textContent()).toContain('Marsvik Seafood');
  await expect.poll(() => rows.locator('.face').count()).toBeGreaterThan(0);
  // a new book's texts are taken in while the app is used already
  const texts = rows.filter({ hasText: /email|note|activity/ });
  await expect
    .poll(async () => {
      await find.fill('');
      await find.fill('marsvik');
      return texts
        .first()
        .waitFor({ timeout: 1000 })
        .then(
          () => true,
          () => false,
        );
    })
    .toBe(true);

  await find.fill('dana castell');
  await expect.poll(() => rows.first().textContent()).toContain('Dana Castell');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Dana Castell' }).waitFor();
  await (await openPalette(page)).fill('delete this contact');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog', { name: 'Delete Dana Castell?' }).waitFor();
  // Nobody reads a question sooner, so Enter is no yes before.
  await page.waitForTimeout(500);
  await page.keyboard.press('Enter');
  await page.getByText('Dana Castell was deleted').first().waitFor();

  await (await openPalette(page)).fill('new company');
  await page.keyboard.press('Enter');
  await page.getByRole('dialog', { name: 'New company' }).waitFor();
});

test('a menu that was changed is the same after a restart', async () => {
  await using app = await startApp();
  const page = await app.open();
  await (await openPalette(page)).fill('menu manager');
  await page.keyboard.press('Enter');
  await page.getByLabel('Icons without words').check();
  await page.evaluate("_navShortcutAdd({ kind: 'link', label: 'Price list', url: 'https://prices.example' }, 'left')");
  await page.locator('#leftNav.icons').getByRole('button', { name: 'Price list' }).waitFor();
  await expect.poll(async () => (await app.request('/api/config')).text()).toContain('Price list');
  await app.restart();
  const later = await app.open();
  await later.locator('#leftNav.icons').getByRole('button', { name: 'Price list' }).waitFor();
});
