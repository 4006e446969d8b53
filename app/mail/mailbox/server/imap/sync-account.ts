import type { ImapFlow } from 'imapflow';
import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import type { Intake } from '../sync/intake.ts';
import type { ImapAccount } from './accounts.ts';
import { withConnection } from './connection.ts';
import { inboxFoldersFor } from './inbox-folders.ts';
import type { SentFolders } from './folders.ts';
import { reasonOf } from './refusal.ts';
import type { Places } from '../sync/place.ts';
import { depthOf } from '../sync/rail.ts';
import { _imapSyncMailbox, type FolderSync } from './sync-folder.ts';

export interface ImapRail {
  places: Places;
  sentFolders: SentFolders;
}

type SyncOne = (folder: string, more: Pick<FolderSync, 'direction' | 'inboxFolder'>) => Promise<void>;

/** Reads one mailbox: its inbox, its sent mail and, where the user wants them, its own folders. */
export function syncAccount(
  app: App,
  { places, sentFolders }: ImapRail,
  account: ImapAccount,
  config: Config,
  intake: Intake,
): Promise<void> {
  return withConnection(account.options, async (client) => {
    const sync: SyncOne = (folder, more) =>
      _imapSyncMailbox(app, client, places, intake, { account: account.email, folder, depth: depthOf(config), ...more });
    await sync('INBOX', { direction: 'in' });
    const isChosen = account.isPrimary && Boolean(config.imapSentFolder?.trim());
    const unread = await syncSent(client, await sentFolders(client, account, config), isChosen, sync);
    if (config.inboxSyncFolders && account.isPrimary)
      await _inboxSyncFolders(app, await inboxFoldersFor(app, client, places, account.email), client, sync);
    if (unread) throw unread;
  });
}

/** The mail that came in is here all the same. */
export class SentUnread extends Error {}

/** Why the sent mail can't be read, if so. A mailbox that never sent any may have no folder for it. */
async function syncSent(client: ImapFlow, folder: string, isChosen: boolean, sync: SyncOne): Promise<SentUnread | undefined> {
  try {
    await sync(folder, { direction: 'out' });
  } catch (error) {
    if (!client.usable) throw error;
    const isNone = !isChosen && (error as { mailboxMissing?: boolean }).mailboxMissing;
    if (!isNone) return new SentUnread(`The folder “${folder}” of sent mail can’t be read: ${reasonOf(error)}`);
  }
  return undefined;
}

async function _inboxSyncFolders(
  app: App,
  folders: Awaited<ReturnType<typeof inboxFoldersFor>>,
  client: ImapFlow,
  sync: SyncOne,
): Promise<void> {
  for (const { folder, inboxFolder } of folders) {
    try {
      await sync(folder, { direction: 'in', inboxFolder });
    } catch (error) {
      // One folder that can't be read leaves the others; a broken connection ends them all.
      if (!client.usable) throw error;
      app.log(`[sync] the mailbox folder ${folder} was left out: ${reasonOf(error)}`);
    }
  }
}
