/** What is done with a task where the day lists it. */
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { type IconKey } from '#core/page/icons/icon.ts';
import { button, empty, facts, field, openDialog } from '#core/page/kit.ts';
import { linked } from '#core/page/linked.ts';
import { showToast } from '#core/page/toast.ts';
import { tableName } from '#core/shared/records.ts';
import { workdays } from '#ai/agents/shared/days.ts';
import { settleActivity, updateActivity } from '#day/calendar/shared/activity-routes.ts';
import { clockOf, daysOf } from '#day/calendar/shared/activity-days.ts';
import { typeLabel } from '#day/calendar/shared/activity-types.ts';
import { dueDay } from '#day/calendar/shared/due.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { clockText } from '#book/records/shared/time-of-day.ts';
import type { TodayTask } from '../../shared/morning-brief.ts';
import { _briefData, briefTouched } from './state.ts';

/** A task as its window shows it. */
export type ShownTask = Pick<
  TodayTask,
  'id' | 'subject' | 'activityType' | 'dueDate' | 'overdue' | 'linkedType' | 'linkedId' | 'linkedName' | 'detail' | 'meetingTime'
> & { isDone?: boolean };

/** Whether the open window shows a task that was done. */
let isDoneShown = false;

export function _briefTaskIcon(activityType: string): IconKey {
  const type = activityType.toLowerCase();
  if (type.includes('meeting') || type === 'demo') return 'video';
  if (type.includes('call') || type === 'phone') return 'phone';
  if (type.includes('email') || type === 'mail') return 'mail';
  if (type.includes('note')) return 'text';
  return type.includes('linkedin') || type.includes('social') ? 'users' : 'check';
}

const failed = (title: string, msg: string): void => void showToast({ kind: 'error', title, msg });
const fadeMs = 250;

/** Completes a task from a list; its row goes, and the last one leaves the empty note. */
export async function _briefTodayDone(id: string, box: HTMLInputElement): Promise<void> {
  box.disabled = true;
  const answer = await ask(settleActivity, { action: 'complete', activityId: id });
  if (!answer.ok) {
    [box.checked, box.disabled] = [false, false];
    return failed('Could not complete', answer.error);
  }
  if (_briefData) _briefData.today = _briefData.today.filter((task) => task.id !== id);
  on._actSayDone(answer.activity);
  const line = box.closest<HTMLElement>('[data-task]');
  briefTouched();
  line?.animate([{ opacity: 1 }, { opacity: 0 }], { duration: fadeMs, fill: 'forwards' });
  setTimeout(() => {
    const rows = line?.closest('#briefTodayRows');
    line?.remove();
    if (rows && !rows.querySelector('[data-task]')) document.getElementById('briefTodayEmpty')?.removeAttribute('hidden');
  }, fadeMs);
}

function known(id: string): ShownTask | undefined {
  const due = _briefData?.today.find((task) => task.id === id);
  const meeting = due ? undefined : _briefData?.meetings.find(({ source, activityId }) => source === 'activity' && activityId === id);
  if (!meeting) return due;
  const { title: subject, activityType, start, detail, time: meetingTime } = meeting;
  // One that is on no record may still say with whom it is.
  const [linkedType, linkedId, linkedName] = meeting.linkedId
    ? [meeting.linkedType, meeting.linkedId, meeting.linkedName]
    : [meeting.prospectType, meeting.prospectId, meeting.prospectName];
  return {
    id,
    subject,
    activityType: activityType || 'online_meeting',
    dueDate: dueDay(start),
    overdue: false,
    linkedType,
    linkedId,
    linkedName,
    detail,
    meetingTime,
  };
}

export function _briefTaskOpen(id: string): void {
  const task = known(id);
  if (task) _briefTaskModalRender(task);
  else void _briefTaskOpenAny(id);
}

async function nameOf(type: string, id: string): Promise<string> {
  const answer = id && (await ask(oneRecord, { type: tableName(type), id }));
  return answer && answer.ok ? displayName(type, answer.record) : '';
}

/** Opens a task that the brief does not list; one that can't be read leads to the calendar. */
export async function _briefTaskOpenAny(id: string): Promise<void> {
  const answer = await ask(oneRecord, { type: tableName('activity'), id });
  const task = answer.ok ? (answer.record as Activity) : undefined;
  if (!task) return void on.goPanel('activities');
  const { companyId = '', contactId = '', entityType = '', entityId = '' } = task;
  const listed = [on._wrapData?.open, on._wrapData?.ahead, on._wrapData?.done].flatMap((rows) => rows ?? []).find((row) => row.id === id);
  const own = entityId ? [entityType, entityId] : companyId ? ['company', companyId] : ['contact', contactId];
  const [linkedType = '', linkedId = ''] = listed?.linkedId ? [listed.linkedType, listed.linkedId] : own;
  _briefTaskModalRender({
    id,
    subject: task.subject || task.title || 'Task',
    activityType: task.activityType || task.type || 'task',
    dueDate: daysOf(task).dateKey,
    overdue: false,
    linkedType: linkedId ? linkedType : '',
    linkedId,
    linkedName: listed?.linkedName || task.entityName || (await nameOf(linkedType, linkedId)),
    detail: task.notes || task.details || task.description || '',
    meetingTime: clockOf(task),
    isDone: task.status === 'done',
  });
}

