/** Delete, spam, done and archive, on lists of message ids. Each is one request, and its toast tells what the server answered. */
import { ask } from '#core/page/ask.ts';
import { _zvCtxClose } from '#core/page/context-menu.ts';
import { call, on } from '#core/page/handlers.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { counted, grouped } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { archiveMessages, deleteMessages, markDone } from '../../shared/routes.ts';
import { _inboxLiveHash, _inboxThreadData, forgetConversations, threadIds } from '../conversation/context.ts';
import { _inboxSelectedIds } from '../lists/cards.ts';
import { byId, closeReader } from '../lists/frame.ts';
import { _inboxCtxIds, _inboxFlatSelIds, _zvSelSet, clearSelection, idsIn } from '../lists/selection.ts';
import { _inboxThrSelMsgIds } from '../lists/threads.ts';
import { inbox } from '../state.ts';
import { _inboxFlagPickBulk } from './flags.ts';
import { _inboxMarkMsgs } from './read.ts';

const success = (title: string, msg?: string): void => void showToast({ kind: 'success', title, msg });
const messages = (count: number): string => counted(count, 'message');
/** One toast offers Undo at a time, as one batch can be brought back. */
const undo = { actionLabel: 'Undo', duration: 8000, id: 'inbox-undo' } as const;

/** What left the list comes back by its notice, or by the Undo above the list. */
function sayGone(title: string, msg?: string): void {
  showToast({ kind: 'success', title, msg, ...undo, onclickJs: call('_inboxUndoClear') });
}

/** Lets go of what is open when it is among the messages that left the list. */
export function leave(ids: readonly string[]): void {
  const open = _inboxThreadData[inbox._inboxCurThreadHash];
  const shown = open && byId('inbThrListScroll') ? threadIds(open) : [inbox._inboxOpenMsgId];
  if (shown.every((id) => ids.includes(id))) closeReader();
  forgetConversations(ids);
}

/** How many messages an answer counts; 0 for a failure, which is shown under its title. */
function countOf(answer: { ok: true; updated?: number } | Refused, ids: readonly string[], failure: string): number {
  if (answer.ok) return answer.updated || ids.length;
  showToast({ kind: 'error', title: failure, msg: answer.error });
  return 0;
}

/** From so many messages on, a change takes so long that the press would seem to have done nothing. */
const takesLong = 300;

async function sayMeanwhile<Answer>(ids: readonly string[], work: Promise<Answer>): Promise<Answer> {
  if (ids.length < takesLong) return work;
  const waiting = showToast({ kind: 'loading', title: `Working on ${messages(ids.length)}…`, persistent: true });
  return work.finally(() => dismissToast(waiting));
}

/** Reads the lists on screen again; each keeps its place. */
export async function _inboxDeleteRefresh(): Promise<void> {
  await on.loadInboxPage();
}

export async function _inboxBulkRefresh(): Promise<void> {
  clearSelection();
  await _zvSelSet('data-thrsel', false);
  await on._inboxDeleteRefresh();
}

/** Gives the number deleted, 0 on failure. Reloads nothing: each caller refreshes its own list. */
export async function _inboxDeleteIds(given: readonly string[], title?: string): Promise<number> {
  const ids = given.filter(Boolean).map(String);
  const count = ids.length && countOf(await sayMeanwhile(ids, ask(deleteMessages, { messageIds: ids })), ids, 'Delete failed');
  if (!count) return 0;
  Object.assign(inbox, { _inboxLastDeleted: ids, _inboxLastCleared: [], _inboxLastDone: [] });
  leave(ids);
  const msg = 'Synced mail moves to Trash in Gmail/Outlook too.';
  showToast({ kind: 'success', title: title || `Deleted ${messages(count)}`, msg, ...undo, onclickJs: call('_inboxUndoDelete') });
  return count;
}

function spamNote(told = ''): string {
  if (told === 'Outlook') return 'Moved to Junk Email in Outlook too.';
  if (told) return 'Moved to Spam in Gmail too, which teaches Gmail about this sender.';
  return 'Removed from your inbox here. This mailbox is not one zovira can report spam to.';
}

