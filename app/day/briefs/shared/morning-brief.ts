import { route, type Route } from '#core/shared/route.ts';
import type { DueTask } from '#day/start/shared/tasks-due.ts';

/** A record to look at today, and why. */
export interface BriefItem {
  type: string;
  id: string;
  name: string;
  why: string;
  amount?: number;
  /** The day that it is about, `YYYY-MM-DD`. */
  day?: string;
}
export interface BriefMeeting {
  id: string;
  title: string;
  /** ISO. */
  start: string;
  ref?: { type: string; id: string };
}

export interface MorningBrief {
  /** How much there is in each part. */
  summary: { [part: string]: number };
  today: DueTask[];
  meetings: BriefMeeting[];
  hot: BriefItem[];
  stalling: BriefItem[];
  closing: BriefItem[];
}
export const morningBrief: Route<object, { ok: true } & MorningBrief> = route('GET', '/api/morning-brief');
