import type { RunMode } from '../../shared/run.ts';

export interface RunState {
  selectedMode: RunMode;
  isRunning: boolean;
  /** The id of the element that the lines of a run go to. */
  logTarget: string;
  domainCount: number;
  emailCount: number;
  errorCount: number;
  /** When the run that shows began, in milliseconds; 0 before the first. */
  startTs: number;
  durationTimer: ReturnType<typeof setInterval> | null;
  /** Set by the audits of websites, which show their progress through the same log. */
  _lhRunning: boolean;
  _lhAuditCount: number;
  _lhEmlCount: number;
}

/** One value for all screens that start runs; each sets it on `window`, by these names. */
export const run: RunState = {
  selectedMode: 'all',
  isRunning: false,
  logTarget: 'logBox',
  domainCount: 0,
  emailCount: 0,
  errorCount: 0,
  startTs: 0,
  durationTimer: null,
  _lhRunning: false,
  _lhAuditCount: 0,
  _lhEmlCount: 0,
};
