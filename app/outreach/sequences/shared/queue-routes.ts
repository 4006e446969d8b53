import { route, type Route } from '#core/shared/route.ts';
import type { ScheduledEmail } from './scheduled-email.ts';

type Maybe = string | undefined;

/** A row with a sequence is a step of it; any other is a follow-up. */
export type QueueType = 'followup' | 'sequence';
export const typeOf = ({ sequenceId }: { sequenceId?: unknown }): QueueType => (sequenceId ? 'sequence' : 'followup');

export interface QueueQuery {
  id?: Maybe;
  status?: Maybe;
  contactId?: Maybe;
  /** The rows of an account's people. */
  accountId?: Maybe;
  type?: QueueType | undefined;
  /** `YYYY-MM-DD`: what falls due on that local day. */
  day?: Maybe;
}
export interface QueuePeople {
  names: { [contactId: string]: string };
  /** Those who are no contacts yet, such as guests of an event. */
  leads: string[];
}
/** The soonest first, with whom they go to. */
export const scheduledEmails: Route<QueueQuery, { ok: true; scheduled: ScheduledEmail[] } & QueuePeople> = route(
  'GET',
  '/api/scheduled-emails',
);

/** How many rows are pending, and how many of them today; how many are held until the user says more; `waitsFor` says why none of them leaves by itself now, else it is empty. */
export const queueCounts: Route<object, { ok: true; pending: number; today: Record<QueueType, number>; paused: number; waitsFor: string }> =
  route('GET', '/api/scheduled-emails/stats');

/** A row's message as it would go now, or as it went. */
export const previewScheduled: Route<{ id: string }, { ok: true; to: string; subject: string; html: string }> = route(
  'GET',
  '/api/scheduled-emails/preview',
);

/** `requeue` puts back rows that only became a draft file. */
export const bulkActions = ['send-now', 'cancel', 'reschedule', 'resume', 'requeue'] as const;
export type BulkAction = (typeof bulkActions)[number];
export interface ItemResult {
  ok: boolean;
  error?: string;
  newDueAt?: string;
}
export interface BulkResult {
  ok: true;
  total: number;
  succeeded: number;
  failed: number;
  results: ItemResult[];
}
export const bulkScheduled: Route<{ ids: string[]; action: BulkAction; addDays?: number | undefined }, BulkResult> = route(
  'POST',
  '/api/scheduled-emails/bulk',
);

/** What was changed of a waiting mail. */
export interface QueueEdit {
  id: string;
  dueAt?: string | undefined;
  subjectOverride?: Maybe;
  inlineSubject?: Maybe;
  inlineBody?: Maybe;
}
export const editScheduled: Route<QueueEdit, { ok: true }> = route('POST', '/api/scheduled-emails/edit');
export const sendScheduled: Route<{ id: string }, { ok: true }> = route('POST', '/api/scheduled-emails/process-now');

export type DuePerson = Record<'email' | 'firstName' | 'lastName' | 'company' | 'nextType' | 'linkedIn' | 'nam', string>;
export interface DueFollowUps {
  due: DuePerson[];
  /** Seven, from today; `date` is `YYYY-MM-DD`. */
  days: { date: string; count: number; contacts: DuePerson[] }[];
  overdue: DuePerson[];
}
export const dueFollowUps: Route<object, { ok: true } & DueFollowUps> = route('GET', '/api/followups');

/** Writes a template, filled with these values, as a message file; `file` is its path within `out/`. */
export const testFollowUp: Route<{ followupId: string; vars: { [token: string]: string } }, { ok: true; file: string }> = route(
  'POST',
  '/api/test-followup',
);
