import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';
import { barriers } from './kit/barriers.ts';

test('an event is published from its page; a guest registers on a phone, comes into the book, and cancels by their mail', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 10, arranged: true, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const { userEmail, installId } = (await (await app.request('/api/config')).json()) as Record<'userEmail' | 'installId', string>;
  const appToken = world.cloud.callers.issue({ email: userEmail, installId });
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ appToken }) });
  const faults: string[] = [];
  const watched = (page: Page): Page => page.on('pageerror', ({ message }) => faults.push(message));
  const page = watched(await app.open());

  await page.evaluate(`_openEntityPage('marketing_event', 'event-1')`);
  await page.getByLabel('Also ask guests').fill('Diet');
  await page.getByRole('button', { name: 'Publish', exact: true }).click();
  await page.getByText('The event page is live').first().waitFor();
  const url = (await page.locator('.event-state a').getAttribute('href')) ?? '';

  const invited = page.locator('.card[data-edkey=event_invited]');
  await invited.getByRole('button', { name: 'Enroll list' }).click();
  await page
    .getByText(/^Invited \d+ prospects$/)
    .first()
    .waitFor();
  await expect.poll(() => invited.getByText('prospect', { exact: true }).count()).toBe(0);
  await expect.poll(() => invited.getByText(/^(?:queued|sent)$/).count()).toBeGreaterThan(3);

  const phone = await page
    .context()
    .browser()!
    .newContext({ viewport: { width: 390, height: 844 } });
  const guest = watched(await phone.newPage());
  await guest.goto(`${url}?ref=contact-1`);
  await guest.getByRole('heading', { name: 'Sensor breakfast' }).waitFor();
  expect(await barriers(guest)).toEqual([]);
  await guest.locator('h1').evaluate((title) => (title.textContent += ' am Donaudampfschifffahrtselektrizitätenhauptbetriebswerk'));
  expect(await guest.evaluate('document.documentElement.scrollWidth')).toBe(390);
  await guest.getByLabel('Name').fill('Cy Fir');
  await guest.getByLabel('Email').fill('cy@fir.example');
  await guest.getByLabel('Diet').fill('Vegan');
  // A phone that was put away for a while loads the page anew.
  await guest.reload();
  expect(await guest.getByLabel('Diet').inputValue()).toBe('Vegan');
  await guest.getByRole('button', { name: 'Register' }).click();
  await guest.getByRole('heading', { name: 'You’re registered' }).waitFor();

  await page.getByRole('button', { name: 'Pull registrations' }).click();
  await page.getByText('1 new registration of 1 upstream').first().waitFor();
  await page.locator('.card', { hasText: 'seats taken' }).getByText('Cy Fir').waitFor();

  const mail = String(world.smtp.deliveries.at(-1)?.source).replaceAll('=\r\n', '');
  const [, cancelling = ''] = /(\?cancel=3D\w+&key=3D\w+)/.exec(mail) ?? [];

  const card = page.locator('.card[data-edkey=event_page]');
  await card.getByLabel('Venue').fill('Pier 9');
  await card.getByRole('button', { name: 'Update & republish' }).click();
  await card.getByText('They know the old date or place.').waitFor();
  await card.getByRole('button', { name: /^Tell \d+ guests…$/ }).click();
  await page.getByRole('button', { name: 'Email them' }).click();
  await page
    .getByText(/^Emailing \d+ guests$/)
    .first()
    .waitFor();

  await guest.goto(url + cancelling.replaceAll('=3D', '='));
  const cancel = guest.getByRole('button', { name: 'Cancel my registration' });
  await expect.poll(async () => (await cancel.boundingBox())?.y).toBeLessThan(844);
  await cancel.click();
  await guest.getByRole('heading', { name: 'Your registration is cancelled' }).waitFor();
  await page.getByRole('button', { name: 'Pull registrations' }).click();
  await page.getByText('1 unregistered').first().waitFor();
  expect(faults).toEqual([]);
});
