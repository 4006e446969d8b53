import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { nearDay } from '#book/records/shared/near-day.ts';

export type AbMetric = 'open' | 'click' | 'reply';

/** A test of a step's template against others; arm A is the one it had when the test began. */
export interface AbTest {
  id: string;
  metric: AbMetric;
  startedAt: string;
  status: 'running' | 'called' | 'stopped';
  arms: { key: string; followupId: string }[];
  /** `you`, or `qvl` for the agents. */
  by: string;
  winner?: string;
  calledAt?: string;
  calledBy?: string;
  note?: string;
  /** The templates of the arms that lost. */
  loser?: string[];
}

export interface Step {
  /** From 1. */
  stepNum: number;
  /** The template of a mail; empty on other steps. */
  followupId?: string;
  /** Absent for a mail. */
  channel?: 'text' | 'linkedin';
  liKind?: 'connect' | 'message';
  textBody?: string;
  /** Days after the step before, from 1 to 90; the sequence's `delayDays` when absent. */
  waitDays?: number;
  /** Dates the step from the sequence's event, in place of a wait. */
  anchor?: string;
  ab?: AbTest;
  /** The template before a test was called or a rewrite applied. */
  tunedFrom?: string;
  tunedAt?: string;
}

/** What ends a person's run of a sequence; each is on unless it is false. */
export interface StopRules {
  stopOnReply?: boolean | undefined;
  stopOnCallBooked?: boolean | undefined;
  stopOnOptOut?: boolean | undefined;
}

/** An ordered series of steps, mails for the most part, that people are enrolled in. */
export interface Sequence extends BaseRecord {
  name?: string;
  description?: string;
  delayDays?: number;
  /** A linked mailbox, in lower case; empty for the primary one. */
  fromAccount?: string;
  enrollRules?: StopRules;
  steps?: Step[];
  /** `event` where an event made it. */
  source?: string;
  eventId?: string;
  /** It runs after its event, so its steps are not cut at the event's day. */
  postEvent?: boolean;
  /** Left out of lists; it goes on for those who are enrolled. */
  archived?: boolean;
  archivedReason?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    sequence: Sequence;
  }
}

export interface ListedSequence extends Sequence {
  /** The day of the event that it belongs to, `YYYY-MM-DD`; empty without one. */
  eventDay?: string;
}

/** What a list calls a sequence: those of an event that comes every month differ by its day alone. */
export function sequenceLabel({ id, name, eventDay }: ListedSequence): string {
  return [name || id, nearDay(eventDay)].filter(Boolean).join(' · ');
}

/** `toEnroll` leaves out those of an event that is over: what led up to it at once, what follows it two weeks later. */
export const sequenceList: Route<{ includeArchived?: string; toEnroll?: '1' }, { ok: true; sequences: ListedSequence[] }> = route(
  'GET',
  '/api/sequences',
);

/** The people whose steps are all held. */
export const heldPeople: Route<object, { ok: true; contactIds: string[] }> = route('GET', '/api/sequences/held');

export const longestText = 480;
export const longestWait = 90;

export interface SequenceForm {
  /** Absent for a new one. */
  id?: string | undefined;
  name: string;
  description?: string | undefined;
  delayDays?: number | undefined;
  fromAccount?: string | undefined;
  enrollRules?: StopRules | undefined;
  steps: Step[];
}
/** What is absent stays as it is stored. */
export const storeSequence: Route<Partial<SequenceForm>, { ok: true; sequence: Sequence }> = route('POST', '/api/sequence');
/** Also cancels what waits of it. */
export const removeSequence: Route<{ id: string }, { ok: true }> = route('DELETE', '/api/sequence');

export type Archivable = 'sequence' | 'followup';
export const archiveRecord: Route<{ type: Archivable; id: string; archived: boolean }, { ok: true; name: string }> = route(
  'POST',
  '/api/archive',
);
