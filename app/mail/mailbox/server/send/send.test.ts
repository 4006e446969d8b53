import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Email } from '../../shared/message.ts';
import { sendEmail } from '../../shared/sending.ts';
import { syncRoute } from '../../shared/sync.ts';
import { mailFiles } from '../door.ts';
import { mailbox } from '../index.ts';
import { startMailbox } from '../testing/mailbox.ts';
import { startSmtp, type TestSmtp } from '../testing/smtp.ts';

let app: TestApp;
let smtp: TestSmtp;
beforeEach(async () => {
  [app, smtp] = await Promise.all([startTestApp([mailbox]), startSmtp()]);
  await app.saveConfig({ ...smtp.settings, userName: 'Berg, "Jörg"' });
});
afterEach(async () => {
  await app.close();
  await smtp.close();
});

const base64 = (text: string | Buffer): string => Buffer.from(text).toString('base64');
/** More than one piece, its base64 in lines as some programs give it. */
const plan = Buffer.alloc(300_001, 'Größe');
const inLines = (content: Buffer): string => base64(content).replace(/.{76}/g, '$&\r\n');
const picture = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0xfb, 0xff, 0]);

test('a message with a picture, a file and a reply header reads at the other end as it was written', async () => {
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyUrl: 'harlow.example' });
  await app.store.put('contact', { id: 'p1', email: 'Ann@Harlow.example', companyId: 'c1' });
  const letter = {
    purpose: 'personal' as const,
    subject: `Größe und Preis — ${'ein langes Angebot '.repeat(8).trim()}`,
    text: `Grüße aus Köln = schön\n\n.\n.. ${'lang '.repeat(60)}`,
    html: `<p>Grüße</p><img src="data:image/png;base64,${base64(picture)}">`,
  };
  const answer = await app.api(sendEmail, {
    ...letter,
    to: '"Lee, Ann" <ann@harlow.example>, ben@harlow.example',
    bcc: 'boss@quill.example',
    attachments: [{ name: 'Übersicht "Größe".pdf', mime: 'application/pdf\r\nX-Evil: 1', data: inLines(plan) }],
    inReplyTo: 'question@harlow.example',
    references: '<first@harlow.example>',
  });
  expect(answer).toEqual({ ok: true, via: 'smtp', filed: true });

  const [{ from, to, source }] = smtp.deliveries as [(typeof smtp.deliveries)[0]];
  expect({ from, to }).toEqual({ from: 'me@quill.example', to: ['ann@harlow.example', 'ben@harlow.example', 'boss@quill.example'] });
  const lines = source.toString('latin1').split('\r\n');
  expect(lines.filter((line) => /^(?:bcc|x-evil)/i.test(line) || line.length > 78 || /[^\t -~]/.test(line))).toEqual([]);

  // A real mailbox takes the message in, and what it gives out again is what was written.
  const mailbox = await startMailbox('ann@harlow.example');
  mailbox.deliver(source);
  await app.saveConfig({ ...mailbox.settings });
  await app.api(syncRoute, {});
  mailbox.close();
  const [read] = app.store.getAll('email');
  expect(read).toMatchObject({
    from: '"Berg, Jörg" <me@quill.example>',
    fromName: 'Jörg Berg',
    to: expect.stringContaining('Lee, Ann'),
    subject: letter.subject,
    body: letter.text.trim(),
    inReplyTo: '<question@harlow.example>',
    references: '<first@harlow.example> <question@harlow.example>',
    html: expect.stringMatching(/<img src="cid:zvimg1\.\w+@zovira">/),
  });
  expect(read!.attachments).toMatchObject([
    { name: 'inline-1.png', inline: true, b64: base64(picture) },
    { name: 'Übersicht Größe.pdf', b64: base64(plan) },
  ]);

  const [sent] = app.store.getAll('email_send');
  expect(sent).toMatchObject({
    status: 'sent',
    via: 'smtp',
    accountEmail: 'me@quill.example',
    companyId: 'c1',
    contactId: 'p1',
    messageId: read!.messageId,
  });
  expect(Buffer.concat([...app.use(mailFiles).read(sent!, 0)!]).equals(plan)).toBe(true);
});

const letter = { purpose: 'personal' as const, to: 'ann@harlow.example', subject: 'Hello', text: 'Hello' };

test('the Sent folder keeps a copy, which names also who got the mail unseen', async () => {
  const mailbox = await startMailbox();
  onTestFinished(() => mailbox.close());
  await app.saveConfig({ imapHost: 'localhost', imapPort: mailbox.settings.imapPort! });
  await app.api(sendEmail, { ...letter, bcc: 'boss@quill.example' });
  const copies = async (): Promise<Email[]> => (await app.api(syncRoute, {})) && app.store.getAll('email');
  await expect.poll(copies).toMatchObject([{ dir: 'out', imapMailbox: 'Sent', bcc: 'boss@quill.example' }]);
});

