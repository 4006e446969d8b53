import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('a buyer, from the agent’s link to a rated showing day: the agent knows of each step', async () => {
  await using world = await startWorld([], []);
  const folder = mkdtempSync(join(tmpdir(), 'zovira-buyer-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'cert.pem'), trustedCertificate().cert);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address, NODE_EXTRA_CA_CERTS: join(folder, 'cert.pem') };
  await using app = await startApp({ packs: ['real_estate'], environment });
  const { installId = '' } = (await (await app.request('/api/config')).json()) as { installId?: string };
  const userEmail = 'ida@homes.example';
  const appToken = world.cloud.callers.issue({ email: userEmail, installId });
  const config = { ...world.smtp.settings, userEmail, gmailEmail: userEmail, userName: 'Ida Berg', appToken };
  await app.request('/api/config', { method: 'POST', body: JSON.stringify(config) });

  const page = await app.open();
  const phone = async (link: string | null): Promise<Page> => {
    const browser = page.context().browser()!;
    const opened = await (await browser.newContext({ viewport: { width: 390, height: 844 }, reducedMotion: 'reduce' })).newPage();
    opened.on('pageerror', ({ message }) => expect(message).toBe(''));
    await opened.goto(link!);
    return opened;
  };
  const openPerson = async (): Promise<void> => {
    await button(page, 'Rudi Zadus').click();
    await page.getByRole('grid', { name: 'Rudi Zadus' }).getByText('Lindqvist Rudi Zadu').first().click();
  };

  // The agent hands out a link, and a buyer says there what she looks for.
  await page.waitForFunction(() => '_zvsWizOpen' in globalThis);
  await page.evaluate(`_zvsWizOpen('find_home')`);
  await button(page, 'Make my link').click();
  const find = await phone(await page.getByRole('link', { name: /\/find\// }).getAttribute('href'));
  await find.locator('textarea').fill('3 beds under 470k in Cedar Bend with a fenced yard, no HOA');
  await find.getByRole('button', { name: 'Continue' }).click();
  for (const [label, value] of Object.entries({ 'First name': 'Bea', 'Last name': 'Lindqvist', Email: 'bea@mail.example' }))
    await find.getByLabel(label).fill(value);
  await find.getByRole('button', { name: /^Send to/ }).click();
  await find.getByText('Thank you, Bea').waitFor();

  // She stands in the agent's morning, and is sent a page of her own.
  const asks = page.getByText('New buyer from your link: Bea Lindqvist');
  await expect.poll(async () => (await page.evaluate(`goPanel('brief')`), asks.count()), { timeout: 60_000 }).toBe(1);
  await button(page, 'Build & send their Rudi Zadu').click();
  await page.locator('.toast', { hasText: 'emailed to bea@mail.example' }).waitFor();
  await asks.waitFor({ state: 'detached' });
  const mail = String(world.smtp.deliveries.find(({ to }) => to[0] === 'bea@mail.example')?.source);
  const [link = ''] = /http[^<\s]+/.exec(mail.replaceAll('=\r\n', '').replaceAll('=3D', '=').replaceAll('&amp;', '&')) ?? [];

  // She saves two homes there, and asks to see one of them.
  const zone = await phone(link);
  const section = (title: string): Locator => zone.locator('.zp-pane-head', { hasText: title });
  await section('Perfect fits').click();
  const home = (address: string): Locator => zone.locator('article[data-home]', { hasText: address }).filter({ visible: true });
  for (const address of ['18 Juniper Lane', '1260 Alder Street']) {
    await home(address).getByRole('button', { name: '☆ Star' }).click();
    await home(address).getByRole('button', { name: '★ Starred' }).waitFor();
  }
  await home('18 Juniper Lane').getByRole('button', { name: 'Ask to see it' }).click();
  await home('18 Juniper Lane').getByRole('button', { name: '✓ Asked to see it' }).waitFor();
  await openPerson();
  await page.getByText('Bea Lindqvist asked to see a home: 18 Juniper Lane').waitFor();

  // The agent plans a day with what she liked, which then stands on her page too.
  await button(page, 'Plan a showing day').click();
  const sheet = page.locator('#sdfSheet');
  for (const address of ['18 Juniper Lane', '1260 Alder Street']) await sheet.locator('.sdf-home', { hasText: address }).click();
  for (const step of ['When?', 'A last look']) {
    await sheet.locator('#sdfMain').click();
    await sheet.getByText(step, { exact: true }).waitFor();
  }
  await button(page, 'Create showing day').click();
  await button(page, 'Open the day').click();
  await button(page, 'Edit day').click();
  const own = await page.getByRole('link', { name: 'Open: Bea Lindqvist' }).getAttribute('href');
  await section('Showings').click();
  await zone.getByText('10:35 AM – 11:00 AM').waitFor();

  // She rates both homes, and the agent reads it wherever they look.
  const ratings = await phone(own);
  for (const [address, interest, words] of [
    ['18 Juniper Lane', 'Want it', 'The workshop!'],
    ['1260 Alder Street', 'Not for us', 'Too dark'],
  ] as const) {
    const rated = ratings.locator('article', { hasText: address });
    await rated.getByRole('group', { name: 'How interested are you?' }).getByRole('radio', { name: interest }).check();
    await rated.getByLabel('Anything else?').fill(words);
    await rated.getByText('Saved').waitFor();
  }
  await button(page, 'Contacts').click();
  await page.getByRole('grid', { name: 'Contacts' }).getByText('Bea', { exact: true }).click();
  await page.getByRole('tab', { name: 'Homes' }).click();
  await page.getByText('“The workshop!”').filter({ visible: true }).waitFor();
  await openPerson();
  await page.getByText('Seen · Not for us · Bea').waitFor();
  await page.getByText('Bea · 18 Juniper Lane · Want it').waitFor();
  await button(page, 'Listings').click();
  await page.getByRole('grid', { name: 'Listings' }).getByText('18 Juniper Lane — Listing').first().click();
  await page.getByRole('tab', { name: 'Showings' }).click();
  await page.locator('.card[data-edkey=listing_feedback] .lfb-legend', { hasText: 'Want it 1' }).waitFor();
  await page.locator('.card[data-edkey=contact_favorites]', { hasText: 'Bea Lindqvist' }).waitFor();
  if (process.env['PICTURES']) await page.screenshot({ path: 'out/shots/buyer-day.png' });
});
