import type { ImapFlow } from 'imapflow';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { applyStates, type MailState } from '../sync/apply-states.ts';
import type { Place } from '../sync/place.ts';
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
  const found: MailState[] = [];
  await eachInSteps(app.store.findLite('email', handleFields), (row) => {
    const isHere = row.accountEmail === account && (row.imapMailbox ?? 'INBOX') === folder && row.imapValidity === now.validity;
    const flags = isHere && changed.get(String(row.imapUid));
    if (flags) found.push({ id: row.id, isUnread: !flags.has('\\Seen'), isFlagged: flags.has('\\Flagged') });
  });
  await applyStates(app, found, readAt);
}
