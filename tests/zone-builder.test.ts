import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

const orgLogo = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

test('a zone is written, left, restored and published, and opens again with its hidden block', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 5, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const read = async (path: string): Promise<Record<string, unknown>> =>
    (await app.request(path)).json() as Promise<Record<string, unknown>>;
  const { userEmail: email, installId } = await read('/api/config');
  const appToken = world.cloud.callers.issue({ email: String(email), installId: String(installId) });
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ appToken, orgLogo }) });
  const page = await app.open();
  const faults: string[] = [];
  page.on('pageerror', ({ message }) => faults.push(message));
  const press = (name: string): Promise<void> => page.getByRole('button', { name, exact: true }).last().click();
  const open = (): Promise<unknown> => page.evaluate(`_roomOpen('company-5', 'company')`);
  async function add(kind: string): Promise<void> {
    await press('Add a block');
    await page.locator('#rbAddPop').getByText(kind, { exact: true }).click();
  }

  // The network is away as the builder opens.
  const zones = `${world.cloud.address}/r/**`;
  await page.route(zones, (route) => route.abort());
  await open();
  await page.getByText('The preview comes back by itself').waitFor();
  await page.unroute(zones);
  await add('Section');
  await page.locator('#rbCanvas textarea').fill('Our floor price');
  const preview = page.frameLocator('#rbLive');
  await preview.getByText('Our floor price').waitFor();
  await press('Hide Section');
  await preview.getByText('Our floor price').waitFor({ state: 'detached' });
  await add('Schedule');
  for (const time of ['Monday', 'Friday']) {
    await press('Add a time');
    await page.getByLabel('Time', { exact: true }).last().fill(time);
  }
  await page.getByRole('button', { name: 'Move row 2 of 2' }).press('Alt+ArrowUp');
  await page.locator('#roomPassword').fill('herring');
  await press('Back');

  await open();
  expect(JSON.stringify(await read('/api/room/draft?entityId=company-5'))).not.toContain('herring');
  await press('Restore it');
  await page.locator('.roomCon').first().check();
  await page.locator('#roomPassword').fill('herring');
  await press('Publish');
  await page.locator('#roomInvitesModal .zinvPick:checked').first().waitFor();
  await page.locator('#roomInvitesModal footer').getByRole('button', { name: 'Close' }).click();
  await press('✕ Remove password');
  await press('Publish');
  await page.getByRole('button', { name: '↩ Keep password' }).waitFor({ state: 'detached' });
  expect(await read('/api/room/draft?entityId=company-5')).toEqual({ ok: true });
  const { room } = (await read('/api/room/prefill?entityId=company-5')) as { room: { roomToken: string } };
  const published = await world.post('/transport', { op: 'roomGet', room: room.roomToken });
  expect(JSON.stringify(published)).toMatch(/Friday.*Monday/);
  // A new page starts with the logo of the settings.
  expect(JSON.stringify(published)).toMatch(/"logoMine":"[^"]+/);
  expect(JSON.stringify(published)).not.toContain('floor price');
  expect(await page.locator('.rb-block[data-hidden]').count()).toBe(1);
  expect(await page.locator('.roomCon:checked').count()).toBe(1);

  await preview.locator('h3', { hasText: 'Schedule' }).click();
  await page.getByLabel('Booking link').waitFor();
  await page.locator('.roomCon').nth(1).check();
  await page.locator('.rb-choices input').nth(1).check();
  await preview.getByText('Friday').waitFor({ state: 'detached' });
  await page.locator('#rbPvAs').selectOption({ index: 1 });
  await preview.getByText('Friday').waitFor({ state: 'attached' });
  const [popped] = await Promise.all([page.waitForEvent('popup'), press('Preview')]);
  await popped.getByText('Friday').waitFor({ state: 'attached' });
  await popped.locator('h3', { hasText: 'Schedule' }).click();
  await page.locator('.rb-ringed').waitFor();
  await popped.close();
  await press('Full screen');
  await page.frameLocator('#roomPvFrame').getByRole('button', { name: 'Subscribe' }).first().waitFor();
  await press('Close ✕');
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Full screen');

  // The new block comes into view; the head of the page stays there.
  await add('Pricing');
  await expect.poll(() => page.locator('#rbLeft').evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(0);
  expect(await page.locator('#pages').evaluate(({ scrollTop }) => scrollTop)).toBe(0);

  await press('Unpublish');
  await page.locator('#confirmModal').getByRole('button', { name: 'Unpublish' }).click();
  await page.locator('.rb-top').getByText('Unpublished').waitFor();
  expect(faults).toEqual([]);
});
