import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startMailbox } from '#mail/mailbox/server/testing/mailbox.ts';
import { startSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { startAi } from '../services/stand-ins/ai.ts';
import { startApp } from './kit/app.ts';
import { button, openFromList } from './kit/go.ts';

const hour = 3_600_000;

test('a seller’s day, from the brief to the wrap-up: what is done in one place is known in all others', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-day-'));
  writeFileSync(join(folder, 'cert.pem'), trustedCertificate().cert);
  const [smtp, mailbox, ai] = [await startSmtp(), await startMailbox(), await startAi()];
  onTestFinished(async () => {
    await Promise.all([smtp.close(), ai.close()]);
    mailbox.close();
    rmSync(folder, { recursive: true });
  });
  await using app = await startApp({ arranged: true, environment: { ZOVIRA_STAY: '1', NODE_EXTRA_CA_CERTS: join(folder, 'cert.pem') } });
  const post = (path: string, body: object): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(body) });
  const put = (type: string, record: object): Promise<Response> => post(`/api/entity/${type}`, { record });
  const deliver = (from: string, subject: string, ...more: string[]): void =>
    mailbox.deliver(
      [`From: ${from}`, 'To: me@quill.example', `Subject: ${subject}`, `Date: ${new Date().toUTCString()}`, ...more, '', 'Yes.', ''].join(
        '\r\n',
      ),
    );

  await post('/api/config', { ...mailbox.settings, ...smtp.settings, ...ai.config('openai'), userName: 'Elin Hale' });
  const marsvik = { companyId: 'sea', company: 'Marsvik Seafood', contactId: 'dana' };
  // Today's, also right after midnight.
  const startsAt = new Date(Math.max(Date.now() - 2 * hour, new Date().setHours(0, 0, 0, 0))).toISOString();
  await put('company', { id: 'sea', companyName: 'Marsvik Seafood', companyUrl: 'marsvik.example' });
  await put('contact', { id: 'dana', firstName: 'Dana', lastName: 'Castell', email: 'dana@marsvik.example', companyId: 'sea' });
  await put('opportunity', { id: 'ice', name: 'Ice house', stage: 'Qualified', ...marsvik });
  await put('opportunity', { id: 'dock', name: 'Dock doors', stage: 'Proposal', closeDate: '2020-01-02', ...marsvik });
  const tour = { activityType: 'meeting', subject: 'Tour of the cold rooms', status: 'open', meetingStart: startsAt, dueDate: startsAt };
  await put('activity', { id: 'tour', ...tour, ...marsvik });
  for (let at = 0; at < 10; at++) await put('contact', { id: `buyer${at}`, firstName: `Buyer ${at}`, email: `buyer${at}@fair.example` });
  for (const name of ['First hello', 'Second hello']) await post('/api/followup-template', { name, subject: name, body: '<p>Hello</p>' });
  deliver('Tomas Whitlock <tomas@northquay.example>', 'Two more rooms', 'Message-ID: <rooms@northquay.example>');

  const page = await app.open();
  await page.evaluate(`goPanel('brief')`);
  await page.getByText('Tour of the cold rooms').waitFor();

  // Mail from a company that is not on file is filed, its sender remembered, and answered.
  await expect
    .poll(async () => (await page.evaluate(`goPanel('brief')`), page.getByText('1 company wrote that you have no account for').count()))
    .toBe(1);
  await button(page, /^1 company wrote/).click();
  await button(page, 'Choose…').click();
  await page.keyboard.type('Marsvik');
  await page.locator('.inb-choices').getByText('Marsvik Seafood').click();
  await page.getByText('Nothing waiting. Every email has an account.').waitFor();
  await page.getByTitle('Marsvik Seafood').first().click();
  const reply = page.getByRole('textbox', { name: 'Your reply' });
  await reply.fill('I come on Thursday.');
  await reply.press('Control+Enter');
  await expect.poll(() => smtp.deliveries.map(({ to }) => to), { timeout: 60_000 }).toEqual([['tomas@northquay.example']]);
  // Whoever is answered becomes a contact of the account that their mail was filed at.
  const tomas = async (): Promise<unknown> => {
    const { records } = (await (await app.request('/api/entity/contact')).json()) as { records: { email?: string; companyId?: string }[] };
    return records.find(({ email }) => email === 'tomas@northquay.example')?.companyId;
  };
  await expect.poll(tomas, { timeout: 60_000 }).toBe('sea');

  await openFromList(page, 'Companies', 'Marsvik Seafood');
  await page.getByText('I come on Thursday.').filter({ visible: true }).first().waitFor();
  await page.getByRole('checkbox', { name: 'Tour of the cold rooms: done' }).click();
  await page.getByText('Done (1)').waitFor();

  // A deal moves on, and its quote goes to the one who buys.
  await button(page, 'Pipeline').click();
  const column = (stage: string): Locator => page.locator(`[data-stage="${stage}"]`);
  await column('Qualified').getByText('Ice house').dragTo(column('Proposal').locator('header'));
  await page.locator('.toast', { hasText: 'Moved to Proposal' }).waitFor();
  await column('Proposal').getByText('Ice house').click();
  await button(page, /^Ice house/).click();
  await button(page, 'Build a quote').click();
  await page.getByRole('group', { name: 'Line 1' }).getByLabel('Unit price').fill('12,000');
  await button(page, 'Save & email it').click();
  await button(page, 'Send').click();
  await expect.poll(() => smtp.deliveries.map(({ to }) => to)).toEqual([['tomas@northquay.example'], ['dana@marsvik.example']]);

  // Ten people are written to in two steps. Who answers gets no more.
  await button(page, 'Sequences').click();
  await button(page, 'New sequence').click();
  await page.locator('#seqName').fill('The fair');
  for (const [at, label] of ['First hello', 'Second hello'].entries()) {
    await button(page, 'Add a step').click();
    await page.getByLabel(`The template of step ${at + 1}`).selectOption({ label });
  }
  await button(page, 'Save').click();
  await page.getByText('Sequence created').first().waitFor();
  await button(page, 'Contacts').click();
  const other = page.getByRole('grid', { name: 'Contacts' }).getByText('Castell');
  await other.waitFor();
  await page.getByRole('textbox', { name: 'Filter Email' }).filter({ visible: true }).fill('@fair');
  await other.waitFor({ state: 'detached' });
  await page.locator('#et-chk-all-contact').click();
  await button(page, 'Enroll').click();
  await page.locator('#bulkEnrollSeq').selectOption({ label: 'The fair (2 steps)' });
  await page.locator('#bulkEnrollGoBtn').click();
  await page.getByText('10 enrolled').waitFor();
  await button(page, 'Close').click();
  await button(page, /^Scheduled\s*20/).click();
  await page
    .getByRole('row', { name: /Buyer 3.*step 1/ })
    .getByRole('button', { name: 'Send now' })
    .click();
  await page.getByRole('dialog').getByRole('button', { name: 'Send now' }).click();
  await expect.poll(() => smtp.deliveries.at(-1)?.to).toEqual(['buyer3@fair.example']);
  const [, sent] = /^Message-ID: (<.+>)/im.exec(String(smtp.deliveries.at(-1)?.source)) ?? [];
  deliver('buyer3@fair.example', 'Re: First hello', `In-Reply-To: ${sent}`, 'Message-ID: <back@fair.example>');
  const states = async (): Promise<string> => {
    const { scheduled } = (await (await app.request('/api/scheduled-emails')).json()) as { scheduled: ScheduledEmail[] };
    return Object.entries(Object.groupBy(scheduled, ({ status = '' }) => status))
      .map(([state, rows]) => `${rows?.length} ${state}`)
      .toSorted()
      .join(', ');
  };
  await expect.poll(states, { timeout: 60_000 }).toBe('1 paused, 1 sent, 18 pending');

  // What an agent proposes for the deal that is overdue is sent once it is approved.
  ai.say('Subject: The dock doors\n\nHello Dana, where do the doors stand?');
  await button(page, 'Waiting on you').click();
  await button(page, 'Turn agents on').click();
  await button(page, 'Run now').click();
  await page.locator('[data-pid]', { hasText: 'Dock doors' }).getByRole('button', { name: 'Approve' }).click();
  await expect.poll(() => String(smtp.deliveries.at(-1)?.source)).toContain('where do the doors stand?');

  await page.evaluate(`goPanel('wrap')`);
  await expect.poll(() => page.locator('.wrap-counts').textContent()).toBe('1 task done4 mails sent1 reply1 deal moved');
});