export async function _inboxSpamIds(given: readonly string[]): Promise<number> {
  const ids = given.filter(Boolean).map(String);
  if (!ids.length) return 0;
  const answer = await sayMeanwhile(ids, ask(deleteMessages, { messageIds: ids, spam: true }));
  const count = countOf(answer, ids, 'Could not mark as spam');
  if (!answer.ok) return 0;
  Object.assign(inbox, { _inboxLastDeleted: ids, _inboxLastCleared: [], _inboxLastDone: [] });
  leave(ids);
  const title = count > 1 ? `Marked ${count} as spam` : 'Marked as spam';
  showToast({ kind: 'success', title, msg: spamNote(answer.told), ...undo, onclickJs: call('_inboxUndoDelete') });
  return count;
}

export async function _inboxUndoDelete(): Promise<void> {
  // Taken before the request, so that a second press finds nothing to send.
  const ids = inbox._inboxLastDeleted;
  inbox._inboxLastDeleted = [];
  if (!ids.length) return void showToast({ kind: 'info', title: 'Nothing to bring back' });
  const count = countOf(await sayMeanwhile(ids, ask(deleteMessages, { messageIds: ids, undo: true })), ids, 'Could not bring it back');
  if (count) showToast({ kind: 'success', title: 'Back in your inbox', msg: messages(count), id: undo.id });
  else if (!inbox._inboxLastDeleted.length) inbox._inboxLastDeleted = ids;
  await on._inboxDeleteRefresh();
}

/** A refused delete leaves the selection for another try. */
export async function deleteAndRefresh(ids: readonly string[], title?: string): Promise<void> {
  if (await _inboxDeleteIds(ids, title)) await _inboxBulkRefresh();
}

export async function spamAndRefresh(ids: readonly string[]): Promise<void> {
  if (await _inboxSpamIds(ids)) await _inboxBulkRefresh();
}

export async function _inboxDeleteIdsCsv(csv: string): Promise<void> {
  const ids = idsIn(csv);
  await deleteAndRefresh(ids, ids.length > 1 ? `Conversation deleted — ${messages(ids.length)}` : undefined);
}

/** What an archiving took out of the inbox: what lay in the archive before, such as the older mails of a conversation, stays there. */
function clearedOf(ids: string[], changed: string[] = []): string[] {
  if (changed.length) return changed;
  // A second press changes nothing.
  const last = inbox._inboxLastCleared;
  return last.some((id) => ids.includes(id)) ? last : ids;
}

/** Makes a change and refreshes; `tell` is given the count of one that the server took. */
async function change(state: 'done' | 'archived', value: boolean, ids: string[], tell?: (count: number) => unknown): Promise<void> {
  if (!ids.length) return;
  const asked: Promise<{ ok: true; updated: number; changed?: string[] } | Refused> =
    state === 'done' ? ask(markDone, { messageIds: ids, done: value }) : ask(archiveMessages, { messageIds: ids, archived: value });
  const answer = await sayMeanwhile(ids, asked);
  const count = countOf(answer, ids, state === 'done' ? 'Mark done failed' : 'Archive failed');
  if (!answer.ok || !count) return;
  inbox._inboxLastDone = state === 'done' && value ? ids : [];
  inbox._inboxLastCleared = state === 'archived' && value ? clearedOf(ids, answer.changed) : [];
  // Its Undo would be of what left the list before.
  dismissToast(undo.id);
  // What is done stays in its company's own list.
  if (value && (state === 'archived' || byId('inboxFlat'))) leave(ids);
  tell?.(count);
  await _inboxBulkRefresh();
}

export function _inboxDoneIds(csv: string, done: boolean): Promise<void> {
  return change('done', done, idsIn(csv));
}

