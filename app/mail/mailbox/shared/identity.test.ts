import { expect, test } from 'vitest';
import { workedMs } from '#core/shared/testing.ts';
import { _domainFromEmail } from './domain-from-email.ts';
import { isFreeMail } from './free-mail.ts';
import { _mailAcctSide, accountsListedOn, workAccounts } from './mailbox-side.ts';
import { otherAddress } from './message.ts';
import { noAnswerAddress } from './no-answer.ts';
import { _deriveOrg, _ownMailDomains, _ownMailIdentity } from './own-mail.ts';
import { _ownSideOf } from './own-side.ts';
import { zvNoticeName, zvSystemAddress } from './system-mail.ts';

test.each([
  ['"bank@example.com" <ann@Harlow.Example>, bo@orlick.example', 'harlow.example'],
  ['"Lee, Ann" <ann@harlow.example>', 'harlow.example'],
  ['ANN@HARLOW.EXAMPLE>', 'harlow.example'],
  ['Ann Lee', ''],
  [undefined, ''],
])('%s is at %s', (line, domain) => expect(_domainFromEmail(line)).toBe(domain));

test('no sender can hold the server up with a long line', () => {
  const started = workedMs();
  for (const from of ['a', '<', '<a@b.c ', '@a.', '"'].map((piece) => piece.repeat(100_000)).concat(`"@${';'.repeat(200_000)}x"`)) {
    _domainFromEmail(from);
    otherAddress({ id: 'm', from });
    noAnswerAddress(from);
    zvSystemAddress(from);
  }
  expect(workedMs() - started).toBeLessThan(1000);
});

test('the user’s own side is made of every address that the settings name', () => {
  const config = {
    userEmail: 'Me@Harlow.example',
    gmailEmail: 'me.harlow@gmail.com',
    allowedSendFrom: 'sales@harlow.example, team@harlow-group.example',
    outlookOAuth: { account: 'me@harlow.example' },
    extraInboxes: [{ email: 'me@side.example' }, { email: '@' }],
    companyName: 'Harlow & Sons',
  };
  expect(_ownMailIdentity(config)).toEqual({
    emails: ['me@harlow.example', 'me.harlow@gmail.com', 'sales@harlow.example', 'team@harlow-group.example', 'me@side.example'],
    domains: ['harlow.example', 'harlow-group.example', 'side.example'],
  });
  expect(_ownMailDomains(config)).toContain('gmail.com');
  expect(_deriveOrg(config)).toEqual({ orgId: 'harlow.example', orgName: 'Harlow & Sons', orgDomain: 'harlow.example' });
  expect(_deriveOrg({ ...config, userEmail: 'me@yahoo.co.uk' })).toMatchObject({ orgId: 'harlow-sons', orgDomain: '' });
});

test('free providers are told from the firms that share their name', () => {
  expect(['hotmail.co.uk', 'GMX.de', 'icloud.com', 'austin.rr.com', 'telia.com', 'ewetel.net'].filter(isFreeMail)).toHaveLength(6);
  expect(['orange.com', 'web.com', 'mail.yahoo.example.com', ''].filter(isFreeMail)).toEqual([]);
});

test('notices of the app’s own services are about a person, and never from one', () => {
  expect(zvSystemAddress('Ada Hale via zovira <zones@mail.zovira.app>')).toBe(true);
  expect(zvSystemAddress('ada@notzovira.app')).toBe(false);
  expect(zvNoticeName('"Ada Hale" via Zovira <x@y.example>')).toBe('Ada Hale');
  expect(zvNoticeName('Ada Hale')).toBe('');
});

test('a person is on the own side by a whole name', () => {
  const sides = {
    org: new Map([['ann lee', { name: 'Ann Lee' }]]),
    partner: new Map([['bo kay', { name: 'Bo Kay' }]]),
    orgWords: new Set(['harlow']),
  };
  expect(_ownSideOf(sides, ' Ann  LEE ')?.side).toBe('org');
  expect(_ownSideOf(sides, 'Bo Kay')?.side).toBe('partner');
  expect(_ownSideOf(sides, 'Support Harlow')).toEqual({ side: 'org', who: { name: 'Support Harlow', role: 'named with your company' } });
  expect([_ownSideOf(sides, 'Ann'), _ownSideOf(sides, 'Ann Kay')]).toEqual([undefined, undefined]);
});

test('a mailbox is on the side of its tag, else of its domain', () => {
  const config = { gmailEmail: 'me@gmail.com', userEmail: 'me@harlow.example', modeAccounts: { 'me@side.example': 'both' } };
  const side = (row: object, direction: 'in' | 'out' = 'in'): string => _mailAcctSide({ id: 'm', ...row }, direction, config);
  expect([
    side({ accountEmail: 'Me@Gmail.com' }),
    side({ accountEmail: 'me@side.example' }),
    side({ accountEmail: '__presync__' }),
  ]).toEqual(['life', '', '']);
  expect([side({ to: 'x@y.example', cc: 'Me <me@harlow.example>' }), side({ from: 'me@gmail.com' }, 'out')]).toEqual(['work', 'life']);
});

test('a side lists the mail of its former mailboxes, too; who has none for work works from the one they have', () => {
  const config = {
    gmailEmail: 'Me@new.example',
    extraInboxes: [{ email: 'me@gmail.com' }],
    mailboxesRead: ['me@old.example', 'me@gmail.com'],
  };
  expect([accountsListedOn('work', config), accountsListedOn('life', config), workAccounts(config)]).toEqual([
    'me@new.example,me@old.example,__presync__',
    'me@gmail.com',
    'me@new.example,me@old.example,__presync__',
  ]);
  expect([accountsListedOn('work', { gmailEmail: 'me@gmail.com' }), workAccounts({ gmailEmail: 'me@gmail.com' })]).toEqual([
    '__presync__',
    '',
  ]);
});
