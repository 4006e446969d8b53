import type { ImapFlow, MailboxObject } from 'imapflow';
import type { App } from '#core/server/app.ts';
import type { Intake } from '../sync/intake.ts';
import type { Place, Places } from '../sync/place.ts';
import { applyFlags } from './apply-flags.ts';
import { archiveGone } from './archive-gone.ts';
import { BATCH, readMessages, type ReadMessage } from './read-messages.ts';

export interface FolderSync {
  /** The mailbox's address. */
  account: string;
  folder: string;
  direction: 'in' | 'out';
  /** How many messages the first read takes. */
  depth: number;
  /** The inbox folder that mirrors this one. */
  inboxFolder?: string;
}

/** Brings in what is new in one folder, and what was read or flagged there. Costs one question when nothing changed. */
export async function _imapSyncMailbox(app: App, client: ImapFlow, places: Places, intake: Intake, sync: FolderSync): Promise<void> {
  const { account, folder } = sync;
  const before = places.read(account, folder);
  if (before && !before.pending.length && (await isUnchanged(client, folder, before, places.held(account, folder)))) return;
  const lock = await client.getMailboxLock(folder, { readOnly: true });
  try {
    const mailbox = client.mailbox as MailboxObject;
    const validity = String(mailbox.uidValidity);
    const known = before?.validity === validity ? before : undefined;
    const pending = await newMessages(client, mailbox, known, sync.depth);
    const place: Place = { validity, next: mailbox.uidNext, mark: await markOf(client, mailbox), pending };
    if (known) await applyFlags(app, client, sync, known, place);
    const arrived = pending.length - (known?.pending.length ?? 0);
    if (known && folder === 'INBOX' && places.held(account, folder) !== mailbox.exists - arrived)
      await archiveGone(app, client, sync, known);
    places.hold(account, folder, mailbox.exists);
    // From here on a broken connection loses nothing: what is pending stays so until it is stored.
    places.write(account, folder, place);
    await _imapWin(client, places, intake, sync, place);
  } finally {
    lock.release();
  }
}

/** A server without change numbers tells by their count alone that a message has left. */
async function isUnchanged(client: ImapFlow, folder: string, { validity, next, mark }: Place, held?: number): Promise<boolean> {
  const status = await client.status(folder, { uidValidity: true, uidNext: true, highestModseq: true, unseen: true, messages: true });
  if (!status) return false;
  const { uidValidity, uidNext, highestModseq, unseen, messages } = status;
  if (held !== undefined && held !== messages) return false;
  return String(uidValidity) === validity && uidNext === next && String(highestModseq || unseen) === mark;
}

/** A server without change numbers tells at least how many messages are unread. */
async function markOf(client: ImapFlow, { path, highestModseq }: MailboxObject): Promise<string> {
  if (highestModseq) return String(highestModseq);
  const status = await client.status(path, { unseen: true });
  return String((status && status.unseen) || 0);
}

/** What is not stored yet, the newest first. */
async function newMessages(
  client: ImapFlow,
  { exists, uidNext }: MailboxObject,
  known: Place | undefined,
  depth: number,
): Promise<string[]> {
  if (!exists) return [];
  if (known?.next === uidNext) return known.pending;
  const range = known ? { uid: `${known.next}:*` } : { seq: `${Math.max(1, exists - depth + 1)}:*` };
  const found = await client.search(range, { uid: true });
  // Taken for an empty answer, it would pass over what is new for good.
  if (!found) throw new Error('The mail server did not say which messages are new.');
  // The last message answers to `*`, even when its number is below the range.
  const fresh = found.filter((uid) => !known || uid >= known.next).sort((a, b) => b - a);
  return [...fresh.map(String), ...(known?.pending ?? [])];
}

/** Reads the window of messages that are not stored yet, a few a command. */
async function _imapWin(client: ImapFlow, places: Places, intake: Intake, sync: FolderSync, place: Place): Promise<void> {
  for (let at = 0; at < place.pending.length; at += BATCH) {
    const batch = place.pending.slice(at, at + BATCH);
    await readBatch(client, places, intake, sync, place.validity, batch);
  }
}

async function readBatch(
  client: ImapFlow,
  places: Places,
  intake: Intake,
  sync: FolderSync,
  validity: string,
  batch: string[],
): Promise<void> {
  const { account, folder, direction, inboxFolder } = sync;
  const left = new Set(batch);
  const take = async ({ uid, message, flags, receivedAt }: ReadMessage): Promise<void> => {
    const handle = { imapUid: uid, imapMailbox: folder, imapValidity: validity };
    const state = { isUnread: !flags.has('\\Seen'), isFlagged: flags.has('\\Flagged') };
    const stranger = await intake.take({ message, direction, account, handle, receivedAt, ...state }, inboxFolder);
    if (stranger) places.leaveOut(account, folder, String(uid), stranger);
    left.delete(String(uid));
  };
  try {
    await readMessages(client, batch, take);
    // What did not come was deleted since it was listed.
    left.clear();
  } catch (error) {
    // Some servers hang up at a message that they can't read. They answer in the order of the numbers; where others came
    // before it, the line may as well have broken by itself.
    if (left.size === batch.length) places.failed(account, folder, String(Math.min(...[...left].map(Number))));
    throw error;
  } finally {
    places.done(
      account,
      folder,
      batch.filter((uid) => !left.has(uid)),
    );
  }
}
