import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ImapFlow } from 'imapflow';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import type { Email } from '../../shared/message.ts';
import { writeBack, type MailAction } from '../door.ts';
import { _imapOptsFromCfg } from '../imap/accounts.ts';
import { connect } from '../imap/connection.ts';
import { mailbox as mail } from '../index.ts';
import { startMailbox, type TestMailbox } from '../testing/mailbox.ts';

let app: TestApp;
let mailbox: TestMailbox;
let dataDir: string;
/** The user's other mail program. */
let phone: ImapFlow;
beforeEach(async () => {
  dataDir = mkdtempSync(join(tmpdir(), 'zovira-'));
  [app, mailbox] = await Promise.all([startTestApp([mail], { dataDir }), startMailbox()]);
  await app.saveConfig(mailbox.settings);
  phone = await connect(_imapOptsFromCfg(app.loadConfig())!);
});
afterEach(async () => {
  phone.close();
  mailbox.close();
  await app.close();
  rmSync(dataDir, { recursive: true, force: true });
});

const often = { interval: 50 };
const mails = (): Email[] => app.store.getAll('email').sort((a, b) => (a.subject! < b.subject! ? -1 : 1));
const act = (subject: string, action: MailAction): void =>
  app.use(writeBack).queue(
    mails().find((each) => each.subject === subject)!,
    action,
  );
const deliver = (subject: string, folder?: string): void =>
  mailbox.deliver(`Message-ID: <${subject}@harlow.example>\r\nFrom: ann@harlow.example\r\nSubject: ${subject}\r\n\r\nHello`, folder);

/** What the mailbox holds of a folder, each message with its flags. */
async function onServer(folder = 'INBOX'): Promise<string[]> {
  await phone.mailboxClose();
  const { exists } = await phone.mailboxOpen(folder);
  const messages = exists ? await phone.fetchAll('1:*', { envelope: true, flags: true }) : [];
  return messages
    .map(({ envelope, flags }) => [envelope?.subject, ...[...flags!].filter((flag) => flag !== '\\Recent').sort()].join(' '))
    .sort();
}

test('the mailbox and the app follow each other within seconds', async () => {
  deliver('one');
  deliver('two');
  await expect.poll(() => mails().length, often).toBe(2);

  // They go in this order: once the last is there, no earlier one follows.
  act('two', 'read');
  act('two', 'unread');
  act('one', 'read');
  act('one', 'flag');
  await expect.poll(() => onServer(), often).toEqual(['one \\Flagged \\Seen', 'two']);

  await phone.mailboxOpen('INBOX');
  await phone.messageFlagsAdd('2', ['\\Seen']);
  await expect.poll(() => mails()[1]!.inboxUnread, often).toBe(false);

  act('two', 'flag');
  const { now } = Date;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() - 3_600_000);
  onTestFinished(() => clock.mockRestore());
  await expect.poll(() => onServer(), often).toEqual(['one \\Flagged \\Seen', 'two \\Flagged \\Seen']);

  deliver('zero');
  await expect.poll(() => mails().length, often).toBe(3);
});

test('a deleted mail lies in the trash, from where it comes back to its place', async () => {
  const subjects = ['filed', 'one', 'sent'];
  await app.saveConfig({ inboxSyncFolders: true });
  deliver('filed', 'Clients');
  deliver('sent', 'Sent');
  deliver('one');
  await expect.poll(() => mails().length, often).toBe(3);
  for (const subject of subjects) act(subject, 'delete');
  await expect.poll(() => onServer('Trash'), often).toEqual(subjects);
  await expect.poll(() => mails().map(({ imapMailbox }) => imapMailbox), often).toEqual(['Trash', 'Trash', 'Trash']);
  for (const subject of subjects) act(subject, 'undelete');
  await expect.poll(() => onServer('Sent'), often).toEqual(['sent']);
  await expect.poll(() => onServer('Clients'), often).toEqual(['filed']);
  await expect.poll(() => onServer(), often).toEqual(['one']);
});

test('a mailbox without a folder for archived mail or for spam gets one', async () => {
  for (const subject of ['one', 'two']) deliver(subject);
  await expect.poll(() => mails().length, often).toBe(2);
  act('one', 'archive');
  act('two', 'spam');
  await expect.poll(() => onServer(), often).toEqual([]);
  expect([await onServer('Archive'), await onServer('Junk')]).toEqual([['one'], ['two']]);
  act('one', 'unarchive');
  act('two', 'unspam');
  await expect.poll(() => onServer(), often).toEqual(['one', 'two']);
});

test('what the mailbox did not hear of before the app was closed is done later, also to a mail that was moved meanwhile', async () => {
  for (const subject of ['one', 'two']) deliver(subject);
  await expect.poll(() => mails().length, often).toBe(2);
  await app.saveConfig({ gmailAppPassword: 'wrong' });
  act('one', 'delete');
  act('two', 'read');
  await app.close();
  await phone.mailboxCreate('Clients');
  await phone.mailboxOpen('INBOX');
  await phone.messageMove('1:2', 'Clients');
  app = await startTestApp([mail], { dataDir });
  await app.saveConfig({ gmailAppPassword: 'right' });
  await expect.poll(() => onServer('Clients'), often).toEqual(['two \\Seen']);
  expect(await onServer('Trash')).toEqual(['one']);
});

test('where a mailbox has numbered its messages anew, no other message is hit', async () => {
  deliver('one');
  deliver('two');
  await expect.poll(() => mails().length, often).toBe(2);
  const [one, two] = mails() as [Email, Email];
  await app.store.put('email', { ...one, imapUid: two.imapUid!, imapValidity: 'another numbering' });
  act('one', 'delete');
  act('two', 'read');
  await expect.poll(() => onServer(), often).toEqual(['two \\Seen']);
  expect(await onServer('Trash')).toEqual(['one']);
});

test('what the mail server refuses for a moment is done later, in the order of the clicks', async () => {
  for (const subject of ['one', 'two']) deliver(subject);
  await expect.poll(() => mails().length, often).toBe(2);
  mailbox.refuses = 'MOVE';
  act('one', 'delete');
  act('one', 'undelete');
  act('two', 'delete');
  act('one', 'read');
  act('two', 'read');
  const refusals = (): number => mailbox.commands.filter((command) => command.includes('MOVE')).length;
  await expect.poll(refusals, often).toBe(2);
  // Also what was done hours ago, on a train.
  app.store.rawRun('UPDATE _mail_writes SET at = at - 3 * 3600000');
  app.use(writeBack).retry();
  await expect.poll(refusals, often).toBe(4);
  delete mailbox.refuses;
  app.use(writeBack).retry();
  await expect.poll(() => onServer('Trash'), often).toEqual(['two \\Seen']);
  expect(await onServer()).toEqual(['one \\Seen']);
});
