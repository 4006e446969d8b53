import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { tableName } from '#core/shared/records.ts';
import { request } from '#core/shared/route.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { createActivity } from '#day/calendar/shared/activity-routes.ts';
import { startApp, type RunningApp } from './kit/app.ts';
import { button } from './kit/go.ts';

async function write(app: RunningApp, id: string): Promise<void> {
  const { path, body = '' } = request(saveRecord, { type: tableName('journey'), record: { id, name: id } });
  await app.request(path, { method: saveRecord.method, body });
}

test('what one window writes shows in another without a reload; where somebody types it is announced, and waits', async () => {
  await using app = await startApp({ companies: 5 });
  const page = await app.open();
  await button(page, 'Companies').click();
  const list = page.getByRole('grid', { name: 'Companies' });
  await list.getByText('Marsvik Seafood').waitFor();
  const other = await page.context().newPage();
  await other.goto(app.server.address);
  const add = async (name: string): Promise<void> => {
    await button(other, 'Companies').click();
    await button(other, 'New company').click();
    await other.getByRole('textbox', { name: 'Company', exact: true }).fill(name);
    await other.keyboard.press('Enter');
    await other.getByRole('heading', { name }).waitFor();
  };
  await add('Nordvik Fisheries');
  await list.getByText('Nordvik Fisheries').waitFor();

  await list.getByRole('textbox', { name: 'Filter Company' }).pressSequentially('vi');
  await add('Vik & Daughters');
  await button(page, 'Newer data — refresh').waitFor();
  expect(await list.getByText('Vik & Daughters').count()).toBe(0);
  await button(page, 'Newer data — refresh').click();
  await list.getByText('Vik & Daughters').waitFor();
  expect(await button(page, 'Newer data — refresh').count()).toBe(0);
});

test('any number of windows hear of a write, also after the first of them has closed', async () => {
  await using app = await startApp();
  const first = await app.open();
  const pages: Page[] = [];
  for (let count = 0; count < 8; count++) {
    const page = await first.context().newPage();
    await page.goto(new URL('/', first.url()).href);
    await page.evaluate(
      `heard = []; { const before = _zvDataApply; _zvDataApply = (changed) => { heard.push(...changed); before(changed); }; }`,
    );
    pages.push(page);
  }
  const heard = (): Promise<boolean[]> => Promise.all(pages.map((page) => page.evaluate<boolean>(`heard.includes('journey')`)));
  await write(app, 'one');
  await expect.poll(heard).toEqual(pages.map(() => true));

  await first.close();
  await Promise.all(pages.map((page) => page.evaluate(`heard.length = 0`)));
  await expect.poll(async () => (await write(app, 'two'), (await heard()).every(Boolean)), { interval: 1000 }).toBe(true);
});

test('mail that was seen in one window is new in no other', async () => {
  await using app = await startApp();
  const page = await app.open();
  const other = await page.context().newPage();
  await other.goto(app.server.address);
  const pill = button(page, '1 new email');
  const come = async (): Promise<void> => {
    for (const each of [other, page]) await each.evaluate(`onEvent({ type: 'mail_new', mails: [{ id: 'm1', side: 'work' }] })`);
    await pill.waitFor();
  };
  await button(other, 'Inbox').waitFor();
  await come();
  await button(other, 'Inbox').click();
  await pill.waitFor({ state: 'detached' });
  await come();
  await other.evaluate(`dispatchEvent(new Event('blur'))`);
  await pill.waitFor({ state: 'detached' });
});

test('of the windows that ask at once, one reminds of a meeting; a notice that was closed in one is closed in all', async () => {
  await using app = await startApp();
  const first = await app.open();
  const pages = [first];
  for (let count = 0; count < 3; count++) {
    const page = await first.context().newPage();
    await page.goto(app.server.address);
    pages.push(page);
  }
  for (const page of pages) await page.waitForFunction(() => '_zvMeetRemindPoll' in globalThis && '_engLoad' in globalThis);
  const start = new Date(Date.now() + 8 * 60_000).toISOString();
  const activity = { activityType: 'meeting', subject: 'Prices', status: 'open', meetingStart: start };
  const { path, body = '' } = request(createActivity, { action: 'create', activity });
  await app.request(path, { method: createActivity.method, body });
  const showing = async (id: string): Promise<number> => {
    const found = await Promise.all(pages.map((page) => page.locator(`#${id}:not(.out)`).count()));
    return found.reduce((sum, count) => sum + count, 0);
  };
  await Promise.all(pages.map((page) => page.evaluate('_zvMeetRemindPoll()')));
  expect(await showing('zvMeetRemind')).toBe(1);

  const notice = `onEvent({ type: 'automation_notice', id: 'notice-1', title: 'Hot lead', text: 'Marsvik' })`;
  await Promise.all(pages.map((page) => page.evaluate(notice)));
  expect(await showing('notice-1')).toBe(pages.length);
  await pages[1]!.locator('#notice-1').getByRole('button', { name: 'Close' }).click();
  await expect.poll(() => showing('notice-1')).toBe(0);
});
