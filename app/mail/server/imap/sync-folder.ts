import type { ImapFlow, MailboxObject } from 'imapflow';
import type { App } from '#core/server/app.ts';
import type { Intake } from '../sync/intake.ts';
import { applyFlags } from './apply-flags.ts';
import type { Place, Places } from '../sync/place.ts';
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
  if (before && !before.pending.length && (await isUnchanged(client, folder, before))) return;
  const lock = await client.getMailboxLock(folder, { readOnly: true });
  try {
    const mailbox = client.mailbox as MailboxObject;
    const validity = String(mailbox.uidValidity);
    const known = before?.validity === validity ? before : undefined;
    const place: Place = { validity, next: mailbox.uidNext, mark: await markOf(client, mailbox), pending: await newMessages(client, mailbox, known, sync.depth) };
    if (known) await applyFlags(app, client, sync, known, place);
    // From here on a broken connection loses nothing: what is pending stays so until it is stored.
    places.write(account, folder, place);
    await readPending(client, places, intake, sync, place);
  } finally {
    lock.release();
  }
}

async function isUnchanged(client: ImapFlow, folder: string, { validity, next, mark }: Place): Promise<boolean> {
  const status = await client.status(folder, { uidValidity: true, uidNext: true, highestModseq: true, unseen: true });
  return status !== false && String(status.uidValidity) === validity && status.uidNext === next && String(status.highestModseq || status.unseen) === mark;
}

/** A server without change numbers tells at least how many messages are unread. */
async function markOf(client: ImapFlow, { path, highestModseq }: MailboxObject): Promise<string> {
  if (highestModseq) return String(highestModseq);
  const status = await client.status(path, { unseen: true });
  return String((status && status.unseen) || 0);
}

/** What is not stored yet, the newest first. */
async function newMessages(client: ImapFlow, { exists, uidNext }: MailboxObject, known: Place | undefined, depth: number): Promise<string[]> {
  if (!exists) return [];
  if (known?.next === uidNext) return known.pending;
  const range = known ? { uid: `${known.next}:*` } : { seq: `${Math.max(1, exists - depth + 1)}:*` };
  const found = (await client.search(range, { uid: true })) || [];
  // The last message answers to `*`, even when its number is below the range.
  const fresh = found.filter((uid) => !known || uid >= known.next).sort((a, b) => b - a);
  return [...fresh.map(String), ...(known?.pending ?? [])];
}

async function readPending(client: ImapFlow, places: Places, intake: Intake, sync: FolderSync, place: Place): Promise<void> {
  const { account, folder, direction, inboxFolder } = sync;
  const take = ({ uid, message, flags, receivedAt }: ReadMessage): Promise<unknown> => {
    const handle = { imapUid: uid, imapMailbox: folder, imapValidity: place.validity };
    const arrival = { message, direction, account, handle, receivedAt, isUnread: !flags.has('\\Seen'), isFlagged: flags.has('\\Flagged') };
    return intake.take(arrival, inboxFolder);
  };
  for (let at = 0; at < place.pending.length; at += BATCH) {
    const batch = place.pending.slice(at, at + BATCH);
    await readMessages(client, batch, take);
    places.done(account, folder, batch);
  }
}
