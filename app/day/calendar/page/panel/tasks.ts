import { ask } from '#core/page/ask.ts';
import { typed } from '#core/page/form-lines.ts';
import { changedById } from '#core/page/changed-fields.ts';
import { call, on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { button, field, select, textArea } from '#core/page/kit.ts';
import { replaceText } from '#core/page/replace-text.ts';
import type { ToastOptions } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { localClock } from '../../shared/activity-days.ts';
import { createActivity, settleActivity, updateActivity } from '../../shared/activity-routes.ts';
import { slotOf } from '../../shared/slot.ts';
import { _actSayDone, addedToMeeting, forGood } from '../activities/add.ts';
import { typeChoices } from '../activities/add-form.ts';
import { savedToast } from '../activities/new-time.ts';
import { _actBuildEvents, _actState, type Entry, notesOf, typeOf } from './entries.ts';
import { loadActivitiesPanel } from './screen.ts';
import { _actTaskCtx, _actTaskForClear, showTaskFor, taskForField } from './task-for.ts';
import { tickedIds } from './views.ts';
import { closeButton, closeWindow, openWindow } from './window.ts';

/** What the ids of a form's fields begin with. */
type Form = 'actTask' | 'actEdit';
type Values = Record<'type' | 'subject' | 'day' | 'time' | 'until' | 'notes', string>;

const untilTip = 'For something that spans several days — a conference, a trip. Leave empty for a single day.';

function fields(form: Form, { type = 'task', subject, day, time, until, notes }: Partial<Values>, whom?: Html): Html[] {
  return [
    select({ label: 'Type', value: type, choices: typeChoices(type), more: { id: `${form}Type` } }),
    field({ label: 'Subject', value: subject, more: { id: `${form}Subj`, placeholder: 'What to do…', autofocus: true } }),
    html`${whom}`,
    field({ label: 'Day', type: 'date', value: day, more: { id: `${form}Due` } }),
    field({ label: 'Time', type: 'time', value: time, more: { id: `${form}Time` } }),
    field({ label: 'Runs until', type: 'date', value: until, more: { id: `${form}End`, title: untilTip } }),
    textArea({ label: 'Notes', value: notes, more: { id: `${form}Notes`, placeholder: 'Notes / details…' } }),
  ];
}

function valuesOf(form: Form): Values {
  const read = (name: string): string => typed(form + name);
  return {
    type: read('Type') || 'task',
    subject: read('Subj'),
    day: read('Due'),
    time: read('Time'),
    until: read('End'),
    notes: read('Notes'),
  };
}

const foot = (label: string, press: Call): Html[] => [
  closeButton('Cancel'),
  button({ label, kind: 'primary', press, more: { type: 'submit', id: 'actSaveBtn' } }),
];

function slotIn({ day, time }: Values, minutes = 0): Partial<Activity> | null {
  const slot = slotOf(day, time, minutes);
  return slot && { meetingStart: slot.start.toISOString(), meetingEnd: slot.end.toISOString(), meetingTime: time };
}

/** Tells how a write went, and shows what is stored now. A form that was refused stays, with what was typed. */
async function write<Done extends { ok: true }>(
  request: Promise<Done | Refused>,
  done: string | ((answer: Done) => ToastOptions | void),
  failed: string,
): Promise<void> {
  const save = document.querySelector<HTMLButtonElement>('#actSaveBtn');
  if (save) save.disabled = true;
  const answer = await request;
  if (answer.ok || !save) closeWindow();
  else save.disabled = false;
  const said = !answer.ok
    ? ({ kind: 'error', title: failed, msg: answer.error } as const)
    : typeof done === 'string'
      ? ({ kind: 'success', title: done } as const)
      : done(answer);
  if (said) on.showToast(said);
  await loadActivitiesPanel();
  if (on._briefData) await on._briefRenderPage();
}

const mentionKey = 'actTask';

/** The day that the open form began with because nobody had named one. */
let assumedDay = '';

export function _actAddTask(dayKey = ''): void {
  assumedDay = dayKey ? '' : localDay(new Date());
  const whom = html`<div id="mchips_${mentionKey}" class="note-chips"></div>${taskForField()}`;
  openWindow({
    title: 'Add task',
    body: fields('actTask', { day: dayKey || assumedDay }, whom),
    actions: foot('Add task', call('_actAddTaskSave')),
  });
  on._mentionClear(mentionKey);
  on._mentionAttach('actTaskSubj', mentionKey);
  showTaskFor();
}

/** An account that is mentioned counts before one that was picked. */
function owners(): Partial<Activity> {
  const mentions = [...on._mentionGet(mentionKey)];
  const contactIds = mentions.filter(({ type }) => type === 'contact').map(({ id }) => id);
  const { contactId, opportunityId } = _actTaskCtx;
  const companyId = mentions.find(({ type }) => isAccount(type ?? ''))?.id ?? _actTaskCtx.companyId;
  return {
    ...(mentions.length && { mentions }),
    ...(contactIds.length && { contactIds }),
    ...(companyId && { companyId }),
    ...(contactId && { contactId }),
    ...(opportunityId && { opportunityId }),
  };
}

/** A task without a day tells of something that is done. */
export async function _actAddTaskSave(): Promise<void> {
  const values = valuesOf('actTask');
  const { type, subject, day, until, notes } = values;
  if (!subject && (!day || day === assumedDay)) return void on.showToast({ kind: 'error', title: 'Add a subject or a date' });
  const whom = typed('actTaskFor');
  if (whom)
    return void on.showToast({ kind: 'error', title: 'Whom is it for?', msg: `Choose “${whom}” from the list, or empty the line.` });
  const now = new Date().toISOString();
  const activity: Partial<Activity> = {
    activityType: type,
    subject,
    dueDate: day,
    date: now,
    ...(day ? { status: 'open' } : { status: 'done', completedAt: now }),
    ...(day && until > day && { endDate: until }),
    ...(notes && { notes }),
    ...owners(),
    ...slotIn(values),
  };
  const request = ask(createActivity, { action: 'create', activity });
  void request.then(({ ok }) => ok && _actTaskForClear());
  const added: ToastOptions = { kind: 'success', title: 'Task added', ...(!day && { msg: 'It has no day, so it counts as done.' }) };
  await write(request, (answer) => (answer.foldedInto ? addedToMeeting(answer.activity) : added), 'Could not add');
}

/** What the editor is open for. The calendar may have been read long before, or not for that day. */
let edited: Entry | undefined;

export async function _actEditTask(id: string): Promise<void> {
  const answer = await ask(oneRecord, { type: 'activity', id });
  const known = _actState.events.find(({ ref }) => ref && String(ref.id) === String(id));
  const entry = 'record' in answer ? _actBuildEvents([answer.record as Activity], [])[0] : known;
  if (!entry?.ref) return void on.showToast({ kind: 'error', title: 'Task not found' });
  edited = entry;
  const { ref } = entry;
  const values = {
    type: typeOf(ref) || 'task',
    subject: ref.subject || ref.title || '',
    day: entry.dateKey,
    time: entry.allDay ? (ref.meetingTime ?? '') : localClock(new Date(entry.startMs)),
    until: ref.endDate?.slice(0, 10) ?? '',
    notes: notesOf(ref),
  };
  openWindow({ title: 'Edit task', body: fields('actEdit', values), actions: foot('Save', call('_actEditTaskSave', id)) });
}

/** A meeting keeps its length; without a time it stands on its whole day. */
export function _actEditTaskSave(id: string): Promise<void> {
  const [values, { startMs = 0, endMs = 0, allDay, ref } = {} as Partial<Entry>] = [valuesOf('actEdit'), edited];
  const minutes = !allDay && endMs > startMs ? (endMs - startMs) / 60_000 : ref?.meetingDurationMin;
  const when = changedById({ day: 'actEditDue', time: 'actEditTime' });
  // It may have been moved while its window was open: only a day or time that was changed here is sent.
  const updates: Partial<Activity> = {
    ...changedById({ activityType: 'actEditType', subject: 'actEditSubj', endDate: 'actEditEnd', notes: 'actEditNotes' }),
    ...(Object.keys(when).length > 0 && {
      dueDate: values.day,
      ...(slotIn(values, minutes) ?? { meetingStart: '', meetingEnd: '', meetingTime: '' }),
    }),
  };
  const notesThen = updates.notes === undefined ? undefined : { notes: ref?.notes ?? '' };
  const saved = replaceText(notesThen, (before) => ask(updateActivity, { action: 'update', activityId: id, updates, before }));
  return write(saved, ({ activity }) => savedToast('Task updated', activity, ref?.meetingStart), 'Could not update');
}

export function _actCompleteActivity(activityId: string): Promise<void> {
  const request = ask(settleActivity, { action: 'complete', activityId });
  return write(request, ({ activity }) => _actSayDone(activity, 'Marked done'), 'Could not update');
}

export function _actReopenActivity(activityId: string): Promise<void> {
  return write(ask(settleActivity, { action: 'reopen', activityId }), 'Reopened', 'Could not update');
}

export async function _actDeleteTask(activityId: string): Promise<void> {
  if (await on.showConfirm('Delete this task?', forGood, 'Delete'))
    await write(ask(settleActivity, { action: 'delete', activityId }), 'Task deleted', 'Could not delete');
}

export async function _actDeleteSelected(): Promise<void> {
  const ids = tickedIds();
  const warning = 'They are removed from the calendar and every list. This cannot be undone.';
  if (!ids.length || !(await on.showConfirm(`Delete ${counted(ids.length, 'task')}?`, [warning], 'Delete'))) return;
  let failed = 0;
  for (const activityId of ids) if (!(await ask(settleActivity, { action: 'delete', activityId })).ok) failed++;
  on.showToast({ kind: failed ? 'warning' : 'success', title: `${ids.length - failed} deleted${failed ? `, ${failed} failed` : ''}` });
  await loadActivitiesPanel();
}
