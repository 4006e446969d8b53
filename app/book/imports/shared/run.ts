import { route, type Route } from '#core/shared/route.ts';

/** What the worker can be sent out for. `all` and `main` do everything, one after another. */
export const runModes = ['all', 'main', 'audit', 'followups', 'reports', 'sync', 'detect'] as const;
export type RunMode = (typeof runModes)[number];

/** What a run has counted so far. */
export interface RunCounts {
  domains: number;
  emails: number;
  errors: number;
}
export type RunNews =
  | { state: 'started'; mode: RunMode }
  | ({ state: 'going' } & RunCounts)
  | { state: 'ended'; error?: string; isStopped?: true };
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    run: RunNews;
  }
}

/** Answers once the worker is on its way; one run at a time. */
export const startWorker: Route<{ mode: RunMode }, { ok: true }> = route('POST', '/api/run');
export const stopWorker: Route<object, { ok: true }> = route('POST', '/api/stop');

export interface ReportFile {
  /** Relative to the folder of the reports. */
  path: string;
  name: string;
  at: string;
}
/** The newest first; with when the run began that is under way, for a window that was not there then. */
export const workerReports: Route<object, { ok: true; reports: ReportFile[]; runningSince?: number }> = route('GET', '/api/reports');
export const workerReport: Route<{ path: string }, void> = route('GET', '/api/report');
