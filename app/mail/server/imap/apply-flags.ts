import type { ImapFlow } from 'imapflow';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Email } from '../../shared/message.ts';
import { recentWrites } from '../door.ts';
import { mailboxFlag } from '../sync/stored-mail.ts';
import type { Place } from './place.ts';
import type { FolderSync } from './sync-folder.ts';

const handleFields = ['accountEmail', 'imapMailbox', 'imapUid', 'imapValidity'] as const;

/** What was read or flagged in another mail program since the last look is so here too. */
export async function applyFlags(app: App, client: ImapFlow, { account, folder, depth }: FolderSync, before: Place, now: Place): Promise<void> {
  if (before.mark === now.mark) return;
  const readAt = app.now();
  const changed = new Map<string, Set<string>>();
  const canTell = client.enabled.has('CONDSTORE');
  const last = client.mailbox ? client.mailbox.exists : 0;
  const range = canTell ? '1:*' : `${Math.max(1, last - depth + 1)}:*`;
  const options = canTell && /^\d+$/.test(before.mark) ? { changedSince: BigInt(before.mark) } : {};
  if (!last) return;
  for await (const { uid, flags } of client.fetch(range, { uid: true, flags: true }, options)) if (flags) changed.set(String(uid), flags);
  if (!changed.size) return;
  const found: { id: string; flags: Set<string> }[] = [];
  await eachInSteps(app.store.findLite('email', handleFields), (row) => {
    const isHere = row.accountEmail === account && (row.imapMailbox ?? 'INBOX') === folder && row.imapValidity === now.validity;
    const flags = isHere && changed.get(String(row.imapUid));
    if (flags) found.push({ id: row.id, flags });
  });
  for (const { id, flags } of found) await applyTo(app, id, flags, readAt);
}

async function applyTo({ store, use }: App, id: string, flags: Set<string>, readAt: number): Promise<void> {
  const mail = store.get('email', id);
  if (!mail || use(recentWrites).outranks(id, readAt)) return;
  const change: Partial<Email> = {};
  const isUnread = mail.dir !== 'out' && !flags.has('\\Seen');
  if (Boolean(mail.inboxUnread) !== isUnread) change.inboxUnread = isUnread;
  if (Boolean(mail.flagColor) !== flags.has('\\Flagged')) change.flagColor = mail.flagColor ? '' : mailboxFlag;
  if (Object.keys(change).length) await store.patch('email', id, change, { actor: 'sync' });
}
