import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

test('a partner gets a page from the list of partners, and a colleague joins it with a link of their own', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 20, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const post = async (path: string, sent: object): Promise<unknown> =>
    (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json();
  const { userEmail: email = '', installId = '' } = (await (await app.request('/api/config')).json()) as Record<string, string>;
  await post('/api/config', { appToken: world.cloud.callers.issue({ email, installId }) });
  const picture = async (name: string): Promise<void> => {
    if (process.env['PICTURES']) await page.screenshot({ path: `${process.env['PICTURES']}/${name}.png` });
  };

  const page = await app.open();
  const faults: string[] = [];
  page.on('pageerror', ({ message }) => faults.push(message));
  await page.waitForFunction(() => '_zvPartnerZonePick' in globalThis);
  await page.evaluate('void _zvPartnerZonePick()');
  await page.locator('#zvPzList button').first().waitFor();
  await picture('partners');
  await page.locator('#zvPzList button').first().click();
  const walk = page.locator('#zvPzWalk');
  await walk.getByRole('textbox', { name: 'Work email' }).fill('Pia Lund <pia@corvane.example>');
  await picture('pz1');
  await page.keyboard.press('Enter');
  await walk.getByRole('checkbox', { name: 'Pia Lund' }).waitFor();
  // Whoever is typed is meant, also without a press on the button there.
  await walk.getByRole('textbox', { name: 'Work email' }).fill('ida.stone@corvane.example');
  await walk.getByRole('button', { name: 'Next' }).click();
  await walk.getByRole('button', { name: 'Back' }).click();
  await walk.getByRole('checkbox', { name: 'Ida Stone' }).uncheck();
  await walk.getByRole('button', { name: 'Next' }).click();
  await walk.getByRole('searchbox').fill('Marsvik');
  await walk.getByRole('button', { name: '+ Add' }).first().click();
  await picture('pz2');
  await walk.getByRole('button', { name: 'Next' }).click();
  await picture('pz3');
  await walk.getByRole('button', { name: 'Next' }).click();
  await walk.getByRole('button', { name: 'Publish the pages' }).click();
  await walk.getByRole('button', { name: 'Open' }).last().waitFor();
  await picture('pz4');
  await walk.getByRole('button', { name: 'Open' }).last().click();

  const people = page.locator('#zvPpBox');
  await people.getByRole('textbox', { name: 'Email' }).fill('Olu Ade <olu@corvane.example>');
  await people.getByRole('checkbox').uncheck();
  await people.getByRole('textbox', { name: 'Email' }).press('Enter');
  await people.getByText('olu@corvane.example').waitFor();
  await picture('pz5');
  await people.getByRole('button', { name: /^Take Olu Ade off/ }).click();
  await page.getByRole('button', { name: 'Take off', exact: true }).click();
  await page.getByText('Their link no longer opens it.').waitFor();

  // Whoever went elsewhere while the page went up stays there.
  const { promise: sent, resolve: send } = Promise.withResolvers<void>();
  await page.route('**/api/partner-zone/people/add', async (route) => {
    await sent;
    await route.continue();
  });
  await people.getByRole('textbox', { name: 'Email' }).fill('olu@corvane.example');
  await people.getByRole('checkbox').uncheck();
  await people.getByRole('button', { name: 'Add', exact: true }).click();
  await page.evaluate("switchPanel('companies')");
  await page.locator('#panel-companies.active').waitFor();
  send();
  await page.getByText('Added to the page').last().waitFor();
  await page.waitForTimeout(500);
  expect(await page.locator('.panel.active').getAttribute('id')).toBe('panel-companies');
  expect(faults).toEqual([]);
});
