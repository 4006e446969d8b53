import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { _imapOptsFromCfg } from '#mail/mailbox/server/imap/accounts.ts';
import { withConnection } from '#mail/mailbox/server/imap/connection.ts';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startMailbox, type TestMailbox } from '#mail/mailbox/server/testing/mailbox.ts';
import { startApp, type RunningApp } from './kit/app.ts';
import { button } from './kit/go.ts';

let folder: string;
let mailbox: TestMailbox;
let app: RunningApp;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'zovira-certificate-'));
  writeFileSync(join(folder, 'cert.pem'), trustedCertificate().cert);
  mailbox = await startMailbox();
  app = await startApp({ environment: { ZOVIRA_STAY: '1', NODE_EXTRA_CA_CERTS: join(folder, 'cert.pem') } });
});
afterEach(async () => {
  await app[Symbol.asyncDispose]();
  mailbox.close();
  rmSync(folder, { recursive: true });
});

const patiently = { timeout: 60_000 };
const post = (path: string, body: object): Promise<Response> =>
  app.request(path, { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) });
const connect = (): Promise<Response> => post('/api/config', { ...mailbox.settings, inboxSyncDepth: 500 });

function deliver(from: string, subject: string, at = new Date()): void {
  const id = `<${subject.replaceAll(' ', '.')}@mail.example>`;
  mailbox.deliver(
    `From: ${from}\r\nTo: me@quill.example\r\nSubject: ${subject}\r\nMessage-ID: ${id}\r\nDate: ${at.toUTCString()}\r\n\r\nAbout ${subject}.`,
  );
}
const stored = async (): Promise<number> =>
  ((await (await app.request('/api/inbox/row-ids?companyId=__all__')).json()) as { rows: [] }).rows.length;
const inMailbox = (name: string): Promise<number> =>
  withConnection(_imapOptsFromCfg(mailbox.settings)!, async (client) => (await client.mailboxOpen(name)).exists);

async function openInbox(page: Page, tab: RegExp): Promise<void> {
  await button(page, 'Inbox').click();
  await page.getByRole('tab', { name: tab }).click();
}

test('five hundred mails, picked across a long scroll, are deleted and brought back, and the mailbox follows both times', async () => {
  const deliverNumber = (at: number): void =>
    deliver(`person${at}@firm${at}.example`, `Mail ${at}`, new Date(Date.UTC(2024, 0, 1) - at * 60_000));
  for (let at = 1; at <= 500; at++) deliverNumber(at);
  await connect();
  await expect.poll(stored, patiently).toBe(500);
  deliverNumber(501);
  await expect.poll(stored, patiently).toBe(501);

  const page = await app.open();
  await openInbox(page, /^Inbox/);
  const row = (at: number) => page.locator('[data-rowid]', { hasText: `About Mail ${at}.` });
  await row(1).click({ modifiers: ['ControlOrMeta'] });
  await page.locator('#inbInboxListCol').evaluate((list) => (list.scrollTop = list.scrollHeight));
  await row(500).click({ modifiers: ['Shift'] });
  await page.getByText('500 selected').waitFor();
  expect(await page.locator('[data-rowid]').count()).toBeLessThan(60);

  await page.getByRole('toolbar', { name: 'Selected mail' }).getByRole('button', { name: 'Delete' }).click();
  // A toast stays while the pointer is on it.
  await page.locator('.toast', { hasText: 'Deleted 500 messages' }).hover();
  await expect.poll(() => page.locator('[data-rowid]').count()).toBe(1);
  await expect.poll(() => inMailbox('Trash'), patiently).toBe(500);
  await button(page, 'Undo').click();
  await row(1).waitFor();
  await expect.poll(() => inMailbox('INBOX'), patiently).toBe(501);
  expect(await stored()).toBe(501);
});

test('a mail that is filed from Unmatched with Remember takes its sender’s other mail along, and the next files itself', async () => {
  await post('/api/entity/company', { record: { companyName: 'Marsvik Seafood', companyUrl: 'marsvik.example' } });
  deliver('Ann <ann@holding.example>', 'Invoice address');
  deliver('Ann <ann@holding.example>', 'Opening hours');
  deliver('Bob <bob@elsewhere.example>', 'Freight notice');
  await connect();
  await expect.poll(stored, patiently).toBe(3);

  const page = await app.open();
  await openInbox(page, /^Companies/);
  await page.getByRole('grid', { name: 'Buckets' }).getByText('Unmatched').click();
  await button(page, 'Messages').click();
  // It stands over the single messages alone: what is ticked in the list before them is let go.
  await page.getByRole('combobox', { name: 'Company to file under' }).waitFor();
  await page.getByRole('checkbox', { name: 'Select Invoice address' }).check();
  await page.getByRole('combobox', { name: 'Company to file under' }).fill('mars');
  await page.getByRole('option', { name: 'Marsvik Seafood' }).click();
  await page.getByLabel('Remember').check();
  await button(page, 'Assign 1').click();
  await page.locator('.toast', { hasText: 'Filed 1 email · learned 1 sender' }).waitFor();
  const cards = (): Promise<string[]> => page.locator('#inbMsgListCol [data-rowid] button.cut').allTextContents();
  await expect.poll(cards).toEqual(['Freight notice']);

  await page.getByRole('grid', { name: 'Buckets' }).getByTitle('Marsvik Seafood').click();
  deliver('Cy <cy@holding.example>', 'New order', new Date(Date.now() + 1000));
  await expect.poll(async () => (await cards()).sort(), patiently).toEqual(['Invoice address', 'New order', 'Opening hours']);
});

test('mail that comes while another screen is open lights the logo in two windows, and sounds once', async () => {
  deliver('old@marsvik.example', 'From before', new Date(Date.now() - 3_600_000));
  const first = await app.open();
  const second = await first.context().newPage();
  await second.goto(first.url());
  for (const page of [first, second]) {
    // Waits for the page's second half, which brings the sound.
    await page.evaluate(`_inboxFitHeight()`);
    await page.evaluate(`window.sounds = 0; window._playNotifySound = () => (window.sounds += 1); undefined`);
  }
  await connect();
  await expect.poll(stored, patiently).toBe(1);
  deliver('Dana <dana@marsvik.example>', 'Truck sensors');
  for (const page of [first, second]) {
    await button(page, '1 new email').waitFor();
    expect(await page.locator('#footerHome').getAttribute('class')).toContain('lit');
  }
  const sounds = async (): Promise<number> => Number(await first.evaluate('sounds')) + Number(await second.evaluate('sounds'));
  await expect.poll(sounds).toBe(1);

  await button(first, '1 new email').click();
  await first.frameLocator('#inboxMsgPane iframe').getByText('About Truck sensors.').waitFor();
  expect([await first.locator('#footerHome').getAttribute('class'), await sounds()]).toEqual(['brand', 1]);
});
