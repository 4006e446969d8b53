import type { AnyRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { CsvMark } from '#book/records/shared/sheet-files.ts';
import type { ReportFilter } from './report-values.ts';

export interface DataReportSpec {
  entityType: string;
  /** The columns. `company.companyCity` is a field of the row's company, `buyer.email` one of the record that its field `buyer` names. */
  fields?: string[] | undefined;
  filters?: { [field: string]: ReportFilter } | undefined;
  groupBy?: string | null | undefined;
  sortBy?: string | null | undefined;
  sortDir?: string | undefined;
  /** The window around today: whole days back and ahead. */
  days?: number | undefined;
  futureDays?: number | undefined;
  dateField?: string | undefined;
}
export interface DataReport {
  records: AnyRecord[];
  fields: string[];
  /** A row whose value is a list counts in each of its groups. */
  groups: { key: string; count: number }[];
  /** The fields that hold amounts by what their type says of them. */
  money: string[];
}

/** Fields that a report takes from the record that another field names: `buyer.email`. */
export interface ReportJoin {
  field: string;
  target: string;
  label: string;
  fields: string[];
}
export interface ReportType {
  type: string;
  label: string;
  singular?: string;
  /** The pack that brought the type. */
  vertical: string;
  builtin: boolean;
  fields: string[];
  joins: ReportJoin[];
  dateFields: string[];
}

export const reportSchema: Route<object, { ok: true; types: ReportType[] }> = route('GET', '/api/report/schema');
export const runDataReport: Route<DataReportSpec, { ok: true } & DataReport> = route('POST', '/api/data-report-data');

/** Each answers with the file: every row of the report. */
export type ReportFile = DataReportSpec & { title?: string | undefined };
export const reportCsv: Route<ReportFile & { mark?: CsvMark }, never> = route('POST', '/api/data-report-csv');
export const reportXlsx: Route<ReportFile, never> = route('POST', '/api/data-report-xlsx');
export const reportMd: Route<ReportFile, never> = route('POST', '/api/data-report-md');
/** Prints a complete document. */
export const reportPdf: Route<{ html: string; filename: string }, never> = route('POST', '/api/data-report-pdf');

/** What the form of a report holds. */
export interface ReportForm {
  entity: string;
  title: string;
  fields: string[];
  filters: { [field: string]: ReportFilter };
  groupBy: string | null;
  sortBy: string | null;
  sortDir: string;
  brandId: string;
}
/** What an AI made of a sentence: `activity` asks for the report on who was written to. */
export interface BuiltReport extends Partial<Omit<ReportForm, 'fields'>> {
  reportStyle?: 'activity' | 'data';
  fields?: string[];
  days?: number;
  futureDays?: number;
  dateField?: string;
  /** The file that the sentence asks for; `preview` for none. */
  format?: string;
}
export const buildReport: Route<
  { query: string; brandKits: { id: string; name?: string | undefined }[] },
  { ok: true; config: BuiltReport; explanation: string }
> = route('POST', '/api/ai/build-report');

/** Keep a copy for a day at a path that can't be guessed: whoever has it on this computer can read it. */
export const shareReport: Route<
  ReportForm & Pick<DataReport, 'records' | 'groups'> & Partial<Pick<DataReport, 'money'>>,
  { ok: true; url: string }
> = route('POST', '/api/report-share');
export const shareReportHtml: Route<{ html: string; title: string }, { ok: true; url: string }> = route('POST', '/api/report-share-html');
export const sharedReport: Route<{ token: string }, never> = route('GET', '/shared-report/:token');