function about({ linkedType, linkedId, linkedName }: ShownTask): Html | string {
  if (!linkedId) return linkedName || 'Nobody yet';
  return html`<button type="button" class="link" onclick="${call('_briefTaskGo', linkedType, linkedId)}">${linkedName || 'Open the record'}</button>`;
}

export function _briefTypeLabel(activityType: string): string {
  return typeLabel(activityType, on._activityTypes) || 'Task';
}

/** The day that the window offers: for what is due or late the next working day, for anything else its own. */
function dayToOffer({ dueDate, isDone }: ShownTask): string {
  return isDone || dueDate > localDay(new Date()) ? dueDate : workdays(1);
}

export function _briefTaskModalRender(task: ShownTask): void {
  _briefTaskClose();
  const { id, subject, activityType, dueDate, detail, meetingTime, isDone = false } = task;
  isDoneShown = isDone;
  const when = [nearDay(dueDate), clockText(meetingTime)].filter(Boolean).join(', ');
  const resched = call('_briefTaskResched', id, element);
  const move = !isDone && { end: button({ label: 'Reschedule', small: true, kind: 'line', press: resched }) };
  openDialog({
    id: 'briefTaskModal',
    title: subject || 'Task',
    width: 520,
    body: html`${facts([
      ['What', _briefTypeLabel(activityType)],
      ['About', about(task)],
      ['Due', when || 'No day'],
    ])}
      ${detail ? html`<p class="brief-detail">${linked(detail)}</p>` : empty({ text: 'No notes on it.' })}
      ${field({ label: isDone ? 'Due' : 'Move to', type: 'date', value: dayToOffer(task), ...move, more: { id: 'briefTaskDue' } })}`,
    actions: [
      ...(dueDate ? [button({ label: 'Calendar', icon: 'calendar', press: call('_briefTaskDay', dueDate) })] : []),
      button({ label: 'Delete', kind: 'danger', press: call('_briefTaskDelete', id, element) }),
      isDone
        ? button({ label: 'Take it up again', kind: 'primary', press: resched })
        : button({ label: 'Done', kind: 'primary', press: call('_briefTaskDone', id, element) }),
    ],
  });
}

export function _briefTaskClose(): void {
  document.querySelector<HTMLDialogElement>('#briefTaskModal')?.close();
}

/** Shows the calendar at the task's day. */
export function _briefTaskDay(day: string): void {
  _briefTaskClose();
  void on._briefOpenCal(`${day}T12:00`);
}

export function _briefTaskGo(type: string, id: string): void {
  _briefTaskClose();
  on._briefGo(type, id);
}

/** The pages that list tasks, as far as they were opened. */
async function redraw(): Promise<void> {
  if (_briefData) await on._briefRenderPage();
  if (on._triageData) await on._triageRenderPage();
  if (on._wrapData) await on._wrapRenderPage();
}

interface Change<Answer extends { ok: true }> {
  request: Promise<Answer | { ok: false; error: string }>;
  done: { title: string; msg?: string } | ((answer: Answer) => void);
  refused: string;
  press: HTMLButtonElement;
  busy: string;
}

/** A refusal is said, and leaves the window as it is. */
async function change<Answer extends { ok: true }>({ request, done, refused, press, busy }: Change<Answer>): Promise<void> {
  const rest = atWork(press, busy);
  const answer = await request;
  rest();
  if (!answer.ok) return failed(refused, answer.error);
  _briefTaskClose();
  if (typeof done === 'function') done(answer);
  else showToast({ kind: 'success', ...done });
  await redraw();
}

/** A task that was done is open again by that. */
async function moveTo(dueDate: string, activityId: string): Promise<{ ok: true } | { ok: false; error: string }> {
  const opened = isDoneShown ? await ask(settleActivity, { action: 'reopen', activityId }) : undefined;
  return opened?.ok === false ? opened : ask(updateActivity, { action: 'update', activityId, updates: { dueDate } });
}

export async function _briefTaskResched(id: string, press: HTMLButtonElement): Promise<void> {
  const dueDate = document.querySelector<HTMLInputElement>('#briefTaskDue')?.value ?? '';
  if (!dueDate) return void showToast({ kind: 'error', title: 'Pick a date' });
  await change({
    request: moveTo(dueDate, id),
    done: { title: isDoneShown ? 'Open again' : 'Rescheduled', msg: `Now due ${nearDay(dueDate)}` },
    refused: 'Could not update',
    press,
    busy: 'Saving…',
  });
}

export function _briefTaskDone(id: string, press: HTMLButtonElement): Promise<void> {
  const request = ask(settleActivity, { action: 'complete', activityId: id });
  return change({ request, done: ({ activity }) => on._actSayDone(activity), refused: 'Could not update', press, busy: 'Saving…' });
}

export async function _briefTaskDelete(id: string, press: HTMLButtonElement): Promise<void> {
  if (!(await on.showConfirm('Delete this task permanently?', ['This cannot be undone.'], 'Delete'))) return;
  const request = ask(settleActivity, { action: 'delete', activityId: id });
  await change({ request, done: { title: 'Task deleted' }, refused: 'Could not delete', press, busy: 'Deleting…' });
}
