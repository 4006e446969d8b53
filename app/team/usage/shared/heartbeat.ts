import { route, type Route } from '#core/shared/route.ts';
import type { BootError, UsageReport } from './usage-report.ts';

/** What came of the last report: sent to `target`, skipped for a reason, or failed. */
export interface PushOutcome {
  ok: boolean;
  at: string;
  skipped?: string;
  via?: string;
  target?: string;
  error?: string;
}
export interface Activity {
  clicks: number;
  minutes: number;
  miles: number;
}

export const usageHeartbeat: Route<{ bootErrors: BootError[] }, { ok: true; partial?: true; error?: string }> = route(
  'POST',
  '/api/usage/heartbeat',
);
export const bumpStats: Route<Activity, { ok: true }> = route('POST', '/api/stats/bump');
export const pushUsageNow: Route<object, { ok: boolean; sent: boolean; last?: PushOutcome; error?: string }> = route(
  'POST',
  '/api/usage/push-now',
);
/** Exactly what this install would send now. */
export const usageSummary: Route<object, { ok: true; report: UsageReport; last?: PushOutcome }> = route('GET', '/api/usage/summary');
