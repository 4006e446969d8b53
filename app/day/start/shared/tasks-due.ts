import { route, type Route } from '#core/shared/route.ts';

export interface DueTask {
  id: string;
  subject: string;
  /** The person, the record and the company it is about, as far as the subject doesn't name them. */
  who: string;
  /** `YYYY-MM-DD`. */
  due: string;
  overdue: boolean;
  /** The record it is about. */
  ref?: { type: string; id: string };
}
/** The open tasks of today and of the days before, the oldest first. */
export const tasksDue: Route<Record<never, never>, { ok: true; today: string; rows: DueTask[] }> = route('GET', '/api/start/tasks-due');
