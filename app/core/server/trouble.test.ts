import { once } from 'node:events';
import { expect, test } from 'vitest';
import { behindSignIn, reasonOf } from './trouble.ts';

const fault = (code: string, syscall?: string): Error => Object.assign(new Error(`${code}: in no words for people`), { code, syscall });

const timedOut = AbortSignal.timeout(0);
await once(timedOut, 'abort');

test.each([
  [fault('ENOSPC', 'write'), 'the disk is full'],
  [fault('SQLITE_FULL'), 'the disk is full'],
  [fault('EROFS', 'open'), 'can’t be written to'],
  [fault('ENOENT', 'mkdir'), 'the disk of its folder is not there'],
  [fault('ENOENT', 'write'), 'the disk of its folder is not there'],
  [fault('ENOENT', 'open'), 'ENOENT: in no words for people'],
  [fault('SQLITE_IOERR_WRITE'), 'can’t be written to'],
  [fault('SQLITE_CORRUPT'), 'is damaged'],
  // A firewall refuses a connection with the same code as a disk refuses a file.
  [fault('EACCES', 'connect'), 'EACCES: in no words for people'],
  [new Error('The shelf is empty.'), 'The shelf is empty.'],
  [new DOMException('It took too long.', 'TimeoutError'), 'It took too long.'],
  [timedOut.reason, 'No answer in time'],
  [await new Response('<html>').json().catch((error: unknown) => error), 'The answer can’t be read'],
  [new TypeError('fetch failed', { cause: { hostname: 'mail.example' } }), 'No connection to mail.example'],
  [behindSignIn(), 'this network wants you to sign in first'],
  [new TypeError('fetch failed', { cause: { code: 'CERT_HAS_EXPIRED' } }), 'it is not valid today'],
  [fault('ERR_TLS_CERT_ALTNAME_INVALID'), 'a server of another name'],
  [Object.assign(fault('ESOCKET'), { originalCode: 'DEPTH_ZERO_SELF_SIGNED_CERT' }), 'nobody this app trusts vouches for it'],
  [Object.assign(fault('ENOTFOUND', 'getaddrinfo'), { hostname: 'imap.example' }), 'No connection to imap.example'],
])('%s reads as: %s', (error, sentence) => {
  expect(reasonOf(error)).toContain(sentence);
});
