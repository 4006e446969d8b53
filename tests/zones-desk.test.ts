import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';

test('a zone is written and published; what a reader asks there on a phone is answered from the Shares page, and the zone taken down', async () => {
  await using world = await startWorld([], []);
  await using app = await startApp({ companies: 5, environment: { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address } });
  const post = async (path: string, sent: object): Promise<Record<string, string>> =>
    (await app.request(path, { method: 'POST', body: JSON.stringify(sent) })).json() as Promise<Record<string, string>>;
  const { userEmail: email = '', installId = '' } = (await (await app.request('/api/config')).json()) as Record<string, string>;
  await post('/api/config', { appToken: world.cloud.callers.issue({ email, installId }) });

  const page = await app.open();
  const press = (name: string): Promise<void> => page.getByRole('button', { name, exact: true }).last().click();
  await page.evaluate(`_openEntityPage('company', 'company-5')`);
  await press('Launch Prospect Zone');
  await press('Open the builder with this');
  await press('Add a block');
  await page.locator('#rbAddPop').getByText('Section', { exact: true }).click();
  await page.locator('#rbCanvas textarea').last().fill('Three loggers for two months.');
  await press('Publish and finish');
  await page.locator('#zvZLDock li').getByText('The page is live.').waitFor();
  const { rooms } = (await (await app.request('/api/room/list')).json()) as { rooms: Record<'id' | 'url' | 'entityId', string>[] };
  const { id, url } = rooms.find(({ entityId }) => entityId === 'company-5')!;
  const read = (): Promise<object> => world.post('/transport', { op: 'roomGet', room: /[0-9a-f]{32}/.exec(url)?.[0] });

  const phone = await page
    .context()
    .browser()!
    .newContext({ viewport: { width: 390, height: 844 } });
  const reader = await phone.newPage();
  const faults: string[] = [];
  for (const each of [page, reader]) each.on('pageerror', ({ message }) => faults.push(message));
  await reader.goto(url);
  await reader.getByText('Three loggers for two months.').first().waitFor();
  await reader.locator('.zp-pane-head', { hasText: 'Q&A' }).click();
  await reader.getByLabel('Ask a question here').fill('Is <b>Friday</b> possible?');
  await reader.getByPlaceholder('Your name').first().fill('Tom');
  await reader.getByRole('button', { name: 'Ask a question' }).click();
  await reader.getByText('No questions yet').waitFor({ state: 'detached' });
  await page.locator('.nav-item[data-panel="shared-accounts"]').click();
  const need = page.locator('.zone-need', { hasText: 'Is <b>Friday</b> possible?' });
  await need.getByRole('textbox').fill('Friday works.');
  // A redraw keeps what is typed.
  await page.getByRole('button', { name: 'Last activity', exact: true }).click();
  await need.getByRole('textbox').press('Enter');
  await need.waitFor({ state: 'detached' });
  expect(await read()).toMatchObject({ payload: { qa: [{ a: 'Friday works.' }] } });
  // It reaches the page that is still open.
  await reader.getByText('Friday works.').first().waitFor();

  await page
    .locator('.zone-by-zone')
    .getByRole('button', { name: /Marsvik/ })
    .click();
  await page.locator('.zone-rank', { hasText: 'Pricing' }).waitFor();

  await page.getByRole('tab', { name: 'Shares and Zones' }).click();
  const line = page.locator(`[data-zone="${id}"]`);
  await line.getByRole('button', { name: 'Expand' }).click();
  await page.getByRole('tab', { name: 'Everything' }).click();
  await page.getByRole('button', { name: 'Change the answer' }).click();
  const box = page.getByRole('textbox', { name: 'Answer on the zone' });
  expect(await box.inputValue()).toBe('Friday works.');
  await box.fill('Monday is better.');
  await page.getByRole('button', { name: 'Answer', exact: true }).click();
  await page.locator('.zone-bubble', { hasText: 'Monday is better.' }).waitFor();

  await page.getByRole('button', { name: 'Daily digest' }).click();
  await page.getByLabel('Send the daily digest').check();
  await page.getByLabel('Add', { exact: true }).fill('Ben@quill.example');
  await page.getByRole('button', { name: 'Save' }).click();
  await page
    .locator('#toasts')
    .getByText(/^Sends at 7:00 on active days to you \+ 1 recipient/)
    .waitFor();

  await line.getByRole('button', { name: 'Unpublish' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Unpublish' }).click();
  await line.getByText('Not published').waitFor();
  expect(await read()).toMatchObject({ ok: false });
  expect(faults).toEqual([]);
});
