import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

test('whoever and whatever was written is found from any page, by keyboard alone', async () => {
  await using app = await startApp({ companies: 60 });
  const page = await app.open();
  await page.keyboard.press('Control+k');
  await page.keyboard.type('marsvik');
  const rows = page.locator('#cmdkList [role=option]');
  await expect.poll(() => rows.first().textContent()).toContain('Marsvik Seafood');
  // people and words come from the server
  await expect.poll(() => rows.locator('.face').count()).toBeGreaterThan(0);
  await expect.poll(() => rows.filter({ hasText: /^.*(email|note|activity)/ }).count()).toBeGreaterThan(0);

  await page.keyboard.press('Control+a');
  await page.keyboard.type('menu manager');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Menu manager' }).waitFor();
});

test('a menu that was changed is the same after a restart', async () => {
  await using app = await startApp();
  const page = await app.open();
  await page.keyboard.press('Control+k');
  await page.keyboard.type('menu manager');
  await page.keyboard.press('Enter');
  await page.getByLabel('Icons without words').check();
  await page.evaluate("_navShortcutAdd({ kind: 'link', label: 'Price list', url: 'https://prices.example' }, 'left')");
  const shortcut = page.locator('#leftNav').getByRole('button', { name: 'Price list' });
  await shortcut.waitFor();
  await page.waitForLoadState('networkidle');
  await app.restart();
  const later = await app.open();
  await later.locator('#leftNav.icons').getByRole('button', { name: 'Price list' }).waitFor();
});