export function _inboxArchiveIds(given: readonly string[], archived: boolean): Promise<void> {
  const ids = given.filter(Boolean);
  return change('archived', archived, ids, (count) =>
    archived
      ? sayGone(`Cleared ${grouped(count)} from inbox`, 'Filed in their company folders · Undo above')
      : showToast({ kind: 'success', title: `Brought ${grouped(count)} back`, id: undo.id }),
  );
}

/** Brings back what last left the inbox. */
export function _inboxUndoClear(): Promise<void> {
  if (inbox._inboxLastDone.length) return change('done', false, inbox._inboxLastDone);
  return _inboxArchiveIds(inbox._inboxLastCleared, false);
}

export function _zvCtxDone(id: string, done: boolean): Promise<void> {
  const ids = _inboxCtxIds(id);
  _zvCtxClose();
  const [say, title] = done ? ([sayGone, 'Hidden from inbox'] as const) : ([success, 'Back in inbox'] as const);
  return change('done', done, ids, (count) => ids.length > 1 && say(title, messages(count)));
}

export function _zvCtxArchive(id: string, archived = true): Promise<void> {
  const ids = _inboxCtxIds(id);
  _zvCtxClose();
  const [say, title] = archived ? ([sayGone, 'Archived'] as const) : ([success, 'Unarchived'] as const);
  return change('archived', archived, ids, (count) => ids.length > 1 && say(title, messages(count)));
}

export function tickedOrRefuse(ids: string[] = _inboxSelectedIds()): string[] {
  if (!ids.length) showToast({ kind: 'error', title: 'Select at least one email' });
  return ids;
}

export function _inboxBulkDone(): Promise<void> {
  return change('done', true, tickedOrRefuse(), (count) => sayGone(`Done ${count} — filed to their company folders`));
}

export function _inboxBulkArchive(): Promise<void> {
  return change('archived', true, tickedOrRefuse(), (count) => sayGone(`Archived ${count}`));
}

const archiveMany = (ids: string[]): Promise<void> => change('archived', true, ids, (count) => sayGone('Archived', `${count} message(s)`));

export function _inboxSrchArchiveSel(): Promise<void> {
  return archiveMany(_inboxFlatSelIds());
}

export type BulkKind = 'read' | 'unread' | 'flag' | 'file' | 'done' | 'archive' | 'back' | 'delete';

/** The buttons of the bar over picked rows. */
export async function _inboxFlatBulk(kind: BulkKind, press?: MouseEvent): Promise<void> {
  const ids = _inboxFlatSelIds();
  if (!ids.length) return;
  if (kind === 'read' || kind === 'unread') return _inboxMarkMsgs(ids, kind === 'unread');
  if (kind === 'flag') return _inboxFlagPickBulk(press, ids);
  if (kind === 'file') return on._inboxFileIds(press, ids);
  if (kind === 'done') return change('done', true, ids, (count) => sayGone('Hidden from inbox', messages(count)));
  return kind === 'delete' ? deleteAndRefresh(ids) : _inboxArchiveIds(ids, kind === 'archive');
}

/** The buttons of the bar over ticked conversations. */
export async function _inboxThrBulk(kind: 'archive' | 'delete' | 'flag', press?: MouseEvent): Promise<void> {
  const ids = _inboxThrSelMsgIds();
  if (!ids.length) return;
  if (kind === 'flag') return _inboxFlagPickBulk(press, ids);
  return kind === 'delete' ? deleteAndRefresh(ids) : archiveMany(ids);
}

export async function _inboxArchiveThread(hash: string, archived = true): Promise<void> {
  const context = _inboxThreadData[hash];
  const row = byId(`throw_${hash}`);
  row?.classList.add('leaving');
  if (context) await _inboxArchiveIds(threadIds(context), archived);
  row?.classList.remove('leaving');
}

export async function _inboxDeleteThread(hash: string): Promise<void> {
  const context = _inboxThreadData[_inboxLiveHash(hash)];
  const ids = context?.msgs.length ? threadIds(context) : [];
  if (!ids.length) return void showToast({ kind: 'warning', title: 'Thread not loaded' });
  await deleteAndRefresh(ids, `Thread deleted — ${messages(ids.length)}`);
}
