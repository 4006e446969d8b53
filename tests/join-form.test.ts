import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startHosting } from '../services/stand-ins/hosting.ts';
import { startApp } from './kit/app.ts';
import { barriers } from './kit/barriers.ts';

test('who joins a club on its website becomes a lead, a contact and a member', async () => {
  const hosting = await startHosting('hill-riders');
  await using world = await startWorld([], []);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_FBH_LIVE: `${hosting.url}/live`, ZOVIRA_CLOUD: world.cloud.address };
  await using app = await startApp({ environment });
  const post = async (path: string, body: object): Promise<unknown> =>
    (await app.request(path, { method: 'POST', body: JSON.stringify(body) })).json();
  const { installId = '' } = (await (await app.request('/api/config')).json()) as Record<string, string>;
  const email = 'nora@hill.example';
  const appToken = world.cloud.callers.issue({ email, installId });
  await post('/api/config', { userEmail: email, appToken, firebaseHostingUrl: hosting.url });
  await post('/api/verticals/install', { id: 'website' });
  await post('/api/verticals/install', { id: 'club', sample: true });
  await post('/api/entity/lead', { record: { id: 'bo', name: 'Bo Lind' } });
  const page = await app.open();
  const press = (name: string): Promise<void> => page.locator('#panel-website').getByRole('button', { name, exact: true }).click();

  await page.getByRole('button', { name: 'Website' }).click();
  await page.getByRole('radio', { name: /club|team/i }).check();
  await page.getByLabel('Its name').fill('Hill Riders');
  await press('Make my site');
  await page.frameLocator('#wsFrame').getByRole('heading', { name: 'Hill Riders' }).first().waitFor();
  await press('Put it online');
  await press('Continue');
  const chooser = page.waitForEvent('filechooser');
  await press('Choose the key file');
  await (await chooser).setFiles({ name: 'key.json', mimeType: 'application/json', buffer: Buffer.from(hosting.keyFile) });
  await page.getByText('Connected to').waitFor();
  await press('Continue');
  await press('Turn on forms');
  await page.getByText('Forms are on').waitFor();
  await press('Continue');
  await press('Continue');
  await press('Put my site online');
  await page.getByText('Your site is online').waitFor();

  const phone = await (
    await page
      .context()
      .browser()!
      .newContext({ viewport: { width: 390, height: 844 } })
  ).newPage();
  // The stand-in serves the site in a folder; its pages name their files from the root.
  await phone.route(`${hosting.url}/**`, (route, request) => {
    const { pathname } = new URL(request.url());
    return route.continue({ url: `${hosting.url}/live${pathname}` });
  });
  await phone.goto(`${hosting.url}/join/`);
  const form = phone.locator('form[data-zvform=club_join]');
  await form.locator('input[name=name]').fill('Ada Stone');
  await form.locator('input[name=email]').fill('ada@mail.example');
  await form.getByRole('button').click();
  await expect.poll(() => form.locator('.status').textContent()).toContain('Thanks!');
  expect(await barriers(phone)).toEqual([]);

  await page.locator('.nav-item[data-panel="custom:lead"]').click();
  await page.getByRole('button', { name: 'Pull now' }).click();
  await page.locator('.toast', { hasText: '1 new lead from your website' }).waitFor();
  for (const panel of ['custom:lead', 'allcontacts', 'custom:club_member']) {
    await page.locator(`.nav-item[data-panel="${panel}"]`).first().click();
    await page
      .getByText(/^Ada\b/)
      .filter({ visible: true })
      .first()
      .waitFor();
  }
  await hosting.close();
});
