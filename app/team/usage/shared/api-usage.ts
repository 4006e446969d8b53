import { route, type Route } from '#core/shared/route.ts';
import type { UsageUser } from './config.ts';

/** What one person's keys were used for in the last 30 days; each provider only where there is something to tell. */
export interface LiveUsage {
  openai?: { requests: number; inputTokens: number; outputTokens: number; estimatedCost: number };
  anthropic?: { requests: number };
}

/** Their keys come masked. */
export const usageUsers: Route<object, { ok: true; users: UsageUser[] }> = route('GET', '/api/usage-users');
export const addUsageUser: Route<UsageUser, { ok: true }> = route('POST', '/api/usage-users');
/** The name tells who is meant where the list has changed since it was drawn. */
export const removeUsageUser: Route<{ index: number; name: string }, { ok: true }> = route('DELETE', '/api/usage-users/:index');
export const liveUsage: Route<{ index: number }, { ok: true } & LiveUsage> = route('GET', '/api/usage-users/:index/live');
/** A line for each user, such as `ann  1,594 requests ← you`, and the sums. */
export const usageReport: Route<object, { ok: true; lines: string[] }> = route('GET', '/api/usage');
