import type { AnyRecord, BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import { searched } from '#core/shared/searched.ts';
import { cellTest } from '#book/records/shared/column-filter.ts';
import { isOrder, isSame, passesOrder, withStateNames } from '#book/records/shared/order.ts';
import { dayOrValue, isOneOf, readOp, readRange } from './report-values.ts';

export interface SpecFilter {
  field: string;
  /** `eq` when absent. */
  op?: string | undefined;
  value?: unknown;
}
export const aggregates = ['count', 'sum', 'avg', 'min', 'max'] as const;

/** A report as a sentence describes it, and as it is saved under a name. */
export interface ReportSpec {
  entity: string;
  /** The columns; `company.` and a field is one of the row's company. */
  fields: string[];
  /** A row passes all of them. */
  filters: SpecFilter[];
  /** Empty for no groups. */
  groupBy: string;
  /** What is worked out for each group; `count` when `op` is none of `aggregates`. */
  agg: { op: string; field: string };
  sort: { field: string; dir?: string | undefined } | null;
  /** The most rows that are shown; groups count them all. */
  limit: number;
}
export interface SavedReport extends BaseRecord {
  name?: string;
  spec?: ReportSpec;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    saved_report: SavedReport;
  }
}

export interface SpecReport {
  rows: AnyRecord[];
  /** The rows that pass the filters. */
  total: number;
  /** The largest first. A row whose value is a list counts in each of its groups. */
  groups: { key: string; count: number; value: number; /** The rows with a number to work out. */ numbers: number }[];
  money: string[];
}

export const runReport: Route<{ spec: ReportSpec }, { ok: true } & SpecReport> = route('POST', '/api/report/run');
/** What a spec may name, by record type. */
export const reportFields: Route<object, { ok: true; types: { [type: string]: string[] } }> = route('GET', '/api/report/fields');
/** Has an AI turn somebody's words into a report that can be edited. */
export const describeReport: Route<{ prompt: string }, { ok: true; spec: unknown }> = route('POST', '/api/report/ai');
export const savedReports: Route<object, { ok: true; records: SavedReport[] }> = route('GET', '/api/report/saved');
export const saveReport: Route<{ record: { name: string; spec: ReportSpec } }, { ok: true; id: string }> = route(
  'POST',
  '/api/report/save',
);
export const deleteReport: Route<{ id: string }, { ok: true }> = route('POST', '/api/report/delete');

const textOf = (value: unknown): string => (value === null || value === undefined ? '' : String(value));

/** A whole spec from what a model answered. */
export function readSpec(given: unknown): ReportSpec {
  const { entity, fields, filters, groupBy, agg, sort, limit } = (given ?? {}) as { [Key in keyof ReportSpec]?: unknown };
  const { op, field } = (agg ?? {}) as { op?: unknown; field?: unknown };
  return {
    entity: textOf(entity) || 'company',
    fields: Array.isArray(fields) && fields.length ? fields.map(textOf) : ['name'],
    filters: (Array.isArray(filters) ? (filters as SpecFilter[]) : []).map((one) =>
      one.op ? { ...one, op: readOp(one.op), ...readRange(one.op, one.value) } : one,
    ),
    groupBy: textOf(groupBy),
    agg: op ? { op: textOf(op), field: textOf(field) } : { op: 'count', field: '' },
    sort: (sort as ReportSpec['sort'] | undefined) ?? null,
    limit: Number.parseInt(textOf(limit), 10) || 500,
  };
}

const ofCompany = 'company.';

/** A row's value in a field, or its company's. */
export function _repResolve(row: AnyRecord, field: string, companyById: ReadonlyMap<string, AnyRecord>): unknown {
  if (!field.startsWith(ofCompany)) return row[field];
  return companyById.get(textOf(row['companyId']))?.[field.slice(ofCompany.length)];
}

function memberText(member: unknown, keys: readonly string[]): string {
  if (!member || typeof member !== 'object') return textOf(member);
  const values = member as { readonly [key: string]: unknown };
  return textOf(keys.map((key) => values[key]).find(Boolean));
}

export function _repDisplay(value: unknown): string {
  const names = ['name', 'email', 'label'];
  if (Array.isArray(value))
    return value
      .map((member) => memberText(member, names))
      .filter(Boolean)
      .join(', ');
  return value && typeof value === 'object' ? memberText(value, names) || JSON.stringify(value) : textOf(value);
}

/** The groups that a value puts its row in: a list names one for each member. */
export function _repGroupKeys(value: unknown): string[] {
  const keys = Array.isArray(value) ? value.map((member) => memberText(member, ['name', 'email'])) : [_repDisplay(dayOrValue(value))];
  const named = keys.filter(Boolean);
  return named.length ? named : ['(none)'];
}

const tests: { readonly [op: string]: (text: string, wanted: string) => boolean } = {
  eq: isSame,
  ne: (text, wanted) => !isSame(text, wanted),
  empty: (text) => !text,
  nonempty: (text) => Boolean(text),
  in: isOneOf,
  notin: (text, wanted) => !isOneOf(text, wanted),
};

export const _repFilterPass = (value: unknown, op: string | undefined, want: unknown): boolean =>
  specTest({ field: '', op, value: want })(value);

/** The test of one filter, made once for all rows. An operator that nobody knows lets every row pass. */
export function specTest({ field, op, value: want }: SpecFilter): (value: unknown) => boolean {
  const named = op || 'eq';
  if (named === 'contains') {
    const passes = cellTest({ op: named, val: textOf(want) }, field);
    return (value) => passes(_repDisplay(value));
  }
  const wanted = searched(withStateNames(field, textOf(want))).trim();
  if (isOrder(named)) return (value) => passesOrder(named, _repDisplay(value), wanted);
  const test = Object.hasOwn(tests, named) ? tests[named] : undefined;
  return (value) => !test || test(searched(withStateNames(field, _repDisplay(value))).trim(), wanted);
}
