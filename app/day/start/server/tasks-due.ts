import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, service, type Answered, type Provided, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { refuse } from '#core/server/reply.ts';
import { isTableName, type Table } from '#core/shared/records.ts';
import { isOver } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { moveWithDate } from '#day/calendar/shared/activity-days.ts';
import { wall } from '#mail/filing/server/door.ts';
import { teammates } from '#team/sync/server/door.ts';
import { actOnTask, type DueTask, taskMoves, tasksDue } from '../shared/tasks-due.ts';
import { dueDay, dueTasks, linesOfTasks, refOf, titleOf } from './agenda.ts';

/** So many days after a day; empty for what is no day. */
export function addDays(day: string, days: number): string {
  const [year = 0, month = 0, date = 0] = /^\d{4}-\d{2}-\d{2}$/.test(day) ? day.split('-').map(Number) : [];
  return year ? localDay(new Date(year, month - 1, date + days)) : '';
}

/** The Monday after a day; from a Monday, the next one. */
export function nextMonday(day: string): string {
  const weekday = new Date(`${day}T12:00`).getDay();
  return addDays(day, (8 - weekday) % 7 || 7);
}

/** The new due date in the form of the old one: a time keeps its hour on the new day. */
export function moveDue(due: string | undefined, day: string): string {
  const before = new Date(due ?? '');
  if (!due || /^\d{4}-\d{2}-\d{2}$/.test(due) || Number.isNaN(before.getTime())) return day;
  const moved = new Date(`${day}T00:00`);
  moved.setHours(before.getHours(), before.getMinutes(), before.getSeconds());
  return moved.toISOString();
}

interface DueTasks {
  today: string;
  rows: readonly DueTask[];
}
export const dueRows: Service<() => Promise<DueTasks>> = service('the tasks that are due');

/** The home page and the brief ask on every visit; each task takes the reading of a person and a company. */
export const dueService: Provided = provide(dueRows, (app: App) => {
  const { store } = app;
  /** The tables whose records the tasks name. */
  let named = new Set<Table>();
  const version = (): string =>
    [
      localDay(new Date(app.now())),
      ...app.use(teammates).ownInstalls(),
      store.tableVersion('activity'),
      app.use(wall).version(),
      ...[...named].map(store.tableVersion),
    ].join(' ');

  return keptBy(app, 'the tasks that are due', version, async () => {
    const { today, tasks } = await dueTasks(app);
    const memo = new Map<string, Fields>();
    const lineOf = linesOfTasks(app, memo);
    const rows: DueTask[] = [];
    await eachInSteps(tasks, (task) => {
      const [ref, due] = [refOf(task), dueDay(task)];
      const who = lineOf(task);
      rows.push({ id: task.id, subject: titleOf(task), who, due, overdue: due < today, ...(ref && { ref }) });
    });
    named = new Set([...memo.keys()].map((key) => key.slice(0, key.indexOf(':'))).filter(isTableName));
    return { today, rows };
  });
});

export const taskRoutes: Answered[] = [
  answer(tasksDue, {}, async (_, app) => ({ ok: true, ...(await app.use(dueRows)()) })),
  answer(actOnTask, { id: z.string(), action: z.enum(taskMoves) }, async ({ id, action }, { store, now }) => {
    const task = store.get('activity', id);
    if (!task) return refuse(404, 'That task is gone: it may have been deleted.');
    if (isOver(task)) return action === 'done' ? { ok: true, action } : refuse(409, 'That task was done or cancelled meanwhile.');
    const today = localDay(new Date(now()));
    const due = action === 'done' ? undefined : moveDue(task.dueDate, action === 'tomorrow' ? addDays(today, 1) : nextMonday(today));
    const done = { status: 'done', completedAt: new Date(now()).toISOString() };
    const moved = due && { dueDate: due, ...moveWithDate(task, { dueDate: dueDay({ dueDate: due }) }) };
    await store.patch('activity', id, moved || done, { reason: 'start-tasks' });
    return { ok: true, action, ...(due && { due }) };
  }),
];
