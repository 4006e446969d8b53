import { route, type Route } from '#core/shared/route.ts';

export type ReportLength = 'full' | 'condensed';
/** What is known of an account, told in one piece. */
export interface CompanyReport {
  /** Cleaned markup. */
  html: string;
  /** How much it draws on. */
  counts?: { contacts?: number; opps?: number; notes?: number; emails?: number };
  /** ISO time. */
  generatedAt?: string;
}
/** Costs a run of the AI each time. */
export const companyReport: Route<{ companyId: string; name: string; mode: ReportLength; force?: boolean }, { ok: true } & CompanyReport> =
  route('POST', '/api/company-report');

/** Writes a mail as a file into the data folder's `out`, and shows that folder when asked to. */
export const saveEml: Route<{ filename: string; eml: string; openFolder?: boolean }, { ok: true; path: string }> = route(
  'POST',
  '/api/save-eml',
);
