import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { on } from '#core/page/handlers.ts';
import { showConfirm } from '#core/page/questions.ts';
import type { ToastOptions } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { offerToShare } from '#core/page/offer-to-share.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { createActivity, settleActivity } from '../../shared/activity-routes.ts';
import { _isMeetingType } from '../../shared/activity-types.ts';
import { leaveForm } from './add-form.ts';
import { peopleBy, type Person } from './cache.ts';
import { newSlot, valueOf } from './conflicts.ts';
import { saveTyped } from './edit.ts';

/** What a question before a deletion says below it. */
export const forGood: string[] = ['It is removed from the calendar and every list. This cannot be undone.'];

/** What was logged just now is a note on the meeting that was on the books already. */
export function addedToMeeting({ subject }: Activity): ToastOptions {
  const meeting = subject?.slice(0, 80) || 'today’s meeting';
  return { kind: 'success', title: 'Added to the meeting', msg: `Your note is on “${meeting}” — one meeting, not two.` };
}

function chosenPeople(): string[] {
  return [...document.querySelectorAll<HTMLElement>('#actContactChips [data-sel="1"]')].map(({ dataset }) => dataset['cid'] ?? '');
}

/** The field by which an activity belongs to the record that it is made on. */
function placeOn(type: string, id: string, people: readonly string[]): Partial<Activity> {
  if (type === 'company') return { companyId: id, ...(people[0] && { contactId: people[0] }) };
  if (type === 'contact') return { contactId: id };
  const companyId = on._entityDetailState?.record['companyId'];
  return {
    entityType: type,
    entityId: id,
    ...(type === 'opportunity' && { opportunityId: id }),
    ...(typeof companyId === 'string' && { companyId }),
  };
}

/** What the form holds. Without a due date it tells of something that has happened. */
function typed(type: string, id: string): Partial<Activity> {
  const now = new Date().toISOString();
  const activityType = valueOf('actNewType') || 'call';
  const dueDate = valueOf('actNewDue');
  const people = chosenPeople();
  const slot = _isMeetingType(activityType) ? newSlot() : null;
  return {
    activityType,
    subject: valueOf('actNewSubject'),
    dueDate,
    date: now,
    ...(dueDate ? { status: 'open' } : { status: 'done', completedAt: now }),
    ...placeOn(type, id, people),
    ...(people.length && { contactIds: people }),
    ...(slot && { meetingStart: slot.start.toISOString(), meetingEnd: slot.end.toISOString(), meetingTime: valueOf('actNewTime') }),
  };
}

/** Stores what the form holds; null when it was refused, which is said, and the form stays as it is. */
async function add(button: HTMLButtonElement): Promise<Activity | null> {
  const { cid: id = '', etype: type = 'company' } = button.dataset;
  const activity = typed(type, id);
  if (!activity.subject && !activity.dueDate) {
    on.showToast({ kind: 'error', title: 'Add a description or a due date' });
    return null;
  }
  button.disabled = true;
  const answer = await ask(createActivity, { action: 'create', activity });
  button.disabled = false;
  if (!answer.ok) {
    on.showToast({ kind: 'error', title: 'Could not add the activity', msg: answer.error });
    return null;
  }
  const card = button.closest('.card');
  if (card) leaveForm(card);
  if (answer.foldedInto) on.showToast(addedToMeeting(answer.activity));
  else {
    const label = activity.subject || activity.activityType || 'Activity';
    offerToShare({ accountId: id, rootType: type, kind: 'activities', entityType: 'activity', record: answer.activity, label });
  }
  return answer.activity;
}

const refresh = (): Promise<boolean> => on._zvCardRefresh(['activities', 'notes']);

export async function _activityAdd(button: HTMLButtonElement): Promise<void> {
  if (await add(button)) await refresh();
}

/** The people who are tagged; on the page of a contact or a lead, whose page it is. */
function guestsOn(type = ''): Pick<Person, 'name' | 'email'>[] {
  const record = on._entityDetailState?.record;
  if (isAccount(type) || !record) return peopleBy(chosenPeople());
  return ['contact', 'lead'].includes(type) ? [{ name: displayName(type, record), email: firstText(record, 'email') }] : [];
}

/** Puts the meeting on the record, and invites its people. */
export async function _activityInvite(button: HTMLButtonElement): Promise<void> {
  if (!newSlot()) return void on.showToast({ kind: 'error', title: 'Choose a day and a time first' });
  const isVideo = (document.getElementById('actNewVideo') as HTMLInputElement | null)?.checked === true;
  const guests = guestsOn(button.dataset['etype']);
  const meeting = await add(button);
  if (!meeting) return;
  await on._zvInviteFor(meeting, guests, isVideo);
  const missed = guests.flatMap(({ name, email }) => (email ? [] : name)).join(', ');
  if (missed) on.showToast({ kind: 'warning', title: 'Not everybody was invited', msg: `No email address is on file for ${missed}.` });
  await refresh();
}

export async function _activityDelete(id: string): Promise<void> {
  if (!(await showConfirm('Delete this task?', forGood, 'Delete'))) return;
  const answer = await ask(settleActivity, { action: 'delete', activityId: id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Could not delete that task', msg: answer.error });
  document.querySelector<HTMLDialogElement>('#activityDetail')?.close();
  await refresh();
}

/** Says that a task is done: the lists of what is open drop it at once, so one press takes it up again. */
export function _actSayDone(activity: Activity | undefined, title: string = 'Task done'): void {
  if (!activity) return;
  offerUndo(
    { kind: 'success', title, msg: activity.subject || activity.title },
    async () => {
      const answer = await ask(settleActivity, { action: 'reopen', activityId: activity.id });
      if (!answer.ok) on.showToast({ kind: 'error', title: 'Could not take it up again', msg: answer.error });
    },
    'task-done',
  );
}

/** Marks an activity as done, or takes it up again. The row follows at once; a refusal puts it back. */
export async function _activitySettle(id: string, action: 'complete' | 'reopen', control: HTMLElement): Promise<void> {
  const rest = atWork(control.closest<HTMLButtonElement>('#activityDetail button'), 'Saving…');
  if (control.closest('#activityDetail') && !(await saveTyped(id))) return rest();
  const row = control.closest('.li');
  row?.classList.toggle('settled');
  const answer = await ask(settleActivity, { action, activityId: id });
  if (answer.ok) {
    document.querySelector<HTMLDialogElement>('#activityDetail')?.close();
    return void (await refresh());
  }
  rest();
  row?.classList.toggle('settled');
  if (control instanceof HTMLInputElement) control.checked = !control.checked;
  on.showToast({ kind: 'error', title: 'Could not change that task', msg: answer.error });
}
