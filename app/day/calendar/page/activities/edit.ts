import { ask } from '#core/page/ask.ts';
import { changedById } from '#core/page/changed-fields.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, field, openDialog, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { replaceText } from '#core/page/replace-text.ts';
import type { Refused } from '#core/shared/route.ts';
import { type Activity, isToDo } from '#book/notes/shared/activity.ts';
import { noteBehind } from '#book/notes/shared/promise.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import { orgRoster } from '#team/organization/shared/routes.ts';
import { clockOf, daysOf } from '../../shared/activity-days.ts';
import { type Stored, updateActivity } from '../../shared/activity-routes.ts';
import { _activitiesCache } from './cache.ts';
import { typeChoices } from './add-form.ts';
import { subjectOf } from './card.ts';
import { slotOf } from '../../shared/slot.ts';
import { valueOf } from './conflicts.ts';
import { savedToast } from './new-time.ts';

/** A history tells of activities also where no card lists them. */
async function read(id: string): Promise<Activity | undefined> {
  const answer = await ask(oneRecord, { type: 'activity', id });
  if ('record' in answer) _activitiesCache[id] = answer.record as Activity;
  else on.showToast({ kind: 'error', title: 'That activity is not there any more' });
  return _activitiesCache[id];
}

const colleaguesId = 'actColleagues';

/** A task goes to the colleague whose whole name stands on it. */
async function offerColleagues(): Promise<void> {
  const answer = await ask(orgRoster, {});
  const names = answer.ok ? answer.people.filter(({ hasInstance }) => hasInstance).map(({ name }) => name) : [];
  drawInto(colleaguesId, html`${names.map((name) => html`<option value="${name}"></option>`)}`);
}

/** Shows one activity, to be read and changed. */
export async function _activityDetailModal(id: string): Promise<void> {
  const activity = _activitiesCache[id] ?? (await read(id));
  if (!activity) return;
  const earlier = document.querySelector<HTMLDialogElement>('#activityDetail');
  earlier?.close();
  earlier?.remove();
  const { activityType = '', subject, notes, assignee } = activity;
  const noteId = noteBehind(activity);
  const isNoteHere = noteId !== undefined && Object.hasOwn(on._ceNotesCache, noteId);
  const settle = isToDo(activity) ? (['Mark as done', 'complete'] as const) : (['Take it up again', 'reopen'] as const);
  const opened = openDialog({
    id: 'activityDetail',
    title: subjectOf(activity),
    width: 480,
    body: [
      select({ label: 'Type', value: activityType, choices: typeChoices(activityType), more: { id: 'actEditType' } }),
      field({ label: 'Description', value: subject, more: { id: 'actEditSubject' } }),
      field({ label: 'Due', type: 'date', value: daysOf(activity).dateKey, more: { id: 'actEditDue' } }),
      field({ label: 'Time', type: 'time', value: clockOf(activity), more: { id: 'actEditTimeR' } }),
      html`${field({ label: 'Who', value: assignee, more: { id: 'actEditAssignee', list: colleaguesId } })}<datalist id="${colleaguesId}"></datalist>`,
      textArea({ label: 'Notes', value: notes, rows: 5, more: { id: 'actEditNotes' } }),
      html`${isNoteHere && button({ label: 'See the note it comes from', icon: 'note', small: true, press: call('_actShowNote', element, noteId) })}<p id="actEditStatus" role="status"></p>`,
    ],
    actions: [
      button({ label: 'Delete', icon: 'trash', kind: 'danger', press: call('_activityDelete', id) }),
      html`<span class="grow"></span>`,
      button({ label: settle[0], press: call('_activitySettle', id, settle[1], element) }),
      button({ label: 'Save', kind: 'primary', press: call('_activityEditSave', id), more: { type: 'submit' } }),
    ],
  });
  // Enter in a line presses Save, which may be refused: the window stays.
  opened.querySelector('form')?.addEventListener('submit', (sent) => sent.preventDefault());
  keepsTyped(opened);
  void offerColleagues();
}

export function _actShowNote(pressed: Element, noteId: string): void {
  on._dialogClose(pressed);
  on._zvNoteJumpTo(noteId);
}

/** The calendar slot that the form gives an activity: a moved meeting keeps its length, unless it took whole days; one without a day or a time leaves its slot. */
function slotFields(known: Activity | undefined, day: string, time: string): Partial<Activity> {
  const length = Date.parse(known?.meetingEnd ?? '') - Date.parse(known?.meetingStart ?? '');
  const slot = slotOf(day, time, length > 0 && !known?.allDay ? length / 60_000 : 0);
  if (slot) return { meetingStart: slot.start.toISOString(), meetingEnd: slot.end.toISOString(), meetingTime: time };
  return !(day && time) && known && clockOf(known) ? { meetingStart: '', meetingEnd: '', meetingTime: '' } : {};
}

function say(text: string, isWrong = false): void {
  const line = document.getElementById('actEditStatus');
  if (line) line.innerHTML = html`<span class="${isWrong ? 'why' : 'muted'}">${text}</span>`.text;
}

/** What was changed in the open window. */
function changesOf(id: string): Partial<Activity> {
  const when = changedById({ dueDate: 'actEditDue', time: 'actEditTimeR' });
  const [dueDate, time] = [valueOf('actEditDue'), valueOf('actEditTimeR')];
  // A meeting may have been moved while its window was open: only a day or time that was changed here is sent.
  return {
    ...changedById({ activityType: 'actEditType', subject: 'actEditSubject', notes: 'actEditNotes', assignee: 'actEditAssignee' }),
    ...(Object.keys(when).length > 0 && { dueDate, ...slotFields(_activitiesCache[id], dueDate, time) }),
  };
}

function store(id: string, updates: Partial<Activity>): Promise<Stored | Refused> {
  const notes = document.querySelector<HTMLTextAreaElement>('#actEditNotes')?.defaultValue ?? '';
  return replaceText(updates.notes === undefined ? undefined : { notes }, (before) =>
    ask(updateActivity, { action: 'update', activityId: id, updates, before }),
  );
}

/** Saves what was typed before the window goes for another reason; false when that was refused, which the window says. */
export async function saveTyped(id: string): Promise<boolean> {
  const updates = changesOf(id);
  if (!Object.keys(updates).length) return true;
  const answer = await store(id, updates);
  if (!answer.ok) say(answer.error || 'Save failed', true);
  return answer.ok;
}

export async function _activityEditSave(id: string): Promise<void> {
  say('Saving…');
  const updates = changesOf(id);
  const before = _activitiesCache[id];
  const answer = await store(id, updates);
  if (!answer.ok) return say(answer.error || 'Save failed', true);
  const { activity, missedBy } = answer;
  _activitiesCache[id] = activity;
  on.showToast(savedToast('Activity updated', activity, before?.meetingStart));
  if (missedBy) {
    const msg = `${missedBy} doesn’t have its account. Share that with them first, or tell them yourself.`;
    on.showToast({ kind: 'warning', title: `The task does not reach ${missedBy}`, msg, persistent: true });
  }
  void _activityDetailModal(id);
  await on._zvCardRefresh(['activities', 'notes']);
}
