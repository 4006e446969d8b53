import { route, type Route } from '#core/shared/route.ts';
import type { WaitingJob } from '#book/notes/shared/internal-routes.ts';

/** An AI's read of an open deal, or its look back at a closed one. It is kept on the deal. */
export interface DealReport {
  html: string;
  markdown: string;
  mode: 'open' | 'won' | 'lost';
  /** The names of the deal, its account and the report. */
  deal: string;
  company: string;
  reportName: string;
  generatedAt: string;
  savedAt: string;
}

/** `saved` is false for a report that was written but could not be kept. */
export type Reported = Partial<DealReport> & { ok: true; saved: boolean };

/** Gives the saved report, or with `force` a new one. With `claudeFirst` an outside assistant may get to write it. */
export const dealReport: Route<{ oppId: string; force?: boolean; claudeFirst?: boolean }, Reported | WaitingJob> = route(
  'POST',
  '/api/opportunity/report',
);
