import type { App } from '#core/server/app.ts';
import { eachInSteps, filterInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { comparePlaces, placeOf, type Place } from '#book/records/shared/cell-order.ts';
import { _rowVal } from '#book/records/shared/cell-value.ts';
import { fieldsOf } from '#book/records/shared/columns.ts';
import { quarterInDays } from '#book/records/shared/quarter-filter.ts';
import { sizeIn } from '#book/records/shared/typed-field.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { customTypes, fieldFormats, rows as recordRows } from '#book/records/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _tsFiscalStart } from '#team/dashboard/server/door.ts';
import type { DataReport, DataReportSpec } from '../../shared/data-report.ts';
import { _keysOf, asListed, filterTest, firstSpelling, type ReportFilter } from '../../shared/report-values.ts';
import { _rptJoin, joinRecords } from './join.ts';
import { addMeasures, measured, usedToMeasure } from './measures.ts';

/** Runs a report: its rows with the chosen fields, and how many of them fall into each group. */
export async function _dataReportRun(app: App, spec: DataReportSpec): Promise<DataReport> {
  const { fields = ['name'], filters = {}, groupBy, sortBy, sortDir } = spec;
  const tests = [
    ...windowTests(app, spec),
    ...Object.entries(filters).map(([field, filter]) => ({ field, test: filterTest(inDays(app, filter), field) })),
  ];
  const [counts, spelled] = [new Map<string, number>(), firstSpelling()];
  const found: { record: AnyRecord; place: Place }[] = [];
  await eachInSteps(await workRows(app, spec), (row) => {
    if (!tests.every(({ field, test }) => test(_rowVal(row, field)))) return;
    const keys = groupBy ? _keysOf(_rowVal(row, groupBy)) : [];
    for (const key of new Set(keys.map(spelled))) counts.set(key, (counts.get(key) ?? 0) + 1);
    const record: AnyRecord = { id: row.id };
    for (const field of fields) record[field] = asListed(_rowVal(row, field));
    found.push({ record, place: placeOf(sortBy && sizeIn(sortBy, _rowVal(row, sortBy))) });
  });
  const inOrder = sortBy ? await sortInSteps(found, (a, b) => comparePlaces(a.place, b.place, sortDir === 'desc')) : found;
  const groups = [...counts].map(([key, count]) => ({ key, count })).toSorted((a, b) => b.count - a.count);
  return { records: inOrder.map(({ record }) => record), fields, groups, money: moneyOf(app, spec.entityType, fields) };
}

/** A filter that names a quarter asks for its days, as the company counts them. */
export function inDays<Filter extends ReportFilter | { value?: unknown }>(app: App, filter: Filter): Filter {
  const wanted = filter && typeof filter === 'object' ? filter.value : filter;
  if (typeof wanted !== 'string') return filter;
  const value = quarterInDays(wanted, () => app.use(_tsFiscalStart)(), new Date(app.now()));
  return filter && typeof filter === 'object' ? { ...filter, value } : (value as Filter);
}

export function moneyOf({ use }: App, type: string, fields: readonly string[]): string[] {
  const formats = use(fieldFormats);
  return fields.filter((field) => formats._fieldFormatFor(type, field) === 'currency');
}

/** What a report tells of: it may be shown to others, so the shops and clinics of the user's own life stay out. */
export async function workRows(app: App, spec: DataReportSpec): Promise<AnyRecord[]> {
  return app.use(wall).ofWork(spec.entityType, await readRows(app, spec));
}

/** The rows with every field that the report names, also those of other records and those that are counted. */
export async function readRows(app: App, spec: DataReportSpec): Promise<AnyRecord[]> {
  const type = tableName(spec.entityType);
  const { fields = ['name'], filters = {}, groupBy, sortBy, dateField } = spec;
  const named = [...new Set([...fields, ...Object.keys(filters), groupBy, sortBy, dateField])].filter((field): field is string =>
    Boolean(field),
  );
  // A field of the user's own may have a full stop in its name too.
  const ofOthers = named.filter((field) => field.includes('.'));
  const counted = named.filter((field) => fieldsOf(measured, type)?.includes(field));
  const references = ofOthers.map((field) => field.slice(0, field.indexOf('.'))).flatMap((field) => [field, `${field}Ref`, 'companyId']);
  const read = new Set([...named, ...references, 'companyId', '_pendingConfirm', ...(counted.length ? usedToMeasure : [])]);
  // What an AI proposed is no record until the user says so.
  const rows = await filterInSteps(await app.use(recordRows).read(type, [...read], { isAsListed: true }), (row) => !isUnderReview(row));
  if (counted.length) await addMeasures(app, type, rows, { counted, isInWindow: windowOf(app, spec, 1), isForWork: true });
  if (ofOthers.length) await addJoined(app, spec, rows, ofOthers);
  return rows;
}

async function addJoined(app: App, spec: DataReportSpec, rows: AnyRecord[], named: string[]): Promise<void> {
  const types = app.use(customTypes).all();
  if (types.has(spec.entityType)) {
    await _rptJoin(app, spec.entityType, rows, types);
    return;
  }
  const fields = named.filter((field) => field.startsWith('company.')).map((field) => field.slice('company.'.length));
  const companies = await readRows(app, { entityType: 'company', fields, days: spec.days ?? 0, futureDays: spec.futureDays ?? 0 });
  await joinRecords(rows, companies, { field: 'company', idIn: 'companyId', fields, keepsLists: true });
}

interface FieldTest {
  field: string;
  test(value: unknown): boolean;
}

/** On accounts and people the window limits what is counted, on other records which of them are shown. */
function windowTests(app: App, spec: DataReportSpec): FieldTest[] {
  const { entityType, dateField, days, futureDays } = spec;
  if (entityType === 'company' || entityType === 'contact' || !dateField || !(days || futureDays)) return [];
  return [{ field: dateField, test: windowOf(app, spec) }];
}

/** With `today` as 1 it is one of the days, as wherever mails and calls of the last days are counted. */
function windowOf(app: App, { days = 0, futureDays = 0 }: DataReportSpec, today: 0 | 1 = 0): (date: unknown) => boolean {
  if (!days && !futureDays) return () => true;
  const dayFromNow = (count: number): string => {
    const day = new Date(app.now());
    day.setDate(day.getDate() + count);
    return localDay(day);
  };
  const [first, last] = [dayFromNow(days && today - days), dayFromNow(futureDays)];
  return (date) => {
    const day = _cfDayOf(String(date ?? ''));
    return day !== '' && day >= first && day <= last;
  };
}
