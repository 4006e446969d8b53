import { expect, test } from 'vitest';
import { askSelf } from '#core/server/own-route.ts';
import { security } from '#frame/security/server/index.ts';
import { netZones } from '#team/net-zones/server/index.ts';
import { acceptZone, listNetZones, netZoneDetail } from '#team/net-zones/shared/net-zone.ts';
import { transport } from '#team/sharing/server/door.ts';
import { sharing } from '#team/sharing/server/index.ts';
import { hub } from '#zones/hub/server/index.ts';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

const benAt = 'ben@harbor.example';

test('an owner connects a zone, compares the code, and works on it in a window of its own', async () => {
  await using world = await startWorld([security, sharing, hub, netZones], [benAt]);
  const [ben] = world.installs;
  const benHears = (): Promise<void> => ben.use(transport).takeIn({ fresh: true });
  await benHears();
  await using app = await startApp({ companies: 5, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const post = (path: string, sent: object = {}): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(sent) });
  const { userEmail: email = '', installId = '' } = (await (await app.request('/api/config')).json()) as Record<string, string>;
  await post('/api/config', { appToken: world.cloud.callers.issue({ email, installId }) });
  await app.request('/api/connect/sync');
  const published = await post('/api/room/publish', {
    entityId: 'company-5',
    title: 'The pilot',
    tasks: [{ id: 't1', label: 'Measure the room' }],
  });
  const { id: hosted } = (await published.json()) as { id: string };

  const page = await app.open();
  await page.locator('.nav-item[data-panel="shared-accounts"]').click();
  await page.getByRole('button', { name: '+ Connected Zone' }).click();
  await page.getByRole('dialog').getByLabel('Zone').selectOption(hosted);
  await page.getByLabel('Partners').fill(`Ben O'Brien <${benAt}>`);
  await page.getByRole('button', { name: 'Invite', exact: true }).click();
  const listed = page.locator('.nz-zone', { hasText: 'The pilot' });
  await listed.getByText('Invited').waitFor();
  await benHears();
  const { id = '', code = 'no code' } = (await askSelf(ben, listNetZones, {})).zones[0] ?? {};
  await askSelf(ben, acceptZone, { id });
  const allow = page.getByRole('button', { name: 'Allow', exact: true });
  await expect
    .poll(
      async () => {
        await app.request('/api/connect/sync');
        await page.evaluate('_zvNzLoad()');
        return allow.count();
      },
      { timeout: 60_000, interval: 500 },
    )
    .toBe(1);
  await allow.click();
  await page.getByText(`Yours: ${code}`).waitFor();
  await page.getByRole('button', { name: 'They match — allow' }).click();
  await listed.getByText('Connected', { exact: true }).waitFor();

  const [apart] = await Promise.all([page.waitForEvent('popup'), listed.getByRole('button', { name: 'Open' }).click()]);
  const shown = apart.frameLocator('#zvNzView iframe');
  await shown
    .getByRole('checkbox', { name: /Measure the room/ })
    .first()
    .click();
  // Its code would never come.
  expect(await shown.locator('#whoChip').isVisible()).toBe(false);
  await apart.getByRole('button', { name: 'Agreements' }).click();
  await apart.getByRole('button', { name: '+ Propose an agreement' }).click();
  await apart.getByLabel('Title').fill('Terms <b>of</b> the pilot');
  await apart.getByLabel('Wording', { exact: true }).fill('Forty seats until June.');
  await apart.getByRole('button', { name: 'Propose', exact: true }).click();
  await apart.getByRole('button', { name: 'Agree', exact: true }).click();
  await apart.getByRole('button', { name: 'I agree' }).click();
  await apart.getByText('✓ history checks (3 signed)').waitFor();
  await benHears();
  expect((await askSelf(ben, netZoneDetail, { id })).agreements).toMatchObject([
    { title: 'Terms <b>of</b> the pilot', signedCount: 1, needCount: 2 },
  ]);
});
