import type { ImapFlow, MailboxObject } from 'imapflow';
import type { App } from '#core/server/app.ts';
import type { Email } from '../../shared/message.ts';
import { recentWrites, type MailAction } from '../door.ts';
import { imapAccounts } from '../imap/accounts.ts';
import { withConnection } from '../imap/connection.ts';
import { _imapListFolders, folderFor } from '../imap/folders.ts';
import { makeQueue } from './queue.ts';

interface Entry {
  id: string;
  action: MailAction;
}

type Marks = Partial<Record<MailAction, [change: 'add' | 'remove', flag: string]>>;
const flags: Marks = {
  read: ['add', '\\Seen'],
  unread: ['remove', '\\Seen'],
  flag: ['add', '\\Flagged'],
  unflag: ['remove', '\\Flagged'],
};
const labels: Marks = { archive: ['remove', '\\Inbox'], unarchive: ['add', '\\Inbox'] };

const handleFields = ['accountEmail', 'imapUid', 'imapMailbox', 'imapValidity', 'dir'] as const;

/** Does in an IMAP mailbox what the user did here. */
export function makeImapWriteBack(app: App): (mail: Email, action: MailAction) => void {
  const add = makeQueue<Entry>(app, 'the write-back to IMAP mailboxes', (entries) => _gmailFlushWrites(app, entries));
  return function _gmailQueueWrite({ id, imapUid }, action) {
    if (!imapUid) return;
    app.use(recentWrites).queued(id);
    add({ id, action });
  };
}

async function _gmailFlushWrites(app: App, entries: Entry[]): Promise<void> {
  const done = (written: Entry[]): void => written.forEach(({ id }) => app.use(recentWrites).done(id));
  const accounts = imapAccounts(app.loadConfig());
  const primary = accounts.find(({ isPrimary }) => isPrimary)?.email;
  const rows = app.store.findLiteIds(
    'email',
    ['accountEmail'],
    entries.map(({ id }) => id),
  );
  const accountOf = new Map(rows.map(({ id, accountEmail }) => [id, accountEmail || primary]));
  for (const account of accounts) {
    // What no connected mailbox owns is never written with another's password: its number means something else there.
    const own = entries.filter(({ id }) => accountOf.get(id) === account.email);
    const write = async (client: ImapFlow): Promise<void> => {
      await _imapWriteBatch(app, client, own);
      // Signing out takes its time, and what another program changes meanwhile is newer.
      done(own);
    };
    if (own.length) await withConnection(account.options, write).catch(() => {});
  }
  done(entries);
}

/** In the order of the clicks; what is done alike to neighbours is one command. */
async function _imapWriteBatch(app: App, client: ImapFlow, entries: Entry[]): Promise<void> {
  for (let rest = entries; rest.length && client.usable;) {
    const { action } = rest[0]!;
    const end = rest.findIndex((entry) => entry.action !== action);
    const alike = end < 0 ? rest : rest.slice(0, end);
    await writeAlike(
      app,
      client,
      action,
      alike.map(({ id }) => id),
    ).catch(() => {});
    rest = rest.slice(alike.length);
  }
}

async function writeAlike(app: App, client: ImapFlow, action: MailAction, ids: string[]): Promise<void> {
  // Read anew each time: an earlier action of the batch may have moved a message.
  const rows = app.store.findLiteIds('email', handleFields, ids);
  for (const [folder, messages] of Map.groupBy(rows, ({ imapMailbox }) => String(imapMailbox || 'INBOX'))) {
    const lock = await client.getMailboxLock(folder);
    try {
      const validity = String((client.mailbox as MailboxObject).uidValidity);
      // A folder that was numbered anew would lose another message.
      const same = messages.filter(({ imapValidity }) => !imapValidity || imapValidity === validity);
      for (const [home, own] of Map.groupBy(same, ({ dir }): Home => (dir === 'out' ? '\\Sent' : 'INBOX'))) {
        const uids = new Map(own.map(({ id, imapUid }) => [Number(imapUid), id]));
        await writeTo(app, client, folder, action, uids, home);
      }
    } finally {
      lock.release();
    }
  }
}

/** Where a mail belongs that comes back from the trash. */
type Home = 'INBOX' | '\\Sent';

async function writeTo(
  app: App,
  client: ImapFlow,
  folder: string,
  action: MailAction,
  uids: Map<number, string>,
  home: Home,
): Promise<void> {
  const range = [...uids.keys()].join();
  // On Gmail a message in a folder of the user's own may be in the inbox too.
  const useLabels = folder !== 'INBOX' && action in labels && client.capabilities.has('X-GM-EXT-1');
  const [change, flag] = (useLabels ? labels[action] : flags[action]) ?? [];
  if (change === 'add') await client.messageFlagsAdd(range, [flag!], { uid: true, useLabels });
  else if (change === 'remove') await client.messageFlagsRemove(range, [flag!], { uid: true, useLabels });
  else await moveTo(app, client, await destinationOf(client, folder, action, home), range, uids);
}

/** Nothing where the message stays: one that lies in a folder of the user's own is out of the inbox already. */
async function destinationOf(client: ImapFlow, folder: string, action: MailAction, home: Home): Promise<string | undefined> {
  const folders = await _imapListFolders(client);
  const back = (home === '\\Sent' && folderFor(folders, home)) || 'INBOX';
  const archive = folderFor(folders, '\\Archive') ?? folderFor(folders, '\\All');
  const to: Partial<Record<MailAction, string | undefined>> = {
    archive: folder === 'INBOX' ? archive : undefined,
    unarchive: folder === archive ? 'INBOX' : undefined,
    delete: folderFor(folders, '\\Trash'),
    spam: folderFor(folders, '\\Junk'),
    undelete: back,
    unspam: back,
  };
  return to[action] === folder ? undefined : to[action];
}

/** A moved message has a new number, by which the next action finds it. */
async function moveTo({ store }: App, client: ImapFlow, to: string | undefined, range: string, uids: Map<number, string>): Promise<void> {
  const moved = to && (await client.messageMove(range, to, { uid: true }));
  if (!moved) return;
  const validity = moved.uidValidity ? { imapValidity: String(moved.uidValidity) } : {};
  for (const [before, id] of uids) {
    await store.patch('email', id, { imapUid: moved.uidMap?.get(before) ?? '', imapMailbox: to, ...validity }, { actor: 'sync' });
  }
}
