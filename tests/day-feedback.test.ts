import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import type { ShowingDay } from '#packs/showings/shared/showing-day.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

test('what both buyers say shows unasked on the day and the listing, and reaches the listing’s agent once, without a name', async () => {
  await using world = await startWorld([], []);
  const folder = mkdtempSync(join(tmpdir(), 'zovira-day-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const trusted = join(folder, 'cert.pem');
  writeFileSync(trusted, trustedCertificate().cert);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address, NODE_EXTRA_CA_CERTS: trusted };
  await using app = await startApp({ packs: ['real_estate'], environment });
  const post = async (path: string, sent: object): Promise<void> => {
    const answer = (await (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json()) as { error?: string };
    expect(answer.error).toBeUndefined();
  };
  const all = async (type: string): Promise<AnyRecord[]> =>
    ((await (await app.request(`/api/entity/${type}`)).json()) as { records: AnyRecord[] }).records;
  const { installId } = (await (await app.request('/api/config')).json()) as { installId: string };
  const userEmail = 'ida@homes.example';
  const appToken = world.cloud.callers.issue({ email: userEmail, installId });
  await post('/api/config', { ...world.smtp.settings, userEmail, userName: 'Ida Berg', appToken });
  const dana = (await all('contact')).find(({ lastName }) => lastName === 'Kessler')!;
  const [day] = (await all('showing_day')) as ShowingDay[];
  const stops = day!.stops!.map((stop, at) => (at === 1 ? { ...stop, agentContactId: dana.id } : stop));
  // Agents hear what buyers said once the day has come.
  await post('/api/entity/showing_day', { record: { id: day!.id, stops, date: localDay(new Date()) } });

  const open = async (type: string, id: string): Promise<Page> => {
    const page = await app.open({ viewport: { width: 1440, height: 1600 } });
    page.on('pageerror', ({ message }) => expect(message).toBe(''));
    await page.waitForFunction(() => '_openEntityPage' in globalThis);
    await page.evaluate(`window._openEntityPage(${JSON.stringify(type)}, ${JSON.stringify(id)})`);
    return page;
  };
  const page = await open('showing_day', day!.id);
  const listing = await open('on_market', stops[1]!.listingId!);
  await listing.getByRole('tab', { name: 'Showings' }).click();
  await page.getByRole('button', { name: 'Publish the Vozi Zevir' }).click();
  await page.getByText('Vozi Zevir published').first().waitFor();

  /** Somebody rates the second home through their own link. */
  const rate = async (who: string, interest: string): Promise<void> => {
    const link = await page.getByRole('link', { name: `Open: ${who}` }).getAttribute('href');
    const phone = await page.context().newPage();
    await phone.goto(link!);
    const home = phone.locator('article').nth(1);
    await home.getByRole('group', { name: 'How interested are you?' }).getByRole('radio', { name: interest }).check();
    await home.getByText('Saved').waitFor();
    await phone.close();
    // Fetched each minute, and when somebody looks at a day.
    await app.request(`/api/showing-day/feedback?recordId=${day!.id}`);
  };
  await rate('Ana Whitfield', 'Want it');
  await rate('Marcus Whitfield', 'Not for us');
  const feedback = page.locator('.card[data-edkey=sd_feedback]');
  await feedback.getByText('They see 402 River Road differently').waitFor();
  await feedback.locator('.lfb-legend', { hasText: 'Want it 1' }).filter({ hasText: 'Not for us 1' }).waitFor();
  await listing.locator('.card[data-edkey=listing_feedback] .lfb-legend', { hasText: 'Not for us 1' }).waitFor();
  if (process.env['PICTURES']) {
    await page.screenshot({ path: 'out/shots/day-feedback.png' });
    await listing.screenshot({ path: 'out/shots/day-feedback-listing.png' });
  }

  const send = feedback.getByRole('button', { name: 'Send each listing agent their feedback' });
  const mails = (): typeof world.smtp.deliveries => world.smtp.deliveries.filter(({ to }) => to[0] === 'dana@coastlinehomes.example');
  const agree = async (): Promise<void> => {
    await page.getByRole('dialog').getByText('Dana Kessler (dana@coastlinehomes.example) — 402 River Road').waitFor();
    await page.getByRole('dialog').getByRole('button', { name: 'Send' }).click();
  };
  await send.click();
  await agree();
  await expect.poll(() => mails().length).toBe(1);
  expect(String(mails()[0]?.source)).not.toMatch(/Ana|Marcus|Whitfield/);
  await feedback.getByText('Sent to 1 agent.').waitFor();
  await send.click();
  await feedback.getByText('Every listing agent already has the latest.').waitFor();
  expect(mails()).toHaveLength(1);
  await rate('Marcus Whitfield', 'Maybe');
  await feedback.locator('.lfb-legend', { hasText: 'Maybe 1' }).first().waitFor();
  await send.click();
  await agree();
  await expect.poll(() => mails().length).toBe(2);
});
