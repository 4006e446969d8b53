import { createServer, type AddressInfo } from 'node:net';
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { connect } from './connection.ts';
import { _smtpWhy } from '../send/refusal.ts';
import { _imapFailMsg, reasonOf } from './refusal.ts';

test('a server that takes the call and says nothing is given up, in words', async () => {
  const silent = createServer((socket) => void socket.on('error', () => {}).resume()).listen(0, '127.0.0.1');
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  const options = { host: '127.0.0.1', port, secure: true, user: 'me@quill.example', pass: 'right' };
  const why = await connect(options, { connectionTimeout: 50 }).catch(reasonOf);
  expect(why).toBe('The mail server did not answer in time');
  silent.close();
});

test('a port on which nobody listens is told by the name of the server', async () => {
  const options = { host: 'localhost', port: 1, secure: true, user: 'me@quill.example', pass: 'right' };
  expect(await connect(options).catch(reasonOf)).toBe('No connection to localhost');
});

test('whose provider lets no mail program in at first reads how to change that', () => {
  const said = [
    _imapFailMsg('Authentication failed', 'imap.web.de'),
    _smtpWhy('535', 'Authentication credentials invalid', 'mail.gmx.net'),
  ];
  for (const sentence of said) expect(sentence).toContain('switch on POP3 and IMAP');
  expect(_imapFailMsg('Authentication failed', 'imap.quill.example')).not.toContain('POP3');
});
