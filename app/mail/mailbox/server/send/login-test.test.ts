import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:tls';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { credentialMask } from '#core/shared/config.ts';
import { testLogin } from '../../shared/sending.ts';
import { sending } from '../door.ts';
import { mailbox } from '../index.ts';
import { trustedCertificate } from '../testing/certificate.ts';
import { startMailbox } from '../testing/mailbox.ts';
import { startSmtp } from '../testing/smtp.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp([mailbox]);
});
afterAll(() => app.close());

test('typed settings are tried on both servers, and stored nowhere', async () => {
  const [smtp, mailbox] = await Promise.all([startSmtp(), startMailbox()]);
  const { smtpPort } = smtp.settings;
  const { imapPort } = mailbox.settings;
  const typed = {
    provider: 'custom',
    email: 'me@quill.example',
    appPassword: ' right',
    smtpHost: 'localhost',
    smtpPort,
    imapHost: 'localhost',
    imapPort,
  };
  expect(await app.api(testLogin, typed)).toMatchObject({ ok: true, smtpOk: true, imapOk: true, error: '' });
  expect(app.loadConfig().gmailAppPassword).toBeUndefined();
  expect(await app.api(testLogin, { ...typed, appPassword: 'wrong' })).toMatchObject({
    ok: false,
    smtp: { error: expect.stringMatching(/^The mail server refused the sign-in: 535/) },
    imap: { error: expect.stringMatching(/refused the IMAP login/) },
  });
  expect(await app.api(testLogin, { ...typed, smtpPort: 1 })).toMatchObject({ smtp: { error: 'No connection to localhost' } });
  const { provider, email, appPassword, ...servers } = typed;
  await app.saveConfig({ ...servers, emailProvider: provider, gmailEmail: email, gmailAppPassword: appPassword });
  for (const other of [{ smtpHost: '127.0.0.1' }, { email: 'you@quill.example' }]) {
    expect(await app.api(testLogin, { ...typed, ...other, appPassword: credentialMask })).toMatchObject({
      smtp: { ok: false, error: expect.stringContaining('Type the password again') },
    });
  }
  expect(await app.api(testLogin, { ...typed, appPassword: credentialMask, imapHost: '' })).toMatchObject({
    ok: false,
    smtpOk: true,
    imapOk: false,
  });
  await smtp.close();
  mailbox.close();
});

/** Gmail as it would answer: one reply for each thing that is said to it, the greeting first. */
const asUsual = ['220-hello\r\n220 ready', '250-me\r\n250 AUTH LOGIN', '334 VXNlcm5hbWU6', '334 UGFzc3dvcmQ6', '235 welcome'];
test.each([
  ['', asUsual],
  ['Unexpected greeting', ['554 go away']],
  ['EHLO failed', [asUsual[0]!, '500 what', '500 what']],
  ['AUTH LOGIN refused', [...asUsual.slice(0, 2), '504 no']],
  ['Username stage failed', [...asUsual.slice(0, 3), '501 no']],
  ['Authentication failed - check the email and app password', [...asUsual.slice(0, 4), '535-5.7.8 no\r\n535 no']],
  ['Auth failed (454)', [...asUsual.slice(0, 4), '454 later']],
  ['Connection closed unexpectedly', asUsual.slice(0, 3)],
])('a Gmail password is proved: "%s"', async (error, replies) => {
  const said: string[] = [];
  const server = createServer(trustedCertificate(), (socket) => {
    const left = [...replies];
    const reply = (): unknown => (left.length ? socket.write(`${left.shift()}\r\n`) : socket.end());
    socket
      .on('error', () => {})
      .on('data', (data) => {
        said.push(data.toString().trim());
        reply();
      });
    reply();
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  await app.saveConfig({ gmailSmtpUrl: `smtps://localhost:${(server.address() as AddressInfo).port}` });
  expect(await app.use(sending)._smtpTestGmail('me@gmail.com', 'pässword')).toEqual({ ok: !error, error });
  if (!error)
    expect(said.slice(0, 4)).toEqual([
      'EHLO localhost',
      'AUTH LOGIN',
      ...['me@gmail.com', 'pässword'].map((text) => Buffer.from(text).toString('base64')),
    ]);
  server.close();
});
