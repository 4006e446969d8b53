import { expect, test } from 'vitest';
import type { Page } from 'playwright-core';
import { startApp } from './kit/app.ts';

const picture = async (page: Page, name: string): Promise<void> => {
  if (process.env['PICTURES']) await page.screenshot({ path: `out/shots/${name}.png` });
};

test('homes ticked on Matches are one held mail for a buyer, who is left off the next time', async () => {
  await using app = await startApp({ packs: ['real_estate'] });
  const page = await app.open();
  page.on('pageerror', ({ message }) => expect(message).toBe(''));
  await page.getByRole('navigation').getByRole('button', { name: 'Matches' }).click();
  const mails = async (): Promise<{ kind?: string; status?: string; matchListingIds?: string[] }[]> => {
    const answer = await app.request('/api/entity/scheduled_email');
    return ((await answer.json()) as { records: { kind?: string }[] }).records.filter(({ kind }) => kind === 'matches');
  };
  const tick = async (): Promise<void> => {
    for (const home of ['18 Juniper Lane', '1260 Alder Street', '88 Orchard Way'])
      await page.getByRole('checkbox', { name: `Tick ${home}` }).check();
  };
  await tick();
  await page.getByText('18 Juniper Lane').click();
  await page.locator('#mbPeopleWrap').getByText('Ana Whitfield').waitFor();
  await picture(page, 'matches-ticked');
  await page.getByRole('button', { name: 'Queue for review' }).click();
  const result = page.getByRole('dialog');
  await result.getByText('1 email is waiting for your review.').waitFor();
  await picture(page, 'matches-queued');
  // She was shown 88 Orchard Way last week.
  expect(await result.getByText('2 homes').count()).toBe(1);
  expect(await mails()).toMatchObject([{ status: 'paused', matchListingIds: { length: 2 } }]);
  await result.getByRole('button', { name: 'Close' }).click();
  await page.getByText('1 waiting for your review').first().waitFor();
  await page.locator('#mbPeopleWrap').getByText('Held for review').waitFor();

  await tick();
  await page.getByRole('button', { name: 'Queue for review' }).click();
  await result.getByText('Nothing new to send.').waitFor();
  await result.getByText('1 buyer has these homes in an email that still waits for your review.').waitFor();
  expect(await mails()).toHaveLength(1);
  await result.getByRole('button', { name: 'Close' }).click();

  await page.getByRole('tab', { name: 'By buyer' }).click();
  await page.locator('#mbBList').getByText('Ana Whitfield').click();
  const pane = page.locator('#mbBuyerPane');
  await pane.getByRole('checkbox', { name: 'Pick 18 Juniper Lane' }).check();
  await picture(page, 'matches-buyer');
  // The agent chose it for this buyer, so it goes again.
  await pane.getByRole('button', { name: 'Email these homes' }).click();
  await result.getByText('1 email is waiting for your review.').waitFor();
  expect(await mails()).toHaveLength(2);
  await result.getByRole('button', { name: 'Close' }).click();

  await pane.getByRole('checkbox', { name: 'Select all homes' }).check();
  // Three of the six are on that day already.
  await pane.getByRole('button', { name: 'Showing day' }).click();
  await page.getByRole('dialog').getByText('Whitfield').click();
  await page.locator('#toasts').getByText('3 homes added').waitFor();
});
