import { route, type Route } from '#core/shared/route.ts';

/** What the upkeep of the AI reads did last. */
export interface LastRun {
  at: string;
  /** Why it did not run; empty when it did. */
  off: string;
  ran: number;
  failed: number;
  skipped: number;
}
export interface ReadsStatus {
  ok: true;
  on: boolean;
  why: string;
  last?: LastRun;
  /** How old a read must be before it is looked at again, and how many are run at once. */
  staleHours: number;
  max: number;
}
export const readsStatus: Route<object, ReadsStatus> = route('GET', '/api/zone-reads/status');
