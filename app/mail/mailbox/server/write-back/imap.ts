import type { ImapFlow, MailboxObject } from 'imapflow';
import type { App } from '#core/server/app.ts';
import type { MailAction } from '../door.ts';
import { imapAccounts } from '../imap/accounts.ts';
import { withConnection } from '../imap/connection.ts';
import { _imapListFolders, folderFor } from '../imap/folders.ts';
import { findAgain } from './find-again.ts';
import { makeQueue, type Entry, type WriteWay } from './queue.ts';

type Marks = Partial<Record<MailAction, [change: 'add' | 'remove', flag: string]>>;
const flags: Marks = {
  read: ['add', '\\Seen'],
  unread: ['remove', '\\Seen'],
  flag: ['add', '\\Flagged'],
  unflag: ['remove', '\\Flagged'],
};
const labels: Marks = { archive: ['remove', '\\Inbox'], unarchive: ['add', '\\Inbox'] };

/** A folder in use or a limit of the server passes; what it still refuses after this long, it won't do. */
const refusedForMs = 3_600_000;
const refusal = 'The mail server refused';
/** When the server first refused what waits, by when it was done here: that may have been hours ago, on a train. */
type RefusedSince = Map<string, number>;
const keyOf = ({ id, action, at }: Entry): string => `${id} ${action} ${at}`;

const handleFields = ['accountEmail', 'imapUid', 'imapMailbox', 'imapValidity', 'imapBefore', 'dir'] as const;

/** Does in an IMAP mailbox what the user did here. */
export function makeImapWriteBack(app: App): WriteWay {
  const refusedSince: RefusedSince = new Map();
  const queue = makeQueue(app, 'IMAP mailboxes', (entries, done) => _gmailFlushWrites(app, entries, done, refusedSince));
  return {
    retry: queue.retry,
    write: function _gmailQueueWrite(mail, action) {
      if ('imapUid' in mail) queue.add({ id: mail.id, action });
    },
  };
}

async function _gmailFlushWrites(app: App, entries: Entry[], done: (written: Entry[]) => void, refusedSince: RefusedSince): Promise<void> {
  if (app.config.isLocked()) return;
  const accounts = imapAccounts(app.loadConfig());
  const primary = accounts.find(({ isPrimary }) => isPrimary)?.email;
  const rows = app.store.findLiteIds(
    'email',
    ['accountEmail'],
    entries.map(({ id }) => id),
  );
  const accountOf = new Map(rows.map(({ id, accountEmail }) => [id, accountEmail || primary]));
  // What no connected mailbox owns is never written with another's password: its number means something else there.
  done(entries.filter(({ id }) => !accounts.some(({ email }) => email === accountOf.get(id))));
  for (const { email, options } of accounts) {
    const own = entries.filter(({ id }) => accountOf.get(id) === email);
    if (own.length) await withConnection(options, (client) => _imapWriteBatch(app, client, own, done, refusedSince)).catch(() => {});
  }
}

/**
 * In the order of the clicks; what is done alike to neighbours is one command. What a broken line leaves is not done, nor
 * what the server refuses for now: it waits, and with it what was done to the same mails later.
 */
async function _imapWriteBatch(
  app: App,
  client: ImapFlow,
  entries: Entry[],
  done: (written: Entry[]) => void,
  refusedSince: RefusedSince,
): Promise<void> {
  const refused = new Set<string>();
  for (let rest = entries; rest.length;) {
    const { action } = rest[0]!;
    const end = rest.findIndex((entry) => entry.action !== action);
    const alike = end < 0 ? rest : rest.slice(0, end);
    rest = rest.slice(alike.length);
    const open = alike.filter(({ id }) => !refused.has(id));
    const ids = open.map(({ id }) => id);
    try {
      const lost = await writeAlike(app, client, action, ids);
      if (lost.length) await writeAlike(app, client, action, await findAgain(app, client, lost));
      done(open);
    } catch (error) {
      if (!client.usable) throw error;
      const now = app.now();
      const givenUp: Entry[] = [];
      for (const entry of open) {
        const since = refusedSince.get(keyOf(entry)) ?? now;
        refusedSince.set(keyOf(entry), since);
        if (now - since >= refusedForMs) givenUp.push(entry);
        else refused.add(entry.id);
      }
      done(givenUp);
    }
  }
}

