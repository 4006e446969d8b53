import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { _imapParseMessage } from '#mail/mailbox/server/mime/parse-message.ts';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';
import { startSmtp } from '#mail/mailbox/server/testing/smtp.ts';
import { startApp } from './kit/app.ts';
import { button } from './kit/go.ts';

test('replies are worked through by keyboard, and answers to a questionnaire outlast a restart', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zovira-certificate-'));
  writeFileSync(join(folder, 'cert.pem'), trustedCertificate().cert);
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const smtp = await startSmtp();
  await using app = await startApp({
    companies: 60,
    environment: { ZOVIRA_STAY: '1', NODE_EXTRA_CA_CERTS: join(folder, 'cert.pem') },
  });
  await app.request('/api/config', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ ...smtp.settings, userName: 'Elin Hale', signature: 'Elin, Quill' }),
  });
  const page = await app.open();
  await page.evaluate(`_zvRepliesOpen()`);
  const box = page.locator('#zvRLText');
  const first = await box.getAttribute('data-for');
  await box.fill('Thursday at nine suits us.');
  await page.locator('#zvRLList button.li').nth(1).click();
  await expect.poll(() => box.getAttribute('data-for')).not.toBe(first);
  const second = await box.getAttribute('data-for');
  await page.locator('#zvRLList button.li').nth(0).click();
  await expect.poll(() => box.inputValue()).toBe('Thursday at nine suits us.');
  await page.locator('#zvRLRead .rl-body').getByText(/\w/).first().waitFor();
  await box.press('Control+Enter');
  await expect.poll(() => smtp.deliveries.length).toBe(1);
  const sent = _imapParseMessage(smtp.deliveries[0]!.source);
  const { records } = (await (await app.request('/api/entity/email')).json()) as { records: { id: string; messageId?: string }[] };
  expect(sent.headers.get('in-reply-to')).toBe(records.find(({ id }) => id === first)?.messageId);
  expect(sent.html).toMatch(/Thursday at nine suits us\..*Elin, Quill.*<blockquote/s);
  await expect.poll(() => box.getAttribute('data-for')).toBe(second);

  const about = `{ id: 'q1', companyId: '', subject: 'Questions' }`;
  const ask = `_qaOpen('1. Where is the cold store?\\n2. Who signs?', '', ${about})`;
  await page.evaluate(ask);
  await page.locator('#qaAns0').fill('In Oslo');
  await button(page, 'Save').click();
  await page.locator('.toast-title', { hasText: 'Draft saved' }).waitFor();
  await app.restart();
  const again = await app.open();
  await again.evaluate(ask);
  await expect.poll(() => again.locator('#qaAns0').inputValue()).toBe('In Oslo');
});
