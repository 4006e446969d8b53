import { route, type Route } from '#core/shared/route.ts';
import type { RecordRef } from './view.ts';

export interface DueTask {
  id: string;
  subject: string;
  /** The person, the record and the company it is about, as far as the subject doesn't name them. */
  who: string;
  /** `YYYY-MM-DD`. */
  due: string;
  overdue: boolean;
  /** The record it is about. */
  ref?: RecordRef;
}
const path = '/api/start/tasks-due';
/** The open tasks of today and of the days before, the oldest first. */
export const tasksDue: Route<Record<never, never>, { ok: true; today: string; rows: readonly DueTask[] }> = route('GET', path);

export const taskMoves = ['done', 'tomorrow', 'nextweek'] as const;
export type TaskMove = (typeof taskMoves)[number];
/** Ends a task, or gives it another day; its hour stays. */
export const actOnTask: Route<{ id: string; action: TaskMove }, { ok: true; action: TaskMove; due?: string }> = route(
  'POST',
  `${path}/act`,
);