/** Gives the messages that are not where they were. */
async function writeAlike(app: App, client: ImapFlow, action: MailAction, ids: string[]): Promise<string[]> {
  // Read anew each time: an earlier action of the batch may have moved a message.
  const rows = app.store.findLiteIds('email', handleFields, ids);
  const there = new Set<string>();
  for (const [folder, messages] of Map.groupBy(rows, ({ imapMailbox }) => String(imapMailbox || 'INBOX'))) {
    const lock = await client.getMailboxLock(folder).catch((error: { mailboxMissing?: boolean }) => {
      if (!error.mailboxMissing) throw error;
    });
    if (!lock) continue;
    try {
      const validity = String((client.mailbox as MailboxObject).uidValidity);
      // A folder that was numbered anew would lose another message.
      const same = messages.filter(({ imapUid, imapValidity }) => Number(imapUid) && (!imapValidity || imapValidity === validity));
      const range = same.map(({ imapUid }) => imapUid).join();
      const found = range ? await client.search({ uid: range }, { uid: true }) : [];
      if (!found) throw new Error(refusal);
      const own = same.filter(({ imapUid }) => found.includes(Number(imapUid)));
      for (const { id } of own) there.add(id);
      for (const [home, alike] of Map.groupBy(own, ({ imapBefore, dir }) => String(imapBefore || (dir === 'out' ? '\\Sent' : 'INBOX')))) {
        const uids = new Map(alike.map(({ id, imapUid }) => [Number(imapUid), id]));
        await writeTo(app, client, { folder, action, uids, home });
      }
    } finally {
      lock.release();
    }
  }
  return rows.flatMap(({ id }) => (there.has(id) ? [] : id));
}

/** Mails of one folder to which the same is done. */
interface Alike {
  folder: string;
  action: MailAction;
  /** Their ids, by their numbers in the folder. */
  uids: ReadonlyMap<number, string>;
  /** Where they belong when they come back from the trash: a folder, or `\Sent` for the one with that use. */
  home: string;
}

async function writeTo(app: App, client: ImapFlow, mails: Alike): Promise<void> {
  const { folder, action, uids } = mails;
  // On Gmail a message in a folder of the user's own may be in the inbox too.
  const useLabels = folder !== 'INBOX' && action in labels && client.capabilities.has('X-GM-EXT-1');
  const [change, flag] = (useLabels ? labels[action] : flags[action]) ?? [];
  if (change) {
    const write = change === 'add' ? 'messageFlagsAdd' : 'messageFlagsRemove';
    if (!(await client[write]([...uids.keys()].join(), [flag!], { uid: true, useLabels }))) throw new Error(refusal);
    return;
  }
  const destination = await destinationOf(client, mails);
  if (destination) await moveTo(app, client, mails, destination);
}

/** Nothing where the message stays: one that lies in a folder of the user's own is out of the inbox already. */
async function destinationOf(client: ImapFlow, { folder, action, home }: Alike): Promise<string | undefined> {
  const folders = await _imapListFolders(client);
  // A mailbox without such a folder gets one, as from other mail programs.
  const placeFor = async (use: '\\Archive' | '\\Trash' | '\\Junk'): Promise<string> =>
    folderFor(folders, use) ?? (await client.mailboxCreate(use.slice(1))).path;
  const archive = folderFor(folders, '\\Archive') ?? folderFor(folders, '\\All');
  const back = folders.find(({ path, specialUse }) => path === home || specialUse === home)?.path ?? 'INBOX';
  const to: Partial<Record<MailAction, () => string | undefined | Promise<string>>> = {
    archive: () => (folder === 'INBOX' ? (archive ?? placeFor('\\Archive')) : undefined),
    unarchive: () => (folder === archive ? 'INBOX' : undefined),
    delete: () => placeFor('\\Trash'),
    spam: () => placeFor('\\Junk'),
    undelete: () => back,
    unspam: () => back,
  };
  const destination = await to[action]?.();
  return destination === folder ? undefined : destination;
}

/** A moved message has a new number, by which the next action finds it; without one, as some servers tell none, it is looked for. */
async function moveTo({ store }: App, client: ImapFlow, { folder, action, uids }: Alike, to: string): Promise<void> {
  const moved = await client.messageMove([...uids.keys()].join(), to, { uid: true });
  if (!moved) throw new Error(refusal);
  const validity = moved.uidValidity ? { imapValidity: String(moved.uidValidity) } : {};
  const before = action === 'delete' || action === 'spam' ? { imapBefore: folder } : {};
  for (const [uid, id] of uids) {
    const handle = { imapUid: moved.uidMap?.get(uid) ?? '', imapMailbox: to, ...validity, ...before };
    await store.patch('email', id, handle, { actor: 'sync' });
  }
}