test('a mail written in HTML has its text too, whole and with the addresses of its links', async () => {
  const long = 'word '.repeat(2000).trim();
  const html = `<p>Hi Ann,</p><p>here is <a href="https://quill.example/?a=1&amp;b=2">our <b>offer</b></a>.</p><p>${long}</p>Ann<div>Quill</div>`;
  await app.api(sendEmail, { purpose: 'personal', to: 'ann@harlow.example', subject: 'Offer', html });
  const source = String(smtp.deliveries[0]?.source).replaceAll('=\r\n', '').replaceAll('=3D', '=').replaceAll('\r\n', '\n');
  // Outlook would draw it in Times.
  expect(source).toContain('<body style="font-family:');
  expect(/Content-Type: text\/plain.*?\n\n(.*?)\n--/s.exec(source)?.[1]).toBe(
    `Hi Ann,\n\nhere is our offer (https://quill.example/?a=1&b=2).\n\n${long}\n\nAnn\nQuill`,
  );
});

test('what was refused is said, and a mail that went to some is not sent again', async () => {
  expect(await app.api(sendEmail, { ...letter, to: 'nobody@harlow.example' })).toEqual({
    ok: false,
    error: 'The mail server refused the message: 550 5.1.1 No such user',
  });
  expect(await app.api(sendEmail, { ...letter, to: [] })).toEqual({ ok: false, error: 'No recipients' });
  const files = [{ name: 'film.mov', data: base64(Buffer.alloc(6 * 1024 * 1024)) }];
  expect(await app.api(sendEmail, { ...letter, cc: 'nobody@harlow.example', attachments: files })).toEqual({
    ok: true,
    via: 'smtp',
    warning: expect.stringMatching(/^One attachment was left out.*nobody@harlow\.example: 550/),
  });
  expect(smtp.deliveries).toHaveLength(1);
  expect(app.store.getAll('email_send')).toHaveLength(1);
  await app.saveConfig({ gmailAppPassword: 'wrong' });
  expect(await app.api(sendEmail, letter)).toEqual({
    ok: false,
    isShut: true,
    error: expect.stringMatching(/^The mail server refused the sign-in: 535 5\.7\.8/),
  });
});

test('what is written to a partner and one customer is filed with the customer, from the partner’s page too', async () => {
  await app.store.put('company', { id: 'c1', companyName: 'Harlow', companyUrl: 'harlow.example' });
  await app.store.put('partner', { id: 'p1', name: 'Corvane', url: 'corvane.example' });
  const filed = async (to: string, companyId?: string): Promise<string | undefined> => {
    await app.api(sendEmail, { ...letter, to, ...(companyId && { companyId }) });
    return app.store.getAll('email_send').at(-1)?.companyId;
  };
  const both = 'pia@corvane.example, ann@harlow.example';
  expect([await filed(both, 'p1'), await filed(both), await filed('pia@corvane.example', 'p1')]).toEqual(['c1', 'c1', 'p1']);
  expect(await filed(both, 'another')).toBe('another');
});

test('a mail to oneself with copies to a customer is that customer’s, seen or unseen', async () => {
  await app.store.put('company', { id: 'harlow', companyName: 'Harlow', companyUrl: 'harlow.example' });
  for (const line of ['cc', 'bcc']) await app.api(sendEmail, { ...letter, to: 'me@quill.example', [line]: 'Ann Lee <ann@harlow.example>' });
  const ofHarlow = { email: 'ann@harlow.example', companyId: 'harlow' };
  expect(app.store.getAll('email_send')).toMatchObject([ofHarlow, ofHarlow]);
});

test('a password never crosses a line that anybody can read', async () => {
  const open = await startSmtp('me@quill.example', { secure: false, disabledCommands: ['STARTTLS'], allowInsecureAuth: true });
  const { smtpPort } = open.settings;
  // Of own servers the port tells how the connection begins; of a known provider its address does.
  await app.saveConfig({ emailProvider: 'gmail', gmailSmtpUrl: `smtp://localhost:${smtpPort}` });
  expect(await app.api(sendEmail, letter)).toEqual({ ok: false, error: expect.stringMatching(/no encrypted connection/) });
  expect(open.passwords).toEqual([]);
  await open.close();

  const upgraded = await startSmtp('me@quill.example', { secure: false });
  await app.saveConfig({ gmailSmtpUrl: `smtp://localhost:${upgraded.settings.smtpPort}` });
  expect(await app.api(sendEmail, letter)).toMatchObject({ ok: true });
  expect(upgraded.deliveries).toHaveLength(1);
  await upgraded.close();
});
