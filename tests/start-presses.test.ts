import { expect, test } from 'vitest';
import { startWorld } from '../services/cloud/testing.ts';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('a price is updated by typing, and an event is set up in one press; nobody is written to unasked', async () => {
  await using world = await startWorld([], []);
  const environment = { ZOVIRA_STAY: '1', ZOVIRA_CLOUD: world.cloud.address };
  await using app = await startApp({ companies: 5, packs: ['real_estate'], environment });
  const read = async (path: string): Promise<Record<string, unknown>> => (await app.request(path)).json() as never;
  const records = async (type: string): Promise<Record<string, unknown>[]> => (await read(`/api/entity/${type}`))['records'] as never;
  const { userEmail: email, installId } = await read('/api/config');
  const appToken = world.cloud.callers.issue({ email: String(email), installId: String(installId) });
  await app.request('/api/config', { method: 'POST', body: JSON.stringify({ appToken }) });
  const page = await app.open();
  // What is typed before the box has moved to Start goes to the chat.
  const [box, stage] = [page.locator('#zvsInHost #dashInput'), page.locator('#zvStartStage')];
  await button(page, 'Switch to Start').click();
  const type = async (text: string): Promise<void> => {
    await box.fill(text);
    await box.press('Escape');
    await box.press('Enter');
  };

  // The search takes in the pack's homes a moment after they came.
  const found = async (): Promise<unknown> => (await read('/api/entity-search?q=18%20Juniper'))['results'];
  await expect.poll(found, { timeout: 60_000 }).not.toEqual([]);
  await type('update 18 Juniper Lane price to 1.04M');
  await stage.getByText('$1,040,000').waitFor();
  await stage.getByLabel(/Write to/).check();
  await stage.getByRole('button', { name: 'Save' }).click();
  await stage.getByText('List price is now').waitFor();
  const home = (await records('on_market')).find(({ name }) => String(name).startsWith('18 Juniper'));
  expect(home).toMatchObject({ listPrice: 1_040_000, priceHistory: [{ to: '1040000' }] });
  await page.getByText('There is news on 18 Juniper Lane').waitFor();
  const sent = (await records('email_send')).length;
  await page.evaluate('_mailComposeDiscard()');

  await page.evaluate('_zvsHome()');
  await type('create an event');
  await stage.getByLabel('Name').fill('Open doors');
  await stage.getByLabel('Venue').fill('The cannery');
  await stage.getByRole('button', { name: 'Continue' }).click();
  await stage.getByLabel('More questions').fill('What do you look for?');
  await page.frameLocator('#zvsEvPrev').getByText('What do you look for?').waitFor();
  await stage.getByRole('button', { name: 'Continue' }).click();
  await stage.getByLabel('Invite somebody').fill('Ana Whit');
  await stage.getByRole('button', { name: 'Add', exact: true }).click();
  await stage.getByLabel(/Tell the team/).uncheck();
  await stage.getByRole('button', { name: 'Continue' }).click();
  await stage.getByText('The invite waits until you send it').waitFor();
  await stage.getByRole('button', { name: 'Set it up' }).click();
  await stage.getByText('Its registration page is live.').waitFor();

  const event = [...(await records('marketing_event')), ...(await records('event'))].find(({ name }) => name === 'Open doors');
  expect(event).toMatchObject({ eventProspects: [expect.any(String)], inviteSeqId: expect.any(String) });
  expect((await records('email_send')).length).toBe(sent);
  expect((await records('scheduled_email')).filter(({ sequenceId }) => sequenceId === event?.['inviteSeqId'])).toEqual([]);
  const guest = await (await page.context().browser()!.newContext()).newPage();
  await guest.goto(String(event?.['eventUrl']));
  await guest.getByLabel('What do you look for?').waitFor();
});
