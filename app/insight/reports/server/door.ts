import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import type { DataReport, DataReportSpec, ReportType } from '../shared/data-report.ts';

export type { DataReport, DataReportSpec };

export interface Reports {
  /** What a report can be made of: types, their fields, those of other records, and dates. */
  _rptSchema(): ReportType[];
  _dataReportRun(spec: DataReportSpec): Promise<DataReport>;
}
export const reports: Service<Reports> = service('reports');

/** What is counted for accounts and people from their mails, calls and links. */
export interface Measures {
  of(type: string): readonly string[];
  /** Every record of the type, with all that was ever counted for it; of some fields alone where they are named, for mails take long. */
  all(type: Table, fields?: readonly string[]): Promise<AnyRecord[]>;
}
export const measures: Service<Measures> = service('measures');

/** Whether people opened a tracked mail, clicked in it and answered it. */
export interface SendOutcome {
  id: string;
  opened: boolean;
  clicked: boolean;
  replied: boolean;
}
/** What came of every tracked mail, by the rule of the analysis. */
export const sendOutcomes: Service<() => Promise<readonly SendOutcome[]>> = service('what came of tracked mails');
