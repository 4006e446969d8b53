import type { App } from '#core/server/app.ts';
import type { ZonePayload } from '../shared/payload.ts';

/** A time that differs from the last build's, so that open pages see that there is a new one. */
export function nextBuild(app: App, last?: ZonePayload): string {
  return new Date(Math.max(app.now(), (Date.parse(last?.publishedAt ?? '') || 0) + 1)).toISOString();
}
