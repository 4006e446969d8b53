/** A task from a message. */
import { needed } from '#core/page/form-lines.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { button, field, openDialog } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { _zvTodayLocal } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { createActivity } from '#day/calendar/shared/activity-routes.ts';
import { isAccountKey } from '../../shared/bucket.ts';
import { openAccount } from '../conversation/context.ts';
import { byId } from '../lists/frame.ts';
import { inbox } from '../state.ts';
import { typedIn } from './popover.ts';

/** `who` is the address of the person it is about. */
export function _inboxCreateTask(who: string, subject: string): void {
  const save = button({
    label: 'Create task',
    kind: 'primary',
    press: call('_inboxCreateTaskSave', who, element),
    more: { type: 'submit' },
  });
  const dialog = openDialog({
    id: 'zvTaskNewOv',
    title: 'New task',
    body: [
      field({ label: 'Task', value: subject && `Follow up: ${subject}`, more: { id: 'zvTaskNewTitle', autofocus: true } }),
      // No list of the day would ever show a task without one.
      field({ label: 'Due', type: 'date', value: _zvTodayLocal(), more: { id: 'zvTaskNewDue' } }),
    ],
    actions: [button({ label: 'Cancel', press: call('_dialogClose', element) }), save],
  });
  // It closes once the task is saved, not before.
  dialog.addEventListener('submit', (sent) => sent.preventDefault());
  keepsTyped(dialog);
}

/** The open bucket's account; in the flat list, in folders and among people, the open message's. */
function accountInView(): string {
  const { companyId } = inbox._inboxOpenMsgObj ?? {};
  return openAccount() || (isAccountKey(companyId) ? companyId : '');
}

export async function _inboxCreateTaskSave(who: string, pressed: HTMLButtonElement): Promise<void> {
  const [title, dueDate] = [needed('zvTaskNewTitle'), typedIn('zvTaskNewDue')];
  if (!title) return;
  Object.assign(pressed, { disabled: true, textContent: 'Creating…' });
  const activity = {
    activityType: 'task',
    subject: title.slice(0, 120),
    dueDate,
    status: 'open',
    contactEmail: who,
    companyId: accountInView(),
  } as const;
  const answer = await ask(createActivity, { action: 'create', activity });
  Object.assign(pressed, { disabled: false, textContent: 'Create task' });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Could not create task', msg: answer.error });
  byId<HTMLDialogElement>('zvTaskNewOv')?.close();
  showToast({ kind: 'success', title: 'Task created', msg: dueDate ? `${title} · due ${nearDay(dueDate)}` : title });
  // Beside a person's mail the column shows their account's tasks.
  const account = byId('inbTasksCol')?.dataset['account'];
  if (account) void on._inboxLoadTasks(account);
}
