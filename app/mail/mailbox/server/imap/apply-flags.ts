import type { ImapFlow } from 'imapflow';
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { applyStates, type MailState } from '../sync/apply-states.ts';
import type { Place } from '../sync/place.ts';
import type { FolderSync } from './sync-folder.ts';

const handleFields = ['accountEmail', 'imapMailbox', 'imapUid', 'imapValidity'] as const;

/** What was read or flagged in another mail program since the last look is so here too. */
export async function applyFlags(app: App, client: ImapFlow, sync: FolderSync, before: Place, now: Place): Promise<void> {
  if (before.mark === now.mark || before.next <= 1) return;
  const readAt = app.now();
  const changed = await changedFlags(client, sync, before);
  const found: MailState[] = [];
  await eachInSteps(changed.size ? await app.store.findLiteSoon('email', handleFields) : [], (row) => {
    const isHere = row.accountEmail === sync.account && (row.imapMailbox ?? 'INBOX') === sync.folder && row.imapValidity === now.validity;
    const flags = isHere && changed.get(String(row.imapUid));
    if (flags) found.push({ id: row.id, isUnread: !flags.has('\\Seen'), isFlagged: flags.has('\\Flagged') });
  });
  await applyStates(app, found, readAt);
}

/** By message number. A server that can't tell what has changed is asked for the newest messages only. */
async function changedFlags(client: ImapFlow, { depth }: FolderSync, { mark, next }: Place): Promise<Map<string, Set<string>>> {
  const changed = new Map<string, Set<string>>();
  const exists = client.mailbox ? client.mailbox.exists : 0;
  if (!exists) return changed;
  const messages = client.enabled.has('CONDSTORE')
    ? client.fetch(`1:${next - 1}`, { uid: true, flags: true }, { uid: true, changedSince: BigInt(mark) })
    : client.fetch(`${Math.max(1, exists - depth + 1)}:*`, { uid: true, flags: true });
  for await (const { uid, flags } of messages) {
    if (flags) changed.set(String(uid), flags);
    const due = pause();
    if (due) await due;
  }
  return changed;
}
