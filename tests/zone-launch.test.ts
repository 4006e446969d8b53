import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

test('a customer’s zone is launched from the account, and each person is invited with their own link', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 5, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const { userEmail, installId } = (await (await app.request('/api/config')).json()) as Record<'userEmail' | 'installId', string>;
  const appToken = world.cloud.callers.issue({ email: userEmail, installId });
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ appToken }) });
  const page = await app.open();
  const faults: string[] = [];
  page.on('pageerror', ({ message }) => faults.push(message));
  const press = (name: string): Promise<void> => page.getByRole('button', { name, exact: true }).last().click();

  await page.evaluate(`_openEntityPage('company', 'company-5')`);
  await press('Launch Prospect Zone');
  await page.locator('#zvZLDocs').getByText('Cold rooms').click();
  await page.getByText('Highlights: a banner').click();
  await press('Open the builder with this');
  await press('Publish and finish');
  await page.locator('#zvZLDock li').getByText('The page is live.').waitFor();
  const ask = world.cloud.db.prepare('SELECT ask FROM room_pages').pluck().get();
  expect(JSON.parse(String(ask))).toMatchObject({ know: [{ t: 'Cold rooms one-pager' }] });

  await press('Invite them');
  await press('Send invites');
  await page.locator('#roomInvitesModal').waitFor({ state: 'detached' });
  const links = world.smtp.deliveries.map(({ to, source }) => [
    to.join(),
    /p=3D([0-9a-f]{24})/.exec(source.toString().replace(/=\r\n/g, ''))?.[1],
  ]);
  expect(new Set(links.map(([to]) => to)).size).toBe(3);
  expect(new Set(links.map(([, ref]) => ref)).size).toBe(3);

  // What is said beside one zone does not stand beside the next.
  await press('Publish');
  const notes = page.locator('#zvZLDock, #zvZcOffer');
  await expect.poll(() => notes.count()).toBe(2);
  await page.evaluate(`_roomOpen('company-4', 'company')`);
  expect(await notes.count()).toBe(0);

  // The account has its zone now, and offers no other.
  await page.evaluate(`_openEntityPage('company', 'company-5')`);
  await page.getByText('Prospect Zone', { exact: true }).waitFor();
  expect(await page.getByRole('button', { name: 'Launch Prospect Zone' }).count()).toBe(0);
  expect(faults).toEqual([]);
});
