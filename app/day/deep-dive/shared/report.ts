import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

interface Done {
  ok: true;
}
/** One document about an account's deals, people and ratings. */
export interface AccountReport extends BaseRecord {
  companyId: string;
  title: string;
  companyName: string;
  generatedAt: string;
  counts: { contacts: number; opps: number };
  html: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    account_report: AccountReport;
  }
}
export type ListedReport = Pick<AccountReport, 'id' | 'title' | 'companyName' | 'generatedAt'> & Partial<Pick<AccountReport, 'counts'>>;

/** Prints HTML as a PDF, in base64. */
export const reportPdf: Route<{ html: string; title: string }, Done & { pdfBase64: string }> = route('POST', '/api/report-pdf');
/** The newest first. */
export const savedReports: Route<{ companyId: string }, Done & { reports: ListedReport[] }> = route('GET', '/api/deal-report/list');
/** Writes a report and keeps it. `ratings` is their part of it, as HTML; `aiError` tells why the AI's part is missing. */
export const writeReport: Route<{ companyId: string; ratings: string }, Done & { report: AccountReport; aiError: string }> = route(
  'POST',
  '/api/deal-report/write',
);
export const savedReport: Route<{ id: string }, Done & { report: AccountReport }> = route('GET', '/api/deal-report/read');
export const deleteReport: Route<{ id: string }, Done> = route('POST', '/api/deal-report/delete');
