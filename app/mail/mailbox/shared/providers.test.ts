import { expect, test } from 'vitest';
import type { Config } from '#core/shared/config.ts';
import { mailServer, plainPassword } from './providers.ts';

test.each<[Config, string | null]>([
  [{ gmailEmail: 'me@harlow.example' }, 'imap.gmail.com:993'],
  [{ gmailEmail: 'me@hotmail.co.uk' }, 'outlook.office365.com:993'],
  [{ gmailEmail: 'me@gmx.de' }, null],
  [{ gmailEmail: 'me@yahoo.com', gmailLoginAs: 'me@gmail.com' }, 'imap.gmail.com:993'],
  [{ emailProvider: 'gmail', gmailImapUrl: 'imaps://127.0.0.1:4993/' }, '127.0.0.1:4993'],
  [{ emailProvider: 'custom', imapHost: ' mail.harlow.example ', imapPort: 'none' }, 'mail.harlow.example:993'],
  [{ emailProvider: 'imap', imapHost: 'mail.harlow.example', imapPort: '143' }, 'mail.harlow.example:143 in the clear'],
  [{ emailProvider: 'custom', imapHost: 'mail.harlow.example:143' }, 'mail.harlow.example:143 in the clear'],
  [{ emailProvider: 'custom', imapHost: 'https://mail.harlow.example/', imapPort: '' }, 'mail.harlow.example:993'],
  [{ emailProvider: 'custom' }, null],
  [{ emailProvider: 'constructor' }, null],
])('the mailbox of %o is read at %s', (config, expected) => {
  const server = mailServer(config, 'imap');
  expect(server && `${server.host}:${server.port}${server.secure ? '' : ' in the clear'}`).toBe(expected);
});

test.each([
  ['abcd efgh ijkl mnop', 'abcdefghijklmnop'],
  [' abcdefghijklmnop\n', 'abcdefghijklmnop'],
  ['blue moon over the harbor', 'blue moon over the harbor'],
])('the password %j signs in as %j', (typed, password) => expect(plainPassword(typed)).toBe(password));
