import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startMailbox } from '#mail/mailbox/server/testing/mailbox.ts';
import { startSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import { startMicrosoft } from '../services/stand-ins/microsoft.ts';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('a new install asks for the line of work and leads through the setup, up to a mailbox whose first message arrives', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-certificate-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, 'cert.pem'), trustedCertificate().cert);
  const [smtp, mailbox] = await Promise.all([startSmtp(), startMailbox()]);
  await using app = await startApp({
    greets: true,
    environment: { ZOVIRA_STAY: '1', NODE_EXTRA_CA_CERTS: join(folder, 'cert.pem') },
  });
  // Where no organization can be reached, nobody is asked for a company's code.
  await app.request('/api/config', { method: 'POST', body: '{"organizationUrl":"http://127.0.0.1:9"}' });
  const config = async (): Promise<object> => (await (await app.request('/api/config')).json()) as object;

  const page = await app.open();
  await page.getByText('I just installed zovira. Walk me through setting it up.').waitFor();
  expect(await config()).toMatchObject({ tourSeen: true });

  const organization = page.getByRole('dialog', { name: 'Your company' });
  await organization.getByRole('button', { name: 'Join' }).click();
  await organization.getByText('Enter the code from your invitation.').waitFor();
  await organization.getByRole('button', { name: 'Go on without a code' }).click();
  const setup = page.getByRole('dialog', { name: 'Welcome to zovira' });
  await setup.getByRole('button', { name: /Sales team/ }).click();
  await setup.getByRole('button', { name: 'Set up Sales team' }).click();
  await setup.getByRole('button', { name: 'Start working' }).click();
  expect(await config()).toMatchObject({ setupPackChosen: 'sales' });
  await button(page, 'Competitors').waitFor();

  // The assistant's answer leads there, without an AI that could have written it.
  await button(page, 'Connect your mailbox').click();
  const stage = page.locator('#zvStartStage');
  const type = (label: string, text: unknown, at = 0): Promise<void> => stage.getByLabel(label, { exact: true }).nth(at).fill(String(text));
  const press = (name: string | RegExp): Promise<void> => stage.locator('.wiz-card').getByRole('button', { name }).click();
  await press(/^Another mailbox/);
  await type('Address', 'me@quill.example');
  await type('Password', 'wrong');
  await type('Sending: SMTP host', 'localhost');
  await type('Its port', smtp.settings.smtpPort);
  await type('Receiving: IMAP host', 'localhost');
  await type('Its port', mailbox.settings.imapPort, 1);
  await press('Continue');
  await stage.getByText('Username and Password not accepted').waitFor();
  expect(await stage.getByRole('button', { name: 'Continue' }).count()).toBe(0);

  await press('Back');
  await type('Password', 'right');
  await press('Continue');
  await stage.getByText('It works.').nth(1).waitFor();
  await press('Continue');
  await type('News for you go to', 'me@');
  await press('Continue');
  await stage.getByText('The address does not look like an email address.').waitFor();
  await type('News for you go to', '');
  await press('Continue');
  await press('Connect it');
  await stage.getByText('Waiting for it to arrive…').waitFor();
  expect(smtp.deliveries).toMatchObject([{ to: ['me@quill.example'] }]);
  mailbox.deliver(smtp.deliveries[0]!.source);
  await stage.getByText('It arrived — the inbox reads this mailbox.').waitFor();
  expect(await config()).toMatchObject({ gmailEmail: 'me@quill.example', userEmail: 'me@quill.example' });
  await smtp.close();
  mailbox.close();
});

test('an Outlook mailbox is connected by signing in, without a check of its own', async () => {
  const microsoft = await startMicrosoft();
  const dataDir = mkdtempSync(join(tmpdir(), 'zovira-outlook-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  const settings = { ...microsoft.settings, outlookClientId: 'client', tourSeen: true, setupPackSkipped: true };
  writeFileSync(join(dataDir, 'zovira.config.json'), JSON.stringify(settings));
  await using app = await startApp({ dataDir });
  const page = await app.open();
  await button(page, 'Connect').click();
  const card = page.locator('#zvStartStage .wiz-card');
  const press = (name: string | RegExp): Promise<void> => card.getByRole('button', { name }).click();
  await press(/^Outlook/);
  await press('Continue');
  await card.getByText('Sign in with Microsoft first').waitFor();
  const [signIn] = await Promise.all([page.waitForEvent('popup'), press('Sign in with Microsoft')]);
  await signIn.getByText('Microsoft is connected').or(signIn.getByText('Outlook is connected')).waitFor();
  await card.getByText('Signed in as me@quill.example').waitFor();
  for (let step = 1; step < 4; step += 1) await press('Continue');
  await press('Connect it');
  await card.getByText('Waiting for it to arrive…').waitFor();
  // Another mailbox that is added later answers its own mail.
  expect(await (await app.request('/api/config')).json()).toMatchObject({ sendMethod: 'auto' });
  const [{ subject = '' } = {}] = microsoft.sent as { subject?: string }[];
  expect(subject).toMatch(/^zovira test /);
  const heads = ['From: me@quill.example', 'To: me@quill.example', `Subject: ${subject}`, 'Message-ID: <test@quill.example>'];
  const source = [...heads, `Date: ${new Date().toUTCString()}`, '', 'It arrived.'].join('\r\n');
  microsoft.put({ id: 'arrived', source });
  await card.getByText('It arrived — the inbox reads this mailbox.').waitFor();

  // A sign-in that has lapsed is told of, and made anew.
  await app.request('/api/config', { method: 'POST', body: '{"mailTrouble":{"me@quill.example":"The sign-in has expired."}}' });
  await page.evaluate(`_zvsWizOpen('connect_mail')`);
  await card.getByText('Your mail can’t be read: The sign-in has expired.').waitFor();
  await press('Sign in again');
  await card.getByText('Signed in as me@quill.example').waitFor();
  await microsoft.close();
});

test('a second window leaves the guide to the main one, and the snapshot that a backup names brings the book back', async () => {
  await using app = await startApp({ greets: true });
  const post = async (path: string, body: BodyInit): Promise<unknown> => (await app.request(path, { method: 'POST', body })).json();
  const config = async (): Promise<Record<string, unknown>> => (await (await app.request('/api/config')).json()) as Record<string, unknown>;
  const beside = await app.open({ viewport: { width: 900, height: 700 } }, '?zvwin=companies');
  await beside.getByText('No companies yet').waitFor();
  // The guide opens within a second where it does at all.
  await beside.waitForTimeout(2000);
  expect(await beside.getByText('Walk me through setting it up').count()).toBe(0);
  expect((await config()).tourSeen).toBeUndefined();

  await post('/api/config', '{"tourSeen":true,"setupPackSkipped":true}');
  await post('/api/entity/company', '{"record":{"id":"kept","companyName":"Marsvik Seafood"}}');
  const page = await app.open();
  await page.evaluate(`_zvsWizOpen('backup')`);
  const card = page.locator('#zvStartStage .wiz-card');
  for (const name of ['Continue', 'Continue', 'Turn backups on']) await card.getByRole('button', { name }).click();
  const [, path = ''] = /written: (.+)\.$/.exec((await card.getByText('A snapshot is written:').textContent()) ?? '') ?? [];
  await post('/api/entity/company', '{"record":{"id":"kept","companyName":"Overwritten"}}');
  expect(await post('/api/backup/restore?includeConfig=false', new Blob([readFileSync(path)]))).toMatchObject({ staged: true });
  await app.restart();
  expect(await (await app.request('/api/entity/company')).text()).toContain('Marsvik Seafood');
});
