// The page on which a buyer rates the homes of their day, on the real service.
import { chromium as driver } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { publishDay } from '#packs/showings/shared/showing-day.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { chromium, findProgram } from '../tools/programs.ts';

test('a buyer rates a home on a phone, also while the connection is away', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [ida] = world.installs;
  await ida.api(installPack, { id: 'real_estate', sample: true });
  const [day] = ida.store.getAll('showing_day');
  await ida.store.patch('showing_day', day!.id, { stopNotes: { [day!.stops![0]!.id]: 'Lockbox 4411' } });
  const published = await ida.api(publishDay, { recordId: day!.id });
  if (!published.ok) throw new Error(published.error);

  const browser = await driver.launch({ executablePath: findProgram(chromium) ?? '' });
  onTestFinished(() => browser.close());
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } });
  const page = await context.newPage();
  page.setDefaultTimeout(15_000);
  page.on('pageerror', ({ message }) => expect(message).toBe(''));
  const [link] = Object.values(published.links);
  await page.goto(link!);
  expect(await page.content()).not.toContain('4411');
  const first = page.locator('article').first();
  await first.getByRole('radio', { name: 'Want it' }).check();
  await first.getByText('Saved').waitFor();
  await context.setOffline(true);
  await first.getByLabel('Anything else?').fill('Bright rooms');
  await first.getByText('No connection').waitFor();
  await context.setOffline(false);
  await first.getByText('Saved').waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/rating-page.png', fullPage: true });
  await page.reload();
  expect(await first.getByLabel('Anything else?').inputValue()).toBe('Bright rooms');
  expect(await first.getByRole('radio', { name: 'Want it' }).isChecked()).toBe(true);
});
