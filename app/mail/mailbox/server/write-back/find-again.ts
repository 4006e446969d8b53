import type { ImapFlow, ListResponse, MailboxObject, SearchObject } from 'imapflow';
import type { App } from '#core/server/app.ts';
import { _imapListFolders } from '../imap/folders.ts';
import { bareMessageId } from '../sync/stored-mail.ts';

/** What one search asks for. */
const atOnce = 50;
/** A message may lie in several folders. The inbox comes first, then the user's own; a copy in the trash is the last to count. */
const lastUses = ['\\Sent', '\\Archive', '\\All', '\\Junk', '\\Trash'];
const rankOf = ({ path, specialUse = '' }: ListResponse): number => (path === 'INBOX' ? -2 : lastUses.indexOf(specialUse));

/** Finds messages that another program, or a rule of the server, has moved; notes where they lie now, and gives those that were found. */
export async function findAgain({ store }: App, client: ImapFlow, ids: string[]): Promise<string[]> {
  const lost = new Map<string, string>();
  for (const { id, messageId } of store.findLiteIds('email', ['messageId'], ids)) {
    const bare = bareMessageId(String(messageId ?? ''));
    if (bare) lost.set(bare, id);
  }
  const found: string[] = [];
  for (const { path } of (await _imapListFolders(client)).sort((a, b) => rankOf(a) - rankOf(b))) {
    if (!lost.size) break;
    const lock = await client.getMailboxLock(path, { readOnly: true });
    try {
      const validity = String((client.mailbox as MailboxObject).uidValidity);
      for (const [bare, imapUid] of await uidsOf(client, [...lost.keys()])) {
        const id = lost.get(bare);
        if (!id) continue;
        lost.delete(bare);
        found.push(id);
        await store.patch('email', id, { imapUid, imapMailbox: path, imapValidity: validity }, { actor: 'sync' });
      }
    } finally {
      lock.release();
    }
  }
  return found;
}

/** The numbers in the open folder of the messages with some Message-IDs. */
async function uidsOf(client: ImapFlow, messageIds: string[]): Promise<[bare: string, uid: number][]> {
  const uids: [string, number][] = [];
  for (let at = 0; at < messageIds.length; at += atOnce) {
    const wanted = messageIds.slice(at, at + atOnce).map((one): SearchObject => ({ header: { 'message-id': one } }));
    const found = await client.search(wanted.length > 1 ? { or: wanted } : wanted[0]!, { uid: true });
    if (!found || !found.length) continue;
    for (const { uid, envelope } of await client.fetchAll(found.join(), { uid: true, envelope: true }, { uid: true }))
      uids.push([bareMessageId(envelope?.messageId ?? ''), uid]);
  }
  return uids;
}
