import type { While } from './culprit.ts';
import type { Hold } from './processor.ts';
import { route, type Route } from '#core/shared/route.ts';

/** What the swept server tells beside its own routes. */
export const readingRoutes: Route<object, { path: string; keys: string[] }[]> = route('GET', '/api/bench/routes');
export const timerJobs: Route<object, string[]> = route('GET', '/api/bench/jobs');
export const runTimerJob: Route<{ name: string }, null> = route('POST', '/api/bench/job');
/** The longest hold since it was last asked, and when that was. */
export const longestHold: Route<object, Hold & { since: number }> = route('GET', '/api/bench/hold');
/** Asked once, at the end: the function that took most of each while. */
export const culprits: Route<{ whiles: While[] }, string[]> = route('POST', '/api/bench/culprits');
