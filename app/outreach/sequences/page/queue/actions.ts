import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { ask } from '#core/page/ask.ts';
import { _zvAskP, showConfirm } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { bulkScheduled, sendScheduled, type BulkAction, type BulkResult, type ItemResult } from '../../shared/queue-routes.ts';
import { failed } from '../parts.ts';
import { timeWords } from './cells.ts';
import { clearSelection, readQueue, reload, selectedIds } from './queue.ts';

const wholeNumber = (typed: string): number => (/^[+-]?\d+$/.test(typed.trim()) ? Number(typed) : 0);

/** How many were left as they were, and why the first of them was. */
function leftOut({ failed: missed, results }: BulkResult): string {
  return missed ? ` (${missed} failed: ${results.find(({ ok }) => !ok)?.error})` : '';
}

/** Mails that were held leave one after another, which may take the day. */
function lastGoes({ results }: BulkResult): string {
  const last = results
    .flatMap(({ newDueAt }) => newDueAt ?? [])
    .toSorted()
    .at(-1);
  return last ? ` · the last goes ${timeWords(last)}` : '';
}

async function report(title: string, answer: BulkResult, more = ''): Promise<void> {
  const { succeeded, total, failed: missed } = answer;
  showToast({ kind: missed ? 'warning' : 'success', title, msg: `${succeeded} / ${total}${leftOut(answer)}${more}` });
  clearSelection();
  await reload();
}

const bulkWords = {
  'send-now': ['Send now', 'Send now', 'Queued for send'],
  cancel: ['Cancel', 'Cancel them', 'Cancelled'],
  resume: ['Resume', 'Resume them', 'Back in the queue'],
} as const;

export async function bulkSchedAction(action: keyof typeof bulkWords): Promise<void> {
  const ids = selectedIds();
  const [verb, okLabel, title] = bulkWords[action];
  if (!ids.length || !(await showConfirm(`${verb} ${counted(ids.length, 'email')}?`, [], okLabel))) return;
  const answer = await ask(bulkScheduled, { ids, action });
  if (!answer.ok) return failed('Bulk action failed', answer.error);
  return report(title, answer, action === 'resume' ? lastGoes(answer) : '');
}

export async function bulkSchedReschedule(): Promise<void> {
  const ids = selectedIds();
  if (!ids.length) return;
  const typed = await _zvAskP(`Reschedule ${ids.length} follow-up(s) — push out by how many days?`, '7', {
    hint: 'Use a negative number to pull in',
  });
  if (typed === null) return;
  const addDays = wholeNumber(typed);
  if (!addDays) return failed('Invalid number of days', '');
  const answer = await ask(bulkScheduled, { ids, action: 'reschedule', addDays });
  return answer.ok ? report('Rescheduled', answer) : failed('Reschedule failed', answer.error);
}

export async function bulkSchedPushToday(): Promise<void> {
  const typed = await _zvAskP('Push ALL of today’s pending emails out by how many days?', '3');
  if (typed === null) return;
  const addDays = wholeNumber(typed);
  if (addDays <= 0) return failed('Enter a positive number of days', '');
  const rows = await readQueue({ status: 'pending', day: _zvTodayLocal() }).catch((error: Error) => error);
  if (rows instanceof Error) return failed('Push failed', rows.message);
  if (!rows.length) return void showToast({ kind: 'info', title: 'No pending emails due today' });
  const answer = await ask(bulkScheduled, { ids: rows.map(({ id }) => id), action: 'reschedule', addDays });
  if (!answer.ok) return failed('Push failed', answer.error);
  const msg = `${answer.succeeded} emails rescheduled${leftOut(answer)}`;
  showToast({ kind: answer.failed ? 'warning' : 'success', title: `Pushed out ${counted(addDays, 'day')}`, msg });
  await reload();
}

export async function sendScheduledNow(id: string): Promise<void> {
  if (!(await showConfirm('Send this follow-up immediately?', [], 'Send now'))) return;
  const answer = await ask(sendScheduled, { id });
  if (!answer.ok) return failed('Send failed', answer.error);
  showToast({ kind: 'success', title: 'Queued for immediate send' });
  await reload();
}

async function actOnOne(
  id: string,
  action: BulkAction,
  titles: [done: string, notDone: string],
  words?: (result: ItemResult) => string,
): Promise<void> {
  const answer = await ask(bulkScheduled, { ids: [id], action });
  const result: ItemResult = answer.ok ? (answer.results[0] ?? { ok: false }) : answer;
  if (result.ok) showToast({ kind: 'success', title: titles[0], msg: words?.(result) });
  else failed(titles[1], result.error ?? '');
  await reload();
}

const backInQueue = ({ newDueAt }: ItemResult): string => `Back in the queue · sends ${newDueAt ? timeWords(newDueAt) : 'soon'}`;

export function resumeScheduledItem(id: string): Promise<void> {
  return actOnOne(id, 'resume', ['Resumed', 'Resume failed'], backInQueue);
}

export async function cancelScheduledItem(id: string, _contactId?: string): Promise<void> {
  if (await showConfirm('Cancel this email?', ['It will not be sent.'], 'Cancel it'))
    await actOnOne(id, 'cancel', ['Cancelled', 'Cancel failed']);
}

export async function _schedRequeue(id: string): Promise<void> {
  const warning = 'If you have sent its draft file from your mail program, they get it twice.';
  if (await showConfirm('Put this email back in the queue?', [warning], 'Queue it'))
    await actOnOne(id, 'requeue', ['Queued again', 'Not queued'], backInQueue);
}
