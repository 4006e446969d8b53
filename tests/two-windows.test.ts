import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { request } from '#core/shared/route.ts';
import { saveRecord } from '#records/shared/record-routes.ts';
import { startApp, type RunningApp } from './kit/app.ts';

async function write(app: RunningApp, id: string): Promise<void> {
  const { path, body = '' } = request(saveRecord, { type: tableName('journey'), record: { id, name: id } });
  await app.request(path, { method: saveRecord.method, body });
}

test('a write shows in an open window without a reload; one where the user types marks the news and waits', async () => {
  await using app = await startApp();
  const page = await app.open();
  await page.evaluate(`
    document.getElementById('pages').innerHTML = '<input id="typed"><output id="drawn"></output>';
    const before = _zvDataApply;
    _zvDataApply = (changed) => {
      if (changed.has('journey')) drawn.textContent += 'journey ';
      before(changed);
    };
  `);
  const drawn = page.locator('#drawn');
  const news = page.getByRole('button', { name: 'Newer data — refresh' });
  await write(app, 'one');
  await expect.poll(() => drawn.textContent(), { timeout: 10_000 }).toBe('journey ');

  await page.locator('#typed').pressSequentially('half a sen');
  await write(app, 'two');
  await news.waitFor();
  expect(await drawn.textContent()).toBe('journey ');
  await news.click();
  expect(await drawn.textContent()).toBe('journey journey ');
  expect(await news.isVisible()).toBe(false);
});

test('any number of windows hear of a write, also after the first of them has closed', async () => {
  await using app = await startApp();
  const first = await app.open();
  const pages: Page[] = [];
  for (let count = 0; count < 8; count++) {
    const page = await first.context().newPage();
    await page.goto(new URL('/', first.url()).href);
    await page.evaluate(`heard = []; { const before = _zvDataApply; _zvDataApply = (changed) => { heard.push(...changed); before(changed); }; }`);
    pages.push(page);
  }
  const heard = (): Promise<boolean[]> => Promise.all(pages.map((page) => page.evaluate<boolean>(`heard.includes('journey')`)));
  await write(app, 'one');
  await expect.poll(heard, { timeout: 20_000 }).toEqual(pages.map(() => true));

  await first.close();
  await Promise.all(pages.map((page) => page.evaluate(`heard.length = 0`)));
  await expect.poll(async () => (await write(app, 'two'), (await heard()).every(Boolean)), { timeout: 20_000, interval: 1000 }).toBe(true);
});
