import { route, type Route } from '#core/shared/route.ts';
import type { RecordRef } from './view.ts';

export type DayKind = 'meetings' | 'events' | 'tasks' | 'emails';

/** One of a day's counts. */
export interface CountBox {
  label: string;
  value: string;
  note?: string;
  /** It asks for something. */
  warn?: boolean;
  /** The entries that it counts, which a press shows alone. */
  go?: DayKind;
  on?: boolean;
}

/** An entry of a day: a meeting, an event, a task. */
export interface DayEntry {
  /** As it is shown: "Any time" for one without. */
  time: string;
  /** A short word. */
  kind: string;
  /** The count that it belongs to. */
  of: DayKind;
  title: string;
  sub: string;
  ref?: RecordRef;
  /** What it opens when it is about no record. */
  url?: string;
  past?: boolean;
  done?: boolean;
  /** By which a meeting that is over can be marked as done. */
  ackId?: string;
}

/** A mail that went out. */
export interface SentRow {
  id: string;
  at: string;
  to: string;
  subject: string;
  company: string;
  /** The sequence that it belongs to; empty for one that was written by itself. */
  group: string;
  ref?: RecordRef;
}
/** Mails that were sent for the same purpose. */
export interface EmailGroup {
  label: string;
  n: number;
}

export interface DaySummary {
  /** `YYYY-MM-DD`. */
  date: string;
  metrics: CountBox[];
  /** In order of time. */
  items: DayEntry[];
  /** The latest first. */
  sent: SentRow[];
  emailGroups: EmailGroup[];
}
/** Without a date, today. */
export const startDay: Route<{ date: string }, { ok: true } & DaySummary> = route('GET', '/api/start/day');
