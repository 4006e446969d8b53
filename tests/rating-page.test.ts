// The page on which a buyer rates the homes of their day, on the real service.
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { pullAnswers } from '#packs/showings/server/ratings/answers.ts';
import { bookShowing } from '#packs/showings/shared/listing-showings.ts';
import { publishDay } from '#packs/showings/shared/showing-day.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { barriers } from './kit/barriers.ts';
import { startBrowser } from './kit/browser.ts';

test('a buyer rates a home on a phone, also while the connection is away', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const [day] = ida.store.getAll('showing_day');
  await ida.store.patch('showing_day', day!.id, { stopNotes: { [day!.stops![0]!.id]: 'Lockbox 4411' } });
  const published = await ida.api(publishDay, { recordId: day!.id });
  if (!published.ok) throw new Error(published.error);

  const browser = await startBrowser();
  onTestFinished(() => browser.close());
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
  const page = await context.newPage();
  page.on('pageerror', ({ message }) => expect(message).toBe(''));
  const [link] = Object.values(published.links);
  await page.goto(link!);
  expect(await page.content()).not.toContain('Lockbox');
  const first = page.locator('article').first();
  await first.getByRole('radio', { name: 'Want it' }).check();
  await first.getByText('Saved').waitFor();
  expect(await barriers(page)).toEqual([]);
  await context.setOffline(true);
  await first.getByLabel('Anything else?').fill('Bright rooms');
  await first.getByText('No connection').waitFor();
  await context.setOffline(false);
  await first.getByText('Saved').waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/rating-page.png', fullPage: true });
  await page.reload();
  expect(await first.getByLabel('Anything else?').inputValue()).toBe('Bright rooms');
  expect(await first.getByRole('radio', { name: 'Want it' }).isChecked()).toBe(true);

  // Whoever has a long address is still read without pushing the page about.
  await page
    .locator('footer a')
    .last()
    .evaluate((link) => (link.textContent = 'bartholomew.featherstonehaugh@montgomery-homes.example'));
  expect(await page.evaluate('document.documentElement.scrollWidth')).toBe(390);

  // Left open, it tells the new hours once it is looked at again.
  await ida.store.patch('showing_day', day!.id, { time: '16:10' });
  await ida.api(publishDay, { recordId: day!.id });
  await page.evaluate(`document.dispatchEvent(new Event('visibilitychange'))`);
  await first.getByText('4:10 PM').waitFor();
  expect(await first.getByLabel('Anything else?').inputValue()).toBe('Bright rooms');
});

test('a visiting agent hands her buyers one link, and each rates under a name of their own', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const [listing] = await ida.store.find('on_market', { property: '18 Juniper Lane' });
  const who = { agentName: 'Vi Moss', agentEmail: '', agentPhone: '', brokerage: 'Mill Homes', notes: '', source: 'manual' };
  const booked = await ida.api(bookShowing, {
    listingId: listing!.id,
    listingType: 'on_market',
    date: '2030-01-05',
    time: '11:00',
    ...who,
  });
  const day = booked.ok ? ida.store.get('showing_day', booked.id) : null;

  const browser = await startBrowser();
  onTestFinished(() => browser.close());
  const open = async (link: string): Promise<Page> => {
    const page = await (await browser.newContext({ viewport: { width: 390, height: 844 } })).newPage();
    page.on('pageerror', ({ message }) => expect(message).toBe(''));
    await page.goto(link);
    return page;
  };
  const host = await open(day!.zevirAgentUrl!);
  await host.getByText('Ida').first().waitFor();
  const link = await host.getByRole('link', { name: /p=guest/ }).getAttribute('href');
  if (process.env['PICTURES']) await host.screenshot({ path: 'out/shots/rating-page-host.png', fullPage: true });
  const guest = await open(link!);
  await guest.getByText('Vi Moss').waitFor();
  await guest.getByRole('radio', { name: 'Want it' }).check();
  await guest.getByRole('textbox', { name: 'Your name' }).fill('Lou');
  await guest.getByText('Saved').waitFor();
  if (process.env['PICTURES']) await guest.screenshot({ path: 'out/shots/rating-page-guest.png', fullPage: true });
  await expect
    .poll(async () => {
      await pullAnswers(ida);
      return (await ida.store.find('showing', { showingDayId: day!.id })).map(({ buyer }) => buyer);
    })
    .toEqual(['Lou']);
  // The same link on the same phone finds what was said.
  await guest.goto(link!);
  await guest.getByRole('heading', { name: 'Your showing, Lou' }).waitFor();
  expect(await guest.getByRole('radio', { name: 'Want it' }).isChecked()).toBe(true);
});
