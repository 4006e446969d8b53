/** Read and unread. The lists change at once, and change back when the server refuses. */
import { ask } from '#core/page/ask.ts';
import { thisWindow } from '#core/page/data-change.ts';
import { _zvCtxClose } from '#core/page/context-menu.ts';
import { on } from '#core/page/handlers.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { unmatchedKey } from '../../shared/bucket.ts';
import type { InboxMessage } from '../../shared/message.ts';
import { markRead } from '../../shared/routes.ts';
import { _mailGroupThreads } from '../../shared/turns/threads.ts';
import { _inboxThreadData } from '../conversation/context.ts';
import { _inboxRailBadge } from '../lists/buckets.ts';
import { _inboxRowSelPaint, clearSelection } from '../lists/selection.ts';
import { paintThreads } from '../lists/threads.ts';
import { drawTopBar } from '../lists/top-bar.ts';
import { inbox } from '../state.ts';

/** Every object that the page holds for these messages: one message may be held several times. */
export function heldCopies(ids: readonly string[]): InboxMessage[] {
  const wanted = new Set(ids);
  const pools = [inbox._inboxFlatMsgs, inbox._inboxThreadMsgs, ...Object.values(_inboxThreadData).map(({ msgs }) => msgs)];
  return pools.flatMap((pool) => pool.filter(({ id }) => wanted.has(id)));
}

export function lastReceived(ids: readonly string[]): InboxMessage | undefined {
  const received = heldCopies(ids).filter(({ dir }) => dir === 'in');
  return received.toSorted((a, b) => b.at.localeCompare(a.at))[0];
}

/** What "Mark unread" marks on picked rows: of a conversation its newest mail, for the older ones would be new on the phone again, too. */
export function newAgain(ids: readonly string[]): readonly string[] {
  const isSingle = inbox._inboxView === 'messages' || inbox._inboxSearchQ;
  return isSingle ? ids : _mailGroupThreads(heldCopies(ids)).flatMap((thread) => lastReceived(thread.ids)?.id ?? []);
}

function paintRows(): void {
  _inboxRowSelPaint();
  paintThreads();
}

const isUnread = ({ unread, inboxUnread }: InboxMessage): boolean => Boolean(unread || inboxUnread);

/** The row that counts a message, in the grouping that is loaded. */
function bucketKeyOf({ bucket, party, companyId }: InboxMessage): string {
  return (inbox._inboxBox === 'people' ? party : bucket) || companyId || unmatchedKey;
}

/** Marks messages in this window alone, and keeps the buckets' counts in step. The user's own mail is never unread. */
export function _inboxMarkReadLocal(ids: readonly string[], unread = false): void {
  const copies = heldCopies(ids).filter(({ dir }) => !unread || dir !== 'out');
  const changed = new Map(copies.filter((message) => isUnread(message) !== unread).map((message) => [message.id, message]));
  for (const message of copies) {
    message.unread = message.inboxUnread = unread;
    if (!unread && message._thrUnread) message._thrUnread = 0;
  }
  const counting = [...changed.values()].filter(({ archived, done }) => !archived && !done);
  for (const [key, messages] of Map.groupBy(counting, bucketKeyOf)) {
    const bucket = inbox._inboxBuckets.find((one) => one.key === key);
    if (bucket) _inboxRailBadge(key, Math.max(0, bucket.unread + (unread ? messages.length : -messages.length)));
  }
  const ofViews = inbox._inboxUnread;
  const groupOf = (bucket: string): string => ofViews?.find(({ key }) => key === bucket)?.group ?? '';
  for (const { bucket = '' } of counting) ofViews?.push({ key: bucket, group: groupOf(bucket), unread: unread ? 1 : -1 });
  if (changed.size) drawTopBar();
  paintRows();
}

/** How many mails this window marked since the last notice of writes. */
let marked = 0;
let heard: 'nothing' | 'own marks' | 'news' = 'nothing';

/** Takes in the notice of a write. A mark that was made here shows already, and a large inbox is dear to read again. */
export function hearWrites(tables: Record<string, number>, by: Record<string, string> = {}): void {
  const isMark = tables['email'] === marked && by['email'] === thisWindow && Object.keys(tables).length === 1;
  heard = isMark && heard !== 'news' ? 'own marks' : 'news';
  marked = 0;
}

/** Whether all that was heard since the last time stands in the lists already. */
export function heardOnlyMarks(): boolean {
  const before = heard;
  heard = 'nothing';
  return before === 'own marks';
}

async function mark(ids: string[], unread: boolean): Promise<boolean> {
  const changed = heldCopies(ids).flatMap((message) => (isUnread(message) === unread ? [] : message.id));
  on._inboxMarkReadLocal(ids, unread);
  const answer = await ask(markRead, { messageIds: ids, unread });
  if (answer.ok) {
    marked += answer.updated;
    return true;
  }
  on._inboxMarkReadLocal(changed, !unread);
  showToast({ kind: 'error', title: unread ? 'Could not mark it unread' : 'Could not mark it read', msg: answer.error });
  return false;
}

/** Marks read what was just opened. */
export async function _inboxMarkMsgsQuietly(ids: readonly string[]): Promise<void> {
  if (ids.length) await mark([...ids], false);
}

export async function _inboxMarkMsgs(given: readonly string[], unread: boolean): Promise<void> {
  const ids = given.filter(Boolean);
  if (!ids.length) return;
  _zvCtxClose();
  clearSelection();
  if (await mark(ids, unread))
    showToast({ kind: 'success', title: unread ? 'Marked unread' : 'Marked read', msg: counted(ids.length, 'message') });
}
