import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { KINDS } from './kinds.ts';
import type { Proposal, WorkDone } from './proposal.ts';
import type { AgentSettings } from './settings.ts';

export type Trigger = 'hour' | 'idle' | 'manual' | 'account';

export interface RunSummary {
  /** How many were stored, and how many of them a standing rule carried out at once. */
  proposals: number;
  auto: number;
  dry: boolean;
  /** Why it stopped early; empty when it didn't. */
  halted: string;
  jobs: { [name: string]: { looked?: number; what?: string; error?: string } };
}

export interface Running {
  id: string;
  trigger: Trigger;
  /** Null for a run over the whole book. */
  scope: { type: string; id: string; cid: string } | null;
}

export interface AgentRun extends BaseRecord, RunSummary, Running {
  startedAt: string;
  endedAt: string;
  /** What it ran over, for the index: `book`, or the account's id. */
  over: string;
  why?: string | undefined;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    qvl_run: AgentRun;
  }
}

export interface AgentStatus {
  ok: true;
  settings: AgentSettings;
  dry: boolean;
  running: boolean;
  pending: number;
  byKind: { [kind: string]: number };
  last: AgentRun | null;
  /** Whole minutes since the user last did something. */
  idleMin: number;
  kinds: typeof KINDS;
}
export const agentStatus: Route<object, AgentStatus> = route('GET', '/api/qvl/status');
/** A window tells that somebody is at work in it. */
export const heartbeat: Route<object, { ok: true }> = route('POST', '/api/qvl/heartbeat');
export const runAgents: Route<object, { ok: true; qvl: RunSummary }> = route('POST', '/api/qvl/run');
export const runOnAccount: Route<{ type: string; id: string; why?: string | undefined }, { ok: true; qvl: RunSummary }> = route(
  'POST',
  '/api/qvl/run-account',
);

export interface Worth {
  count: number;
  minutes: number;
  /** With one decimal. */
  hours: number;
}
export interface Rollup extends Worth {
  ok: true;
  days: number;
  byKind: { [kind: string]: { label: string; count: number; minutes: number } };
  /** The newest first. */
  recent: WorkDone[];
}
export const workDone: Route<{ days?: number | undefined }, Rollup> = route('GET', '/api/qvl/worth');

export type Done = Pick<Proposal, 'id' | 'kind' | 'title' | 'who' | 'at'> & { status: string; how: string };
/** What the agents wait on and did for one account; `worth` is that of the last 30 days. */
export interface AccountSummary {
  ok: true;
  label: string;
  cid: string;
  dry: boolean;
  running: Running | null;
  pending: Proposal[];
  done: Done[];
  worth: Worth;
  lastHere: { at: string; proposals: number } | null;
  lastBook: { at: string; trigger: string } | null;
}
export const accountSummary: Route<{ type: string; id: string }, AccountSummary> = route('GET', '/api/qvl/account');

/** What went wrong in a run, in one line; empty when nothing did. */
export function qvlTrouble({ halted, jobs }: RunSummary): string {
  if (halted) return `Quorvel agents stopped early: ${halted}`;
  const [name, job] = Object.entries(jobs).find(([, { error }]) => error) ?? [];
  return name ? `A call failed (${name.replaceAll('_', ' ')}): ${job?.error}` : '';
}
