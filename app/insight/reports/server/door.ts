import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord, Table } from '#core/shared/records.ts';
import type { ReportFilter } from '../shared/report-values.ts';
import type { ReportType } from './reports/schema.ts';

export interface DataReportSpec {
  entityType: string;
  /** The columns. `company.companyCity` is a field of the row's company, `buyer.email` one of the record that its field `buyer` names. */
  fields?: string[];
  filters?: { [field: string]: ReportFilter };
  groupBy?: string | null;
  sortBy?: string | null;
  sortDir?: string;
  /** The window around today: whole days back and ahead. */
  days?: number;
  futureDays?: number;
  dateField?: string;
}
export interface DataReport {
  records: AnyRecord[];
  fields: string[];
  /** A row whose value is a list counts in each of its groups. */
  groups: { key: string; count: number }[];
}

export interface Reports {
  /** What a report can be made of: types, their fields, those of other records, and dates. */
  _rptSchema(): ReportType[];
  _dataReportRun(spec: DataReportSpec): Promise<DataReport>;
}
export const reports: Service<Reports> = service('reports');

/** What is counted for accounts and people from their mails, calls and links. */
export interface Measures {
  of(type: string): readonly string[];
  /** Every record of the type by its id, with all that was ever counted for it. */
  all(type: Table): Promise<AnyRecord[]>;
}
export const measures: Service<Measures> = service('measures');
