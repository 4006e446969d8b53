import { route, type Route } from '#core/shared/route.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';

/** An open task whose day has come. */
export interface SlippedTask {
  id: string;
  subject: string;
  /** The person, the record and the company it is about. */
  who: string;
  /** `YYYY-MM-DD`. */
  due: string;
}
export interface QuietDeal {
  id: string;
  name: string;
  /** The account's name; may be empty. */
  company: string;
  stage: string;
  /** How long nothing happened, in words. */
  why: string;
  /** An open task exists for it already. */
  hasTask: boolean;
}
export interface Week {
  slipped: SlippedTask[];
  stalling: QuietDeal[];
  week: {
    /** `YYYY-MM-DD`. */
    nextMonday: string;
    /** Tasks done and meetings held since this Monday. */
    done: number;
    meetings: number;
    /** All there are; the lists hold the first of them. */
    slipped: number;
    stalling: number;
    /** When a week was last closed, ISO; empty before the first time. */
    closedAt: string;
  };
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    weekClosedAt?: string;
  }
}

const path = '/api/start/close-week';
export const readWeek: Route<object, { ok: true } & Week> = route('GET', path);

/** Days are `YYYY-MM-DD`; what is left out stays as it is. */
export interface WeekPlan {
  reschedule?: { id: string; dueDate: string }[];
  done?: string[];
  drop?: string[];
  nextSteps?: { oppId: string; subject: string; dueDate: string }[];
}
export const closeWeek: Route<WeekPlan, { ok: true; parts: Part[] }> = route('POST', `${path}/run`);
