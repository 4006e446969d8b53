import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { SMTPServer } from 'smtp-server';
import { expect, onTestFinished, test } from 'vitest';
import { makeSendMail } from './mail.ts';

test('the mail server gets the password as it was written, and one that can’t be read is not told to the log', async () => {
  const logins: unknown[] = [];
  const server = new SMTPServer({
    hideSTARTTLS: true,
    allowInsecureAuth: true,
    onAuth({ username, password }, _, answer) {
      logins.push([username, password]);
      answer(null, { user: username });
    },
    onData: (stream, _, done) => void stream.resume().on('end', () => done()),
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const host = `127.0.0.1:${(server.server.address() as AddressInfo).port}`;
  for (const login of ['cloud:pa#s/s?', 'zones@acme.example:a@b:c%', 'cloud:p%40ss'])
    await makeSendMail(`smtp://${login}@${host}`, 'zones@acme.example')({ to: 'ann@quill.example', text: 'Hello' });
  expect(logins).toEqual([
    ['cloud', 'pa#s/s?'],
    ['zones@acme.example', 'a@b:c%'],
    ['cloud', 'p@ss'],
  ]);
  expect(() => makeSendMail('cloud:secret@mail.example', '')).toThrow(
    /^ZOVIRA_CLOUD_SMTP can’t be read\. Write it as smtps:\/\/user:password@host\.$/,
  );
});
