import { expect, test } from 'vitest';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';
import { startKillingSmtp } from './kit/killing-smtp.ts';

test('a sequence is made and people are enrolled; killed at any moment of a send, the app sends each mail once', async () => {
  const smtp = await startKillingSmtp('me@quill.example');
  await using app = await startApp({ environment: { ZOVIRA_STAY: '1', ...smtp.environment } });
  const post = (path: string, body: object): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(body) });
  const queue = async (): Promise<ScheduledEmail[]> => (await (await app.request('/api/scheduled-emails')).json()).scheduled;

  await post('/api/config', smtp.settings);
  await post('/api/followup-template', { name: 'First hello', subject: 'Hello {{FirstName}}', body: '<p>Hello</p>' });
  const people = ['ann', 'ben', 'cy', 'di'];
  for (const id of people) await post('/api/entity/contact', { record: { id, firstName: id, email: `${id}@marsvik.example` } });

  const page = await app.open();
  await button(page, 'Sequences').click();
  await button(page, 'New sequence').click();
  await page.locator('#seqName').fill('Cold rooms');
  await button(page, 'Add a step').click();
  await page.getByLabel('The template of step 1').selectOption({ label: 'First hello' });
  await page.getByText('If someone is enrolled now').waitFor();
  await button(page, 'Save').click();
  await page.getByText('Sequence created').first().waitFor();

  await button(page, 'Contacts').click();
  await page.getByText('di@marsvik.example').waitFor();
  await page.locator('#et-chk-all-contact').click();
  await button(page, 'Enroll').click();
  await page.locator('#bulkEnrollSeq').selectOption({ label: 'Cold rooms (1 step)' });
  await page.locator('#bulkEnrollGoBtn').click();
  await page.getByText('4 enrolled').waitFor();
  await button(page, 'Close').click();
  await button(page, /^Scheduled\s*4/).click();
  await button(page, 'Read this email').click();
  await page.frameLocator('dialog iframe').getByText('Hello').waitFor();
  await page.close();

  const rows = await queue();
  const sendNow = (at: number): Promise<Response> => post('/api/scheduled-emails/process-now', { id: rows[at]!.id });
  for (const [at, moment] of (['connecting', 'naming the recipient', 'after the last byte'] as const).entries()) {
    const killed = smtp.killAt(moment, () => app.server.process.kill('SIGKILL'));
    await sendNow(at);
    await killed;
    await app.restart();
  }
  await sendNow(3);
  // What was taken by the server just as the app died can't be known to have gone, and is not sent again.
  await expect
    .poll(async () => (await queue()).map(({ status }) => status).toSorted(), { timeout: 60_000 })
    .toEqual(['error', 'sent', 'sent', 'sent']);
  expect(smtp.arrived.toSorted()).toEqual(people.map((id) => `${id}@marsvik.example`));
});
