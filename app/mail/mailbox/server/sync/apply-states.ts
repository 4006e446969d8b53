import type { App } from '#core/server/app.ts';
import type { Email } from '../../shared/message.ts';
import { recentWrites } from '../door.ts';
import { mailboxFlag } from './stored-mail.ts';

/** A stored mail as its mailbox has it. */
export interface MailState {
  id: string;
  isUnread: boolean;
  isFlagged: boolean;
  /** Absent where the mailbox doesn't tell. */
  isInInbox?: boolean;
}

/**
 * What another mail program deleted or moved out of the mailbox’s inbox has left the inbox here too. It is archived and not deleted:
 * who tidies up on the phone loses nothing of an account's history.
 */
export async function archiveAll({ store, use }: App, ids: readonly string[], readAt: number): Promise<void> {
  for (const id of ids)
    if (!use(recentWrites).outranks(id, readAt)) await store.patch('email', id, { inboxArchived: true }, { actor: 'sync' });
}

/** What was read, flagged or filed away in another mail program is so here, unless the user did something here since `readAt`. */
export async function applyStates({ store, use }: App, states: MailState[], readAt: number): Promise<void> {
  for (const { id, isUnread, isFlagged, isInInbox } of states) {
    const mail = store.get('email', id);
    if (!mail || use(recentWrites).outranks(id, readAt)) continue;
    const change: Partial<Email> = {};
    const isUnreadHere = isUnread && mail.dir !== 'out';
    if (Boolean(mail.inboxUnread) !== isUnreadHere) change.inboxUnread = isUnreadHere;
    // The mailbox knows no colours: one that the user chose here stays.
    if (Boolean(mail.flagColor) !== isFlagged) change.flagColor = isFlagged ? mailboxFlag : '';
    // What the user put into a folder here is out of the inbox already, and stays in that folder.
    const isListed = mail.dir !== 'out' && !mail.inboxHidden && (isInInbox || !mail.inboxFolder);
    if (isInInbox !== undefined && isListed && Boolean(mail.inboxArchived) === isInInbox) change.inboxArchived = !isInInbox;
    if (Object.keys(change).length) await store.patch('email', id, change, { actor: 'sync' });
  }
}
