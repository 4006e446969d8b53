import { route, type Route } from '#core/shared/route.ts';
import type { LocalInsights } from './home-records.ts';

type Done<More = object> = { ok: true } & More;
interface About {
  type: string;
  id: string;
}

/** What lies around a home; `force` reads it anew though a fresh reading is kept. */
export const localInsights: Route<About & { force: boolean }, Done<{ insights: LocalInsights }>> = route('POST', '/api/local-insights');
export const localInsightsSection: Route<About & { section: string }, Done<{ insights: LocalInsights }>> = route(
  'POST',
  '/api/local-insights/section',
);
export const saveCrimeKey: Route<{ key: string }, Done> = route('POST', '/api/local-insights/key');
export const localInsightsHtml: Route<About & { mode?: string; theme?: string }, Done<{ html: string; subject: string }>> = route(
  'GET',
  '/api/local-insights/html',
);
