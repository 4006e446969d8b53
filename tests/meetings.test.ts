import { expect, test } from 'vitest';
import { startApp, type RunningApp } from './kit/app.ts';
import { openFromList } from './kit/go.ts';

const subject = 'Tour of the cold rooms';
const hoursAgo = (hours: number): string => new Date(Date.now() - hours * 3_600_000).toISOString();

function post(app: RunningApp, path: string, body: object = {}): Promise<unknown> {
  const headers = { 'content-type': 'application/json' };
  return app.request(path, { method: 'POST', headers, body: JSON.stringify(body) }).then((answer) => answer.json());
}

test('a meeting that ended is logged, takes a note on its own row, and moves to the right account with it', async () => {
  await using app = await startApp({ companies: 20, arranged: true });
  const times = { meetingStart: hoursAgo(5), meetingEnd: hoursAgo(4) };
  const activity = { activityType: 'meeting', subject, status: 'open', companyId: 'company-1', ...times };
  await post(app, '/api/activities', { action: 'create', activity });
  await post(app, '/api/meetings/log-sweep');

  const page = await app.open();
  await openFromList(page, 'Companies', 'Marsvik Seafood');
  const entry = page.locator('[data-ntrow]').filter({ hasText: subject });
  await entry.getByText('✓ Held · logged automatically').waitFor();
  await entry.locator('[aria-expanded]').click();
  await entry.getByRole('button', { name: 'Add a note' }).click();
  await page.getByRole('textbox', { name: 'Note', exact: true }).fill('They want two more rooms watched.');
  await page.getByRole('button', { name: 'Save note' }).click();
  await entry.getByText('✓ Held · you said so').waitFor();
  expect(await entry.count()).toBe(1);

  await entry.locator('[aria-expanded=false]').click();
  await entry.getByRole('button', { name: 'Fix date or account' }).click();
  await page.getByRole('button', { name: 'Choose the account' }).click();
  await page.keyboard.type('Corvane');
  await page.getByRole('option', { name: /Corvane/ }).click();
  await page.getByText('Will move to Corvane').waitFor();
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByText('Meeting corrected').last().waitFor();
  await entry.waitFor({ state: 'detached' });
  await openFromList(page, 'Companies', 'Corvane Cold Logistics');
  await entry.getByText('✓ Held · you said so').waitFor();
});
