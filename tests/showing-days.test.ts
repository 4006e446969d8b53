import { expect, test } from 'vitest';
import type { DayBuyer } from '#packs/showings/shared/day-flow.ts';
import { startApp } from './kit/app.ts';

test('a day for a couple is planned in four steps and opens on its own page', async () => {
  await using app = await startApp({ packs: ['real_estate'] });
  const page = await app.open();
  page.on('pageerror', ({ message }) => expect(message).toBe(''));
  await page.waitForFunction(() => '_sdfOpen' in globalThis);
  await page.evaluate("window._sdfOpen({ who: 'the Whitfields on Saturday' })");
  const sheet = page.locator('#sdfSheet');
  const next = sheet.locator('#sdfMain');
  await sheet.getByRole('tab', { name: 'Search all homes' }).click();
  await sheet.getByRole('searchbox').fill('cedar bend');
  for (const at of [0, 1]) await sheet.locator('.sdf-home .two').nth(at).click();
  const home = await sheet.locator('.sdf-home').first().getAttribute('data-home');
  // Left half planned, it is offered again at the next one's first step.
  await page.keyboard.press('Escape');
  await page.evaluate('window._sdfOpen({})');
  await sheet.getByText('Go on with the day for').click();
  await next.click();
  await sheet.getByRole('textbox', { name: 'Private note' }).first().fill('Lockbox 4411');
  // A home that takes longer still comes after the lunch, and not before the first.
  await sheet.getByLabel('To', { exact: true }).nth(1).fill('11:30');
  await sheet.getByText('– 11:30 AM').first().waitFor();
  await sheet.getByRole('button', { name: 'Lunch' }).click();
  await sheet.getByText('45 min').waitFor();
  expect(await sheet.getByLabel('From', { exact: true }).first().inputValue()).toBe('10:00');
  await expect.poll(() => sheet.getByRole('textbox', { name: 'Private note' }).first().inputValue()).toBe('Lockbox 4411');
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/showing-day-when.png' });
  await next.click();
  await sheet.getByText('Lunch is on the schedule.').waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/showing-day-review.png' });
  await next.click();
  await sheet.getByText('Vozi Zevir not published').waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/showing-day-proof.png' });
  await sheet.getByRole('button', { name: 'Open the day' }).last().click();
  await sheet.getByText('Lockbox 4411').waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/showing-day.png' });
  const state = sheet.locator('.sdf-conf').first();
  const before = await state.textContent();
  await state.click();
  await expect.poll(() => state.textContent()).not.toBe(before);
  await page.keyboard.press('Escape');
  await sheet.waitFor({ state: 'hidden' });

  // Homes that were ticked in a list wait for whoever is picked.
  await page.evaluate(`window._sdfOpen({ homes: ['${home}'] })`);
  await sheet.locator('.sdf-pick', { hasText: 'Whitfield' }).first().click();
  await next.click();
  await sheet.locator(`[data-home="${home}"].on`).waitFor();
  await sheet.getByRole('button', { name: 'Back' }).click();
  await sheet.locator('.sdf-pick[aria-pressed="false"]').first().click();
  await next.click();
  await sheet.locator(`[data-home="${home}"].on`).waitFor();

  // Of several buyers who were ticked, each comes along.
  const read = async (): Promise<DayBuyer[]> => (await (await fetch('/api/sdflow/buyers')).json()).buyers;
  const [one, other] = await page.evaluate(read);
  const contactIds = [one!.contactIds[0], other!.contactIds[0]];
  await page.evaluate(`window._sdfOpen(${JSON.stringify({ homes: [home], contactIds })})`);
  await sheet.locator(`[data-home="${home}"].on`).waitFor();
  for (let step = 2; step <= 4; step++) await next.click();
  await sheet.getByRole('button', { name: 'Open the day' }).last().click();
  const nameOf = async (id: string): Promise<string> => (await (await fetch(`/api/entity/contact/${id}`)).json()).record.firstName;
  for (const id of contactIds)
    await sheet
      .getByText(await page.evaluate(nameOf, id!))
      .first()
      .waitFor();
});
