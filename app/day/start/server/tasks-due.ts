import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import type { Lite, Store } from '#core/server/store.ts';
import { isTableName } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { type Fields, firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { type DueTask, tasksDue } from '../shared/tasks-due.ts';

export const taskFields = ['subject', 'status', 'dueDate', 'meetingStart', 'contactId', 'companyId', 'entityType', 'entityId'] as const;
type Task = Readonly<Lite<(typeof taskFields)[number]>>;

export function dueDay({ dueDate }: Task): string {
  const due = String(dueDate ?? '');
  return /^\d{4}-\d{2}-\d{2}$/.test(due) ? due : localDay(new Date(due)) || due.slice(0, 10);
}

/** A task that is still to do by a day; a meeting is none, for it has its hour. */
export function isUndone({ dueDate, meetingStart, status }: Task): boolean {
  return Boolean(dueDate) && !meetingStart && !['done', 'cancelled'].includes(String(status));
}

export function isDue(task: Task, today: string): boolean {
  return isUndone(task) && dueDay(task) <= today;
}

type Ref = NonNullable<DueTask['ref']>;

export function refOf({ entityType, entityId, contactId, companyId }: Task): Ref | undefined {
  if (entityType && entityId) return { type: String(entityType), id: String(entityId) };
  const [type, id] = contactId ? ['contact', contactId] : ['company', companyId];
  return id ? { type, id: String(id) } : undefined;
}

/** Whose a task is: the person, another record it is about, and the company, without what the subject says already. */
export function actWho(store: Store, task: Task, ref: Ref | undefined): string {
  const read = (type: string, id: unknown): Fields => ({ ...(id && isTableName(type) ? store.get(type, String(id)) : null) });
  const other = ref && !['contact', 'company'].includes(ref.type) ? read(ref.type, ref.id) : {};
  const person = read('contact', ref?.type === 'contact' ? ref.id : task.contactId || other['contactId']);
  const company = read('company', ref?.type === 'company' ? ref.id : task.companyId || other['companyId'] || person['companyId']);
  const names = [
    displayName('contact', person),
    firstText(other, 'name', 'title', 'subject', 'companyName'),
    firstText(company, 'companyName', 'name') || firstText(person, 'company'),
  ];
  const said = String(task.subject ?? '').toLowerCase();
  return [...new Set(names)].filter((name) => name && !said.includes(name.toLowerCase())).join(' · ');
}

async function readDue({ store }: App): Promise<{ ok: true; today: string; rows: DueTask[] }> {
  const today = localDay(new Date());
  const tasks: { due: string; task: Task }[] = [];
  await eachInSteps(await store.findLiteSoon('activity', taskFields), (task) => {
    if (isDue(task, today)) tasks.push({ due: dueDay(task), task });
  });
  const rows: DueTask[] = [];
  await eachInSteps(await sortInSteps(tasks, (a, b) => (a.due < b.due ? -1 : Number(a.due > b.due))), ({ due, task }) => {
    const ref = refOf(task);
    rows.push({
      id: task.id,
      subject: String(task.subject ?? ''),
      who: actWho(store, task, ref),
      due,
      overdue: due < today,
      ...(ref && { ref }),
    });
  });
  return { ok: true, today, rows };
}

export const answerTasksDue: Answered = answer(tasksDue, {}, (_, app) => readDue(app));
