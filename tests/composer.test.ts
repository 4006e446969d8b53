import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { ImapFlow } from 'imapflow';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { _imapParseMessage } from '#mail/mailbox/server/mime/parse-message.ts';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startMailbox, type TestMailbox } from '#mail/mailbox/server/testing/mailbox.ts';
import { startSmtp, type TestSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import { type RunningApp, startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';
const folder = mkdtempSync(join(tmpdir(), 'zovira-composer-'));
let app: RunningApp;
let smtp: TestSmtp;
let mailbox: TestMailbox;
let page: Page;

const post = (path: string, body: object): Promise<Response> => app.request(path, { method: 'POST', body: JSON.stringify(body) });
const drafts = async (): Promise<{ id: string }[]> => (await (await app.request('/api/auto-drafts')).json()).drafts;

beforeAll(async () => {
  writeFileSync(join(folder, 'cert.pem'), trustedCertificate().cert);
  [smtp, mailbox] = await Promise.all([startSmtp(), startMailbox()]);
  app = await startApp({ environment: { ZOVIRA_STAY: '1', NODE_EXTRA_CA_CERTS: join(folder, 'cert.pem') } });
  const signing = { userName: 'Elin Hale', signature: 'Elin of Quill', orgLogo: `data:image/png;base64,${pixel}` };
  await post('/api/config', { ...smtp.settings, ...mailbox.settings, ...signing });
  await post('/api/entity/company', { record: { id: 'c1', companyName: 'Marsvik Seafood', companyUrl: 'marsvik.example' } });
  await post('/api/entity/contact', { record: { firstName: 'Dana', lastName: 'Castell', email: 'dana@marsvik.example', companyId: 'c1' } });
  await post('/api/entity/contact', { record: { firstName: 'Otto', email: 'otto@elsewhere.example', status: 'opt-out' } });
  page = await app.open();
});

afterAll(async () => {
  await app[Symbol.asyncDispose]();
  await smtp.close();
  mailbox.close();
  rmSync(folder, { recursive: true });
});

let received = 0;

/** A mail from Dana comes, and is opened in the inbox. */
async function receive(subject: string, html: string, headers: string[] = []): Promise<string> {
  const id = `<in-${++received}@marsvik.example>`;
  const head = ['From: Dana Castell <dana@marsvik.example>', 'To: me@quill.example', 'Cc: tom@marsvik.example', `Subject: ${subject}`];
  const more = [`Message-ID: ${id}`, `Date: ${new Date().toUTCString()}`, 'Content-Type: text/html; charset=utf-8', ...headers];
  mailbox.deliver([...head, ...more, '', html].join('\r\n'));
  const stored = async (): Promise<string | undefined> => {
    await post('/api/inbox/sync', {});
    const { records } = (await (await app.request('/api/entity/email')).json()) as { records: { id: string; messageId: string }[] };
    return records.find(({ messageId }) => id.includes(messageId))?.id;
  };
  await expect.poll(stored).toBeDefined();
  await page.evaluate(`_inboxShowMessage(${JSON.stringify(await stored())})`);
  return id;
}

async function answer(how: RegExp): Promise<void> {
  await button(page, how).press('Enter');
  await page.locator('#inbCmpBody2 [data-zvquote]').waitFor();
}

async function send(): Promise<ReturnType<typeof _imapParseMessage> & { envelope: string[]; source: string }> {
  const before = smtp.deliveries.length;
  await page.keyboard.press('Control+Enter');
  const sent = page.locator('.composer').waitFor({ state: 'detached' });
  await sent.catch(async () => expect.fail(`It was not sent: ${await page.locator('#inbCmpStatus2').textContent()}`));
  const { source, to } = smtp.deliveries[before]!;
  return { ..._imapParseMessage(source), envelope: to, source: source.toString() };
}

async function sentFolder(): Promise<string[]> {
  const auth = { user: 'me@quill.example', pass: 'right' };
  const client = new ImapFlow({ host: 'localhost', port: Number(mailbox.settings.imapPort), secure: true, auth, logger: false });
  await client.connect();
  const { exists } = await client.mailboxOpen('Sent');
  const messages = exists ? await client.fetchAll('1:*', { envelope: true }) : [];
  await client.logout();
  return messages.map(({ envelope }) => `${envelope?.subject} ${envelope?.inReplyTo ?? ''}`.trim());
}

test('reply, reply to all and forward by keyboard: each is threaded, lies in Sent and marks what it answers', async () => {
  const id = await receive('Sensors', '<p>When do the sensors come?</p>');
  await answer(/^Reply$/);
  // Nobody can write in the quote: what is typed after a press on it is still theirs.
  await page.locator('#inbCmpBody2 [data-zvquote]').click();
  await page.keyboard.type('On Tuesday.');
  expect(await send()).toMatchObject({ envelope: ['dana@marsvik.example'], html: expect.stringContaining('On Tuesday.') });
  await answer(/^Reply all$/i);
  await page.keyboard.type('Tom too.');
  expect((await send()).envelope).toEqual(['dana@marsvik.example', 'tom@marsvik.example']);
  await answer(/^Forward$/);
  await page.keyboard.type('idris@quill.example');
  expect(await send()).toMatchObject({ envelope: ['idris@quill.example'], html: expect.stringContaining('When do the sensors come?') });

  await expect.poll(async () => (await sentFolder()).toSorted()).toEqual(['Fwd: Sensors', `Re: Sensors ${id}`, `Re: Sensors ${id}`]);
  const marks = async (): Promise<object[]> => (await (await app.request('/api/entity/email')).json()).records;
  await expect.poll(marks).toContainEqual(expect.objectContaining({ subject: 'Sensors', replied: true, forwarded: true }));
  expect(await drafts()).toEqual([]);
});

test.each([
  ['threaded', /^Threaded: your note, your signature/, /My answer.*Elin of Quill.*Conversation history.*First words.*Threaded by zovira/s],
  [
    'messages',
    /^Messages: your note goes out as the top bubble/,
    /^(?!.*Elin of Quill).*data-zvnote.*My answer.*First words.*People on this email/s,
  ],
  ['raw', /^Raw: an ordinary reply/, /^(?!.*zovira<).*My answer.*Dana Castell wrote:.*<blockquote.*First words/s],
])('a reply in the style %s arrives as the line under Send said, and its history does not double', async (style, hint, look) => {
  await receive(`About ${style}`, '<p>First words here.</p>');
  await answer(/^Reply$/);
  await page.getByLabel('Reply style').selectOption(style);
  await page.locator('#inbCmpBody2').press('Control+Home');
  await page.keyboard.type('My answer here.');
  expect(await page.locator('#inbCmpStatus2').textContent()).toMatch(hint);
  const first = await send();
  expect(first.html).toMatch(look);
  expect(first.body).toMatch(/^My answer here/);

  // A mail's date has no parts of a second, and the answer must be the later one.
  await setTimeout(1000);
  const quoted = `<p>Second words here.</p><div>On Mar 2, 2026 at 9:00, Elin Hale &lt;me@quill.example&gt; wrote:</div><blockquote>${first.html}</blockquote>`;
  const answered = /^Message-ID:\s*(\S+)/im.exec(first.source)?.[1];
  await receive(`Re: About ${style}`, quoted, [`In-Reply-To: ${answered}`, `References: ${answered}`]);
  await answer(/^Reply$/);
  await page.keyboard.type('Again.');
  const { html } = await send();
  const times = ['First words', 'My answer', 'Second words', 'People on this email'].map((words) => html.split(words).length - 1);
  expect(times).toEqual(style === 'raw' ? [0, 0, 1, 0] : [1, 1, 1, 1]);
});

test('a half-written reply survives another composer, a closed window and a restart, and leaves the drafts once sent', async () => {
  const id = await receive('Drawings', '<p>Send the drawings, please.</p>');
  await answer(/^Reply$/);
  await page.keyboard.type('Half');
  await page.getByLabel('Cc', { exact: true }).fill('ruth@marsvik.example');
  await page
    .locator('.composer input[type=file]')
    .setInputFiles({ name: 'room.txt', mimeType: 'text/plain', buffer: Buffer.from('Four probes') });
  await page.locator('#inbCmpAtts').getByText('room.txt').waitFor();
  await page.evaluate(`_mailCompose({ to: 'other@elsewhere.example' })`);
  const [draft] = await drafts();

  const [own] = await Promise.all([page.context().waitForEvent('page'), page.evaluate('_inboxComposeNew()')]);
  await own.locator('.composer').waitFor();
  await own.evaluate(`_inboxOpenDraft('${draft?.id}')`);
  await own.locator('#inbCmpBody2').press('Control+Home');
  await own.keyboard.type('More than ');
  // The window for new mail is used again, and leads back to what stood in it.
  await page.evaluate('_inboxComposeNew()');
  await own.getByRole('button', { name: 'Open it' }).click();
  await own.locator('#inbCmpBody2').getByText('More than Half').waitFor();
  const address = new URL(own.url()).search;
  await own.close({ runBeforeUnload: true });
  await expect.poll(drafts).toMatchObject([{ body: expect.stringMatching(/^More than Half/) }]);

  await app.restart();
  // The shell opens the window again by its address.
  const again = await app.open(undefined, address);
  await again.getByRole('button', { name: 'Open it' }).click();
  await again.locator('#inbCmpBody2').getByText('More than Half').waitFor();
  await again.close();
  page = await app.open();
  await page.evaluate(`_inboxOpenDraft('${draft?.id}')`);
  const mail = await send();
  expect(mail).toMatchObject({
    envelope: ['dana@marsvik.example', 'ruth@marsvik.example'],
    html: expect.stringContaining('Send the drawings'),
  });
  expect(mail.attachments).toContainEqual(expect.objectContaining({ name: 'room.txt', b64: btoa('Four probes') }));
  expect([mail.source.includes(`In-Reply-To: ${id}`), await drafts()]).toEqual([true, []]);
});

test('a blind copy who opted out raises the question; a refused send keeps everything; pictures go inline and scripts don’t go', async () => {
  await page.evaluate(`_mailCompose({ to: 'nobody@marsvik.example', subject: 'Look' })`);
  await page.evaluate(async (bytes) => {
    const paste = (fill: (data: DataTransfer) => unknown): void => {
      const clipboardData = new DataTransfer();
      fill(clipboardData);
      document.activeElement?.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    };
    paste((data) => data.setData('text/html', '<b onclick="steal()">Pasted</b><script>steal()</script>'));
    paste((data) =>
      data.items.add(new File([Uint8Array.from(atob(bytes), (byte) => byte.charCodeAt(0))], 'shot.png', { type: 'image/png' })),
    );
  }, pixel);
  await page.getByAltText('shot').waitFor();
  await page.locator('.composer').getByRole('button', { name: 'Insert' }).click();
  await page.getByRole('menuitem', { name: 'Signature' }).click();
  await page.locator('#inbCmpBody2 [data-zv-sig]').waitFor();

  await button(page, 'Bcc').click();
  await page.keyboard.type('otto@elsewhere.example');
  await page.keyboard.press('Control+Enter');
  await page.getByRole('dialog', { name: 'Opted out: otto@elsewhere.example' }).getByRole('button', { name: 'Cancel' }).click();
  await page.getByLabel('Bcc', { exact: true }).fill('');
  await page.locator('#inbCmpSend2').click();
  await page
    .locator('#inbCmpStatus2')
    .getByText(/refused/)
    .waitFor();

  await page.getByLabel('To', { exact: true }).fill('dana@marsvik.example');
  const { html, attachments, source } = await send();
  expect([html.match(/src="cid:/g)?.length, attachments.length, source.includes('steal')]).toEqual([2, 1, false]);
  expect(html).toMatch(/Pasted.*Elin of Quill/s);
});

test('a template built from blocks arrives with her name in it, and its follow-ups outlast a closed draft and its window', async () => {
  await page.evaluate(`goPanel('followup-library')`);
  await button(page, 'New template').click();
  await page.getByLabel('Name', { exact: true }).fill('Invitation');
  await page.getByLabel('Subject', { exact: true }).fill('For you, {{FirstName}}');
  await button(page, 'Build from blocks').click();
  await page.locator('#ebPresets').getByRole('button', { name: 'Invite' }).click();
  await page.locator('#fuPreview').getByText('Hello Alex,').waitFor();
  await button(page, 'Save').click();
  await page.locator('#followupsList').getByText('Invitation').waitFor();

  await page.evaluate(`_openEntityPage('company', 'c1').then(() => _openEntityEngageModal('email', ['dana@marsvik.example']))`);
  await page.locator('#engTemplate').selectOption({ label: 'Invitation' });
  await page.locator('#engOneoffPreview').getByText('Hello Dana,').waitFor();
  await page.locator('#engAddFuBtn').click();
  await page.locator('.eng-fu-subject').fill('Did it fit?');
  await page.locator('.eng-fu-body').fill('Write if it did not.');
  await page.locator('#engSendBtn').click();
  await page.locator('#inbCmpBody2').getByText('Hello Dana,').waitFor();
  await page.evaluate('_inboxComposeClose()');
  await page.reload();
  await button(page, /Find anything/).waitFor();
  await page.evaluate(`_inboxOpenDraft('${(await drafts())[0]?.id}')`);
  const mail = await send();
  expect(mail.source).toContain('Subject: For you, Dana');
  expect(mail.html).toMatch(/You’re invited.*Hello Dana,.*Elin of Quill/s);
  const scheduled = async (): Promise<unknown> => (await (await app.request('/api/entity/scheduled_email')).json()).records;
  await expect.poll(scheduled).toMatchObject([{ inlineSubject: 'Did it fit?' }]);
});
