import type { Config } from '#core/shared/config.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { InternalSummary } from '#book/notes/shared/internal-routes.ts';

export const KINDS = {
  account_summary: {
    entityType: 'company',
    record: 'account',
    label: 'Account summary',
    asks: 'an account summary of three to six sentences',
  },
  deal_report: {
    entityType: 'opportunity',
    record: 'deal',
    label: 'Deal report',
    asks: 'a deal report in markdown with level-two headings',
  },
} as const;
export type JobKind = keyof typeof KINDS;

/** A piece of writing that the outside assistant may do before the app's own AI does. */
export interface WritingJob extends BaseRecord {
  kind: JobKind;
  entityType: string;
  entityId: string;
  /** The name of the record. */
  label: string;
  /** `done` by the assistant, `fellback` to the app's AI. */
  status: 'waiting' | 'running' | 'done' | 'fellback' | 'failed';
  dueAt: string;
  waitMin: number;
  doneBy?: 'zovira';
  doneAt?: string;
  error?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    claude_job: WritingJob;
  }
}

export const WAIT_DEFAULT = 5;
export const waitBounds = { min: 1, max: 60 };
export const notWritten = 'It could not be written.';

function boundedWait(minutes: unknown): number {
  return Math.min(waitBounds.max, Math.max(waitBounds.min, Math.round(Number(minutes)) || WAIT_DEFAULT));
}

export interface FirstSetting {
  on: boolean;
  waitMin: number;
}
export function settingOf({ claudeFirst }: Config): FirstSetting {
  return { on: claudeFirst?.on === true, waitMin: boundedWait(claudeFirst?.waitMin) };
}

export function newJob(kind: JobKind, entityId: string, label: string, now: number, waitMin: number, id: string): WritingJob | null {
  if (!Object.hasOwn(KINDS, kind) || !entityId.trim() || !id) return null;
  const [createdAt, dueAt] = [now, now + waitMin * 60_000].map((time) => new Date(time).toISOString()) as [string, string];
  return {
    id,
    kind,
    entityType: KINDS[kind].entityType,
    entityId: entityId.trim(),
    label: label.slice(0, 160),
    status: 'waiting',
    createdAt,
    dueAt,
    waitMin,
  };
}

export function isPending({ status }: Pick<WritingJob, 'status'>): boolean {
  return status === 'waiting' || status === 'running';
}

export function secondsLeft({ dueAt }: Pick<WritingJob, 'dueAt'>, now: number): number {
  return Math.max(0, Math.round((Date.parse(dueAt) - now) / 1000));
}

const OPEN_PROMPT =
  'Use the zovira connector: call list_writing_jobs, and for each job read the record with get_record_context, write it yourself and save it with save_ai_work.';

/** What is typed into the assistant. Of the record it holds the id alone, and only one of the app's own making. */
export function promptFor(job?: WritingJob | null): string {
  if (job?.status !== 'waiting' || !Object.hasOwn(KINDS, job.kind) || !/^[a-z]\w{0,24}-[a-z0-9]{4,40}$/i.test(job.entityId))
    return OPEN_PROMPT;
  const { label, record, asks } = KINDS[job.kind];
  return [
    `Use the zovira connector to write the ${label.toLowerCase()} that zovira is waiting on.`,
    `Call get_record_context on the ${record} with id ${job.entityId}, write ${asks} from what it returns,`,
    `and save it with save_ai_work (kind "${job.kind}", id "${job.entityId}").`,
    `zovira waits ${boundedWait(job.waitMin)} min before its own AI writes it.`,
    'Afterwards call list_writing_jobs and do whatever else is waiting.',
  ].join(' ');
}

export function describeJobs(jobs: readonly WritingJob[], now: number): string {
  const waiting = jobs.filter(({ status }) => status === 'waiting').sort((a, b) => a.dueAt.localeCompare(b.dueAt));
  if (!waiting.length) return 'Nothing is waiting to be written.';
  const line = (job: WritingJob): string => {
    const seconds = secondsLeft(job, now);
    const left = seconds >= 60 ? `${Math.round(seconds / 60)} min` : `${seconds} s`;
    const how = `save_ai_work kind="${job.kind}" id="${job.entityId}"`;
    return `- ${KINDS[job.kind].label} for ${job.label || job.entityId} -> ${how} (${left} left before zovira writes it itself)`;
  };
  return [
    `${waiting.length} ${waiting.length === 1 ? 'piece of writing is' : 'pieces of writing are'} waiting for you:`,
    ...waiting.map(line),
    'For each: get_record_context on the record, write it yourself, then save_ai_work.',
  ].join('\n');
}

export interface JobState extends WritingJob {
  ok: true;
  /** While it waits. */
  secondsLeft?: number;
  /** Of an account summary that is written. */
  summary?: InternalSummary;
}

export const firstSetting: Route<object, FirstSetting & { ok: true }> = route('GET', '/api/ai/claude-first');
export const saveFirstSetting: Route<Partial<FirstSetting>, FirstSetting & { ok: true }> = route('POST', '/api/ai/claude-first');
export const jobState: Route<{ id: string }, JobState> = route('GET', '/api/ai/claude-job');
/** Has the app's own AI write it now. */
export const writeJobNow: Route<{ id: string }, JobState> = route('POST', '/api/ai/claude-job/now');
/** Opens the assistant's desktop app with the request typed in. */
export const openAssistant: Route<{ id?: string }, { ok: true }> = route('POST', '/api/ai/claude-open');
export const writingJobList: Route<object, { ok: true; jobs: WritingJob[] }> = route('GET', '/api/ai/claude-jobs');

export interface AiWork {
  kind: JobKind | 'email_summary';
  id: string;
  text: string;
}
/** Keeps what the assistant wrote in the place of the last of its kind; `name` is that of the record. */
export const saveAiWork: Route<AiWork, { ok: true; name: string }> = route('POST', '/api/ai/claude-work');
