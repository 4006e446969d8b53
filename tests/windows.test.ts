import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApp } from './kit/app.ts';
import { button, openFromList } from './kit/go.ts';

const heading = (page: Page): ReturnType<Page['locator']> => page.locator('#viewEntityDetail h1');

async function popUp(from: Page, press: () => Promise<unknown>): Promise<Page> {
  const [opened] = await Promise.all([from.waitForEvent('popup'), press()]);
  return opened;
}

async function rename(page: Page, name: string): Promise<void> {
  const edit = { entityType: 'company', entityId: 'company-1', key: 'companyName', value: name };
  const answer = await page.evaluate(
    `fetch('/api/entity/field-value', { method: 'POST', headers: { 'content-type': 'application/json' }, body: ${JSON.stringify(JSON.stringify(edit))} }).then((answer) => answer.json())`,
  );
  expect(answer).toMatchObject({ ok: true });
}

test('windows beside the main one hand one another their records, and all show what one of them changed', async () => {
  await using app = await startApp({ companies: 20 });
  const main = await app.open();
  const list = await popUp(main, async () => {
    await main.getByRole('button', { name: 'Companies' }).click();
    await main.locator('#zvChatLaunch').hover();
    await main.getByRole('button', { name: 'Open in its own window' }).click();
  });
  await list.getByText('Accounts and deals you open from here go to the main app.').waitFor();
  await expect.poll(() => list.title()).toBe('Companies — zovira');
  await button(list, 'Settings').click();
  await list.locator('#zvWinBar').getByRole('button', { name: 'Companies' }).click();
  await list.getByText('Marsvik Seafood').first().click();
  await heading(main).getByText('Marsvik Seafood').waitFor();

  const record = await popUp(main, async () => {
    await main.locator('#zvChatLaunch').hover();
    await main.getByRole('button', { name: 'Open in its own window' }).click();
  });
  await heading(record).getByText('Marsvik Seafood').waitFor();
  await list.getByText('Accounts and deals you open from here go to Companies.').waitFor();
  await list.getByText('Corvane Cold Logistics').first().click();
  await heading(record).getByText('Corvane Cold Logistics').waitFor();
  expect(await main.evaluate('_activePanel')).not.toBe('record');
  await record.reload();
  await heading(record).getByText('Corvane Cold Logistics').waitFor();

  await list.getByText('Marsvik Seafood').first().click();
  await heading(record).getByText('Marsvik Seafood').waitFor();
  for (const [mode, shown] of [
    ['life', 'home'],
    ['work', 'record'],
  ]) {
    await main.evaluate(`_zvModeSet('${mode}')`);
    await expect.poll(() => record.evaluate('_activePanel')).toBe(shown);
  }
  await expect.poll(() => list.evaluate('_activePanel')).toBe('companies');
  await heading(record).getByText('Marsvik Seafood').waitFor();
  await rename(main, 'Marsvik Fish');
  await heading(record).getByText('Marsvik Fish').waitFor();
  await list.getByText('Marsvik Fish').first().waitFor();

  await record.evaluate(`void goPanel('companies')`);
  await record.getByRole('grid', { name: 'Companies' }).waitFor();
  await record.reload();
  await record.getByRole('grid', { name: 'Companies' }).waitFor();
  await record.close();
  await list.getByText('Accounts and deals you open from here go to the main app.').waitFor();
  await list.getByText('Marsvik Fish').first().click();
  await heading(main).getByText('Marsvik Fish').waitFor();

  await list.locator('#pages input:not([type=checkbox])').first().pressSequentially('m');
  await rename(main, 'Marsvik & Daughters');
  const news = list.locator('#zvWinBar').getByRole('button', { name: 'Newer data — refresh' });
  await news.waitFor();
  expect(await list.getByText('Marsvik & Daughters').count()).toBe(0);
  await news.click();
  await list.getByText('Marsvik & Daughters').first().waitFor();

  const inbox = await popUp(main, () => main.evaluate('_zvInboxWinOpen()'));
  await button(inbox, 'Settings').click();
  await inbox.getByRole('heading', { name: 'Settings' }).waitFor();
  await main.evaluate('_zvInboxWinOpen()');
  await expect.poll(() => inbox.evaluate('_activePanel')).toBe('inbox');
  await main.reload();
  await heading(main).getByText('Marsvik & Daughters').waitFor();
  const windows = main.context().pages().length;
  await main.evaluate('_zvInboxWinOpen()');
  await main.waitForTimeout(1000);
  expect(main.context().pages()).toHaveLength(windows);
});

test('who goes elsewhere while the page of before a reload is still loading stays there', async () => {
  await using app = await startApp({ companies: 5 });
  const page = await app.open();
  await openFromList(page, 'Companies', 'Marsvik Seafood');
  const pressed = Promise.withResolvers<void>();
  await page.route('**/assets/second-halves-*.js', (asked) => pressed.promise.then(() => asked.continue()));
  await page.reload();
  await button(page, 'Contacts').click();
  pressed.resolve();
  await page.getByRole('grid', { name: 'Contacts' }).waitFor();
  await sleep(1000);
  expect(await page.evaluate('_activePanel')).toBe('allcontacts');
});
