// The tasks that a note speaks of, put on the list with one press.
import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, openDialog } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { activitiesFor, activityList, createActivity, placeOn } from '#day/calendar/shared/activity-routes.ts';
import { _notesDetectTasks, type NoteTask, taskDay } from '../../shared/detect-tasks.ts';
import { followUpDay } from '../../shared/follow-up.ts';
import { textOf, type Note } from '../../shared/note.ts';
import { promisedActivityId } from '../../shared/promise.ts';
import { _noteTs } from '../../shared/row.ts';
import { _ceNotesCache } from './cache.ts';

/** Offered on a note that speaks of something to do. */
export function tasksButton(note: Note): Html | '' {
  const count = _notesDetectTasks(textOf(note)).length;
  return count ? button({ label: counted(count, 'task'), icon: 'check', small: true, press: call('_noteTasksOpen', note.id) }) : '';
}

/** Whether a task of the note was made before: from here, or when the note promised to follow up. */
async function listedTasks(note: Note): Promise<(task: NoteTask) => boolean> {
  const answer = await ask(activityList, activitiesFor(note.entityType ?? 'company', note.entityId ?? ''));
  const known = answer.ok ? answer.activities : [];
  const subjects = new Set(known.map(({ subject }) => subject?.toLowerCase()));
  const isPromised = known.some(({ id }) => id === promisedActivityId(note));
  return ({ subject, notes }) => subjects.has(subject.toLowerCase()) || (isPromised && followUpDay(notes, new Date()) !== null);
}

export async function _noteTasksOpen(noteId: string): Promise<void> {
  const note = _ceNotesCache[noteId];
  if (!note) return;
  const tasks = _notesDetectTasks(textOf(note));
  const isListed = await listedTasks(note);
  const choice = (task: NoteTask, at: number): Html => {
    const listed = isListed(task);
    const label = listed ? `${task.subject} (on the list already)` : task.subject;
    return html`<p>${checkbox({ label, checked: !listed, value: String(at), more: { 'data-note-task': '' } })}</p>`;
  };
  openDialog({
    title: 'Put these on your list',
    width: 560,
    body: tasks.map(choice),
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Add tasks', kind: 'primary', press: call('_noteTasksAdd', noteId, element) }),
    ],
  });
}

/** Adds those that are ticked, each for the day that it names, else for today. */
export async function _noteTasksAdd(noteId: string, pressed: HTMLButtonElement): Promise<void> {
  const note = _ceNotesCache[noteId];
  const boxes = [...(pressed.closest('dialog')?.querySelectorAll<HTMLInputElement>('[data-note-task]:checked') ?? [])];
  if (!note || !boxes.length) return on._dialogClose(pressed);
  pressed.disabled = true;
  const tasks = _notesDetectTasks(textOf(note));
  const place = placeOn(note.entityType ?? 'company', { id: note.entityId ?? '', companyId: note.companyId });
  let added = 0;
  for (const box of boxes) {
    const task = tasks[Number(box.value)];
    if (!task) continue;
    const dueDate = taskDay(task, new Date(_noteTs(note) || Date.now()), new Date());
    const answer = await ask(createActivity, {
      action: 'create',
      activity: { ...place, activityType: 'task', status: 'open', ...task, dueDate },
    });
    if (!answer.ok) {
      pressed.disabled = false;
      return void on.showToast({ kind: 'error', title: 'Not every task was added', msg: answer.error });
    }
    // What is on the list is not added again by a second press.
    box.checked = false;
    added += 1;
  }
  on._dialogClose(pressed);
  on.showToast({ kind: 'success', title: `${counted(added, 'task')} added` });
}
