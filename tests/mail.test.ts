import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startMailbox } from '#mail/mailbox/server/testing/mailbox.ts';
import { startSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

const mail = [
  'From: Dana Castell <dana@marsvik.example>',
  'To: me@quill.example',
  'Subject: Drawings for the cold room',
  'Message-ID: <drawings@marsvik.example>',
  `Date: ${new Date().toUTCString()}`,
  'MIME-Version: 1.0',
  'Content-Type: multipart/mixed; boundary=part',
  '\r\n--part\r\nContent-Type: text/plain\r\n\r\nThe drawings are attached.',
  '--part\r\nContent-Type: text/plain\r\nContent-Disposition: attachment; filename=room-2.txt\r\n\r\nFour probes',
  '--part--\r\n',
].join('\r\n');

test('a person connects a mailbox and sends a first message; mail that comes stands on the company’s page, with its file', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-certificate-'));
  const certificate = join(folder, 'cert.pem');
  writeFileSync(certificate, trustedCertificate().cert);
  const [smtp, mailbox] = await Promise.all([startSmtp(), startMailbox()]);
  await using app = await startApp({ environment: { ZOVIRA_STAY: '1', NODE_EXTRA_CA_CERTS: certificate } });
  const page = await app.open();
  await page.keyboard.press('Control+,');
  await page.getByRole('tab', { name: 'Integrations' }).click();

  await page.getByRole('button', { name: 'Gmail or another mailbox' }).click();
  const type = (label: string, text: unknown): Promise<void> => page.getByLabel(label, { exact: true }).fill(String(text));
  await type('Address', 'me@quill.example');
  await type('App password', ' right ');
  await page.getByText('Servers and sending').click();
  await page.getByLabel('Provider').selectOption('custom');
  await type('SMTP server', 'localhost');
  await type('SMTP port', 1);
  await type('IMAP server', 'localhost');
  await type('IMAP port', mailbox.settings.imapPort);
  const press = (name: string): Promise<void> => page.getByRole('button', { name }).first().click();
  const says = page.locator('#cfgEmailStatus');
  await press('Test the sign-in');
  await expect.poll(() => says.textContent()).toBe('✗ Send failed  ·  ✓ Receive (IMAP) OK');
  await type('SMTP port', smtp.settings.smtpPort);
  await press('Test the sign-in');
  await expect.poll(() => says.textContent()).toBe('✓ Send + receive both working');

  await press('Save');
  await expect.poll(() => says.textContent()).toBe('✓ Connected. Your mail is being read.');
  await expect.poll(() => page.locator('#zvMailConnectedText').textContent()).toContain('me@quill.example');
  await press('Send a test message');
  await expect.poll(() => says.textContent()).toBe('✓ Test sent via smtp');
  expect(smtp.deliveries).toMatchObject([{ from: 'me@quill.example', to: ['me@quill.example'] }]);

  await button(page, 'Companies').click();
  await button(page, 'New company').click();
  await page.getByRole('textbox', { name: 'Company', exact: true }).fill('Marsvik Seafood');
  await page.getByRole('textbox', { name: 'Website', exact: true }).fill('marsvik.example');
  await page.keyboard.press('Enter');
  await page.getByText('Nothing has happened here yet.').waitFor();
  mailbox.deliver(mail);
  await button(page, /^Drawings for the cold room/).click();
  await page.getByText('The drawings are attached.').filter({ visible: true }).first().waitFor();
  await page.getByText('room-2.txt').filter({ visible: true }).last().click();
  await page.getByRole('dialog').getByText('Four probes').waitFor();

  await smtp.close();
  mailbox.close();
  rmSync(folder, { recursive: true });
});
