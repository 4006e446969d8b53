import { route, type Route } from '#core/shared/route.ts';

/** What the swept server tells beside its own routes. */
export const readingRoutes: Route<object, { path: string; keys: string[] }[]> = route('GET', '/api/bench/routes');
export const timerJobs: Route<object, string[]> = route('GET', '/api/bench/jobs');
export const runTimerJob: Route<{ name: string }, null> = route('POST', '/api/bench/job');
/** The longest hold since it was last asked, in milliseconds. */
export const longestHold: Route<object, number> = route('GET', '/api/bench/hold');
