import type { ImapFlow } from 'imapflow';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { archiveAll } from '../sync/apply-states.ts';
import type { Place } from '../sync/place.ts';
import type { FolderSync } from './sync-folder.ts';

const fields = ['accountEmail', 'imapMailbox', 'imapUid', 'imapValidity', 'dir', 'inboxArchived', 'inboxHidden', 'inboxFolder'] as const;

/** Archives what the folder holds no more. */
export async function archiveGone(app: App, client: ImapFlow, { account, folder }: FolderSync, known: Place): Promise<void> {
  const readAt = app.now();
  const there = new Set(await uidsBelow(client, known.next));
  const gone: string[] = [];
  await eachInSteps(await app.store.findLiteSoon('email', fields), (row) => {
    const isHere = row.accountEmail === account && (row.imapMailbox ?? 'INBOX') === folder && row.imapValidity === known.validity;
    const uid = Number(row.imapUid);
    // What the app itself moved back has a number that was not asked about.
    const isAsked = uid > 0 && uid < known.next;
    // What the user put into a folder here is out of the inbox already, and stays in that folder.
    const isListed = row.dir !== 'out' && !row.inboxArchived && !row.inboxHidden && !row.inboxFolder;
    if (isHere && isAsked && !there.has(uid) && isListed) gone.push(row.id);
  });
  await archiveAll(app, gone, readAt);
}

async function uidsBelow(client: ImapFlow, next: number): Promise<number[]> {
  if (!client.mailbox || !client.mailbox.exists || next <= 1) return [];
  const found = await client.search({ uid: `1:${next - 1}` }, { uid: true });
  // Taken for an empty answer, it would clear the inbox.
  if (!found) throw new Error('The mail server did not say which messages are left.');
  return found;
}
