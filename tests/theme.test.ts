import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';

/** The page as it is painted first: with its styles and without the app's scripts. */
async function firstPaint(page: Page): Promise<unknown[]> {
  await page.route('**/*.js', (request) => request.abort());
  await page.reload();
  return page.evaluate(() => {
    const { backgroundColor, zoom } = getComputedStyle(document.body);
    return [backgroundColor, zoom, document.documentElement.dataset['frame']];
  });
}

test('the page wears its theme, backdrop and size before any script has run', async () => {
  await using app = await startApp();
  const page = await app.open();
  const list = page.getByRole('combobox', { name: 'Theme and backdrop' });
  expect(await list.inputValue()).toBe('_light');
  expect(await firstPaint(page)).toEqual(['rgb(255, 255, 255)', '1', undefined]);

  await page.unrouteAll();
  await page.reload();
  await list.selectOption('Make your own…');
  await page.getByRole('textbox', { name: 'Page', exact: true }).fill('#e0e8f0');
  await page.getByRole('button', { name: 'Apply' }).click();
  await expect.poll(() => list.inputValue()).toBe('_light-custom');
  await page.getByRole('contentinfo').getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('tab', { name: 'Appearance' }).click();
  await page.getByRole('button', { name: 'Larger' }).click();
  await list.selectOption('Water');
  expect(await firstPaint(page)).toEqual(['rgb(224, 232, 240)', '1.1', 'water']);
});

test('a theme that is switched in one window shows in the others', async () => {
  await using app = await startApp();
  const page = await app.open();
  const other = await page.context().newPage();
  await other.goto(app.server.address);
  await page.getByRole('combobox', { name: 'Theme and backdrop' }).selectOption('Dark');
  const otherList = other.getByRole('combobox', { name: 'Theme and backdrop' });
  await expect
    .poll(async () => [await otherList.inputValue(), await other.evaluate(() => getComputedStyle(document.body).backgroundColor)])
    .toEqual(['_dark', 'rgb(14, 14, 16)']);
});
