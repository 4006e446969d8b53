/** The task form: in a dialog for the record, and in the last column for a thread. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { show, typed } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, select } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { createActivity } from '#day/calendar/shared/activity-routes.ts';
import { typesFrom } from '#day/calendar/shared/activity-types.ts';
import { slotOf } from '#day/calendar/shared/slot.ts';
import { showAgain } from './place.ts';
import { _ddState } from '../state.ts';
import { filedHere } from './save.ts';
import type { DeepDiveSection } from './section.ts';

/** What the ids of a form's fields begin with. */
type Form = 'ddTask' | 'ddCt';

export const durations: { value: string; label: string }[] = [
  { value: '15', label: '15 min' },
  { value: '30', label: '30 min' },
  { value: '45', label: '45 min' },
  { value: '60', label: '1 hr' },
  { value: '90', label: '1.5 hr' },
];

function formHtml(form: Form, subject = ''): Html {
  const types = typesFrom(on._activityTypes).map(({ key, label }) => ({ value: key, label }));
  const changed = form === 'ddTask' ? call('_ddTaskTypeChanged') : call('_ddCtTypeChanged');
  return html`${select({ label: 'Type', value: 'task', choices: types, change: changed, more: { id: `${form}Type` } })}
    ${field({ label: 'What', value: subject, more: { id: `${form}Subj`, autofocus: true } })}
    ${field({ label: 'Due', type: 'date', value: localDay(new Date()), more: { id: `${form}Due` } })}
    <div id="${form}MeetingRow" hidden>${field({ label: 'Time', type: 'time', more: { id: `${form}Time` } })}${select({ label: 'Duration', value: '30', choices: durations, more: { id: `${form}Dur` } })}</div>
    <p id="${form}MeetingHint" class="hint" hidden>Invite sends an invitation too.</p>
    <p class="dd-acts"><span class="grow"></span>
      ${button({ label: 'Cancel', small: true, press: form === 'ddTask' ? call('_ddCloseModal') : call('_ddWsBack') })}
      ${button({ label: 'Invite', icon: 'calendar', small: true, press: call('_ddTaskSave', form, true, element), more: { id: `${form}InviteBtn`, hidden: true } })}
      ${button({ label: 'Add', kind: 'primary', small: true, press: call('_ddTaskSave', form, false, element) })}</p>`;
}

function typeChanged(form: Form): void {
  const isMeeting = on._isMeetingType(typed(`${form}Type`));
  for (const part of ['MeetingRow', 'MeetingHint', 'InviteBtn']) show(form + part, isMeeting);
}

/** Only a meeting has a time and can be sent as an invitation. */
export function _ddTaskTypeChanged(): void {
  typeChanged('ddTask');
}

export function _ddCtTypeChanged(): void {
  typeChanged('ddCt');
}

/** Opens the task form in a dialog; the inbox borrows it for an account of its own. */
export function _ddAddTask(): void {
  on._ddModal('Add a task', formHtml('ddTask'));
}

/** The task form for the thread that is read, which stays in sight. */
export function threadTaskHtml(subject: string): Html {
  return html`<div class="dd-form">${formHtml('ddCt', subject)}</div>`;
}

/** Puts an activity on the chosen record, and invites `guests` to it. Gives the sentence of a refusal. */
export async function addActivity(
  activity: Partial<Activity>,
  guests?: readonly { email: string }[],
  { entityType, entityId, companyId }: ReturnType<typeof filedHere> = filedHere(),
): Promise<string> {
  const place = entityType === 'contact' ? { contactId: entityId } : {};
  const answer = await ask(createActivity, {
    action: 'create',
    activity: {
      entityType,
      entityId,
      ...(companyId && { companyId }),
      ...place,
      status: 'open',
      date: new Date().toISOString(),
      ...activity,
    },
  });
  if (!answer.ok) return answer.error || 'That could not be added.';
  if (guests) await on._zvInviteFor(answer.activity, guests);
  return '';
}

/** Those who are written to in the thread beside the form, or the chosen person. */
function guestsFor(form: Form): { email: string }[] {
  const thread = form === 'ddCt' && _ddState.threads[_ddState.threadSel];
  if (!thread) return _ddState.entityType === 'contact' ? [{ email: firstText(_ddState.record ?? {}, 'email') }] : [];
  const own = on._zvMeSet();
  return on._ddThreadPeople(thread).filter(({ email }) => !own[email]);
}

export async function _ddTaskSave(form: Form, invite: boolean, pressed: HTMLButtonElement): Promise<void> {
  const [activityType, subject, dueDate, time] = ['Type', 'Subj', 'Due', 'Time'].map((name) => typed(form + name)) as [
    string,
    string,
    string,
    string,
  ];
  if (pressed.disabled) return;
  if (!subject) return void showToast({ kind: 'error', title: 'Say what is to be done' });
  const slot = on._isMeetingType(activityType) ? slotOf(dueDate, time, Number(typed(`${form}Dur`))) : null;
  if (invite && !slot) return void showToast({ kind: 'error', title: 'Choose a day and a time first' });
  const times = slot && { meetingStart: slot.start.toISOString(), meetingEnd: slot.end.toISOString(), meetingTime: time };
  const done = atWork(pressed, 'Adding…');
  const failed = await addActivity({ activityType, subject, dueDate, ...times }, invite ? guestsFor(form) : undefined);
  done();
  if (failed) return void showToast({ kind: 'error', title: 'The task was not added', msg: failed });
  showToast({ kind: 'success', title: 'Task added' });
  if (form === 'ddTask') on._ddCloseModal();
  else on._ddWsBack();
  await showAgain('tasks');
}

export const tasks: DeepDiveSection = {
  key: 'tasks',
  label: 'Tasks',
  cards: ['activities'],
  isCard: true,
  tools: () => [button({ label: '+ Add task', small: true, kind: 'line', press: call('_ddAddTask') })],
};
