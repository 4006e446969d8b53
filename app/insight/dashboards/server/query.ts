import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { isTableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import { _queryAsNum, _queryOne, isEmpty, type QueryFilter } from '#ai/tools/shared/query.ts';
import { recordQueries } from '#ai/tools/server/door.ts';
import { listedCloseDay } from '#book/deals/shared/stages.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { _rowVal } from '#book/records/shared/cell-value.ts';
import { quarterInDays } from '#book/records/shared/quarter-filter.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _tsFiscalStart } from '#team/dashboard/server/door.ts';
import type { Aggregate, Aggregation, QueryAnswer, RecordQuery } from '../shared/query.ts';

type Asked = RecordQuery & { aggregate?: Aggregate | undefined };

export const usualLimit = 50;
const mostRows = 1000;
/** How many answers are kept; the cards of a few pages. */
const mostKept = 60;

/** As text, nothing would be less than every number and before every date. */
function passes(record: AnyRecord, filter: QueryFilter): boolean {
  return !(/^[gl]te?$/.test(filter.op ?? '') && isEmpty(_rowVal(record, filter.field))) && _queryOne(record, filter);
}

async function aggregated(records: readonly AnyRecord[], { agg, field }: Aggregate): Promise<{ value: number; of: number }> {
  if (agg === 'count') return { value: records.length, of: records.length };
  let [count, sum, min, max] = [0, 0, Infinity, -Infinity];
  await eachInSteps(records, (record) => {
    const value = _queryAsNum(_rowVal(record, field));
    if (value === null) return;
    [count, sum, min, max] = [count + 1, sum + value, Math.min(min, value), Math.max(max, value)];
  });
  const values: Record<Exclude<Aggregation, 'count'>, number> = { sum, avg: sum / count, min, max };
  return { value: count ? values[agg] : 0, of: count };
}

/** The records to look through: those that name another record by its id are found by that alone. */
async function candidates(app: App, { type, match }: Asked, tests: readonly QueryFilter[], read: readonly string[]): Promise<AnyRecord[]> {
  const byId =
    match !== 'any' && type !== 'lead' && tests.find(({ field, op = 'eq', value }) => op === 'eq' && value && /[a-z]Id$/.test(field));
  if (byId && isTableName(type)) return app.store.find(type, { [byId.field]: byId.value });
  const all = await app.use(recordQueries)._queryFetchType(type, [...read, '_pendingConfirm']);
  // Cards count accounts as the other tiles do: without the shops and clinics of the user's own life.
  return app.use(wall).ofWork(type, all);
}

/** What a list shows in place of some stored values; `read` is what the query read of the record. */
function asListed(type: string, record: AnyRecord, read: AnyRecord): AnyRecord {
  if (type === 'opportunity') return { ...record, closeDate: listedCloseDay(record) };
  return type === 'contact' && read['status'] ? { ...record, status: read['status'] } : record;
}

/** The records of a page whole, or with the fields that were asked for. */
function shown(app: App, type: string, page: readonly AnyRecord[], fields: readonly string[]): AnyRecord[] {
  const ids = page.map(({ id }) => id);
  // A lead comes whole, with its score.
  const stored = type === 'lead' || !isTableName(type) ? page : app.store.findLeanIds(type, ids);
  const whole = new Map(stored.map((record) => [record.id, record]));
  const listed = page.flatMap((read) => {
    const record = whole.get(read.id);
    return record ? asListed(type, record, read) : [];
  });
  if (!fields.length) return listed;
  return listed.map((record) => ({ id: record.id, ...Object.fromEntries(fields.map((field) => [field, _rowVal(record, field)])) }));
}

async function run(app: App, asked: Asked): Promise<QueryAnswer> {
  const { type, filters = [], match, sort, limit = usualLimit, fields = [], aggregate } = asked;
  const queries = app.use(recordQueries);
  const tests = filters.filter(({ field }) => field);
  const read = new Set(
    [...tests.map(({ field }) => field), sort?.field, aggregate?.field, type === 'contact' && fields.includes('status') && 'status'].filter(
      (field) => typeof field === 'string' && field !== '',
    ),
  );
  const found: AnyRecord[] = [];
  await eachInSteps(await candidates(app, asked, tests, [...read].toSorted() as string[]), (record) => {
    // What an AI proposed is no record until the user says so.
    if (isUnderReview(record)) return;
    const one = (filter: QueryFilter): boolean => passes(record, filter);
    if (!tests.length || (match === 'any' ? tests.some(one) : tests.every(one))) found.push(record);
  });
  const total = found.length;
  if (aggregate) return { ok: true, rows: [], count: total, total, aggregate: await aggregated(found, aggregate) };
  const sorted = sort?.field && limit ? await queries.sorted(found, sort.field, sort.dir) : found;
  const rows = shown(app, type, sorted.slice(0, Math.min(limit, mostRows)), fields);
  return { ok: true, rows, count: rows.length, total };
}

/** "Last quarter" is asked for by its days, as the company counts them. */
function withQuarterDays({ use, now }: App, query: Asked): Asked {
  if (!query.filters) return query;
  const daysOf = (value: string): string => quarterInDays(value, () => use(_tsFiscalStart)(), new Date(now()));
  return { ...query, filters: query.filters.map((one) => (typeof one.value === 'string' ? { ...one, value: daysOf(one.value) } : one)) };
}

/** Answers a query once a day for as long as its table stands still, whichever cards and windows ask. */
export type RunQuery = (query: Asked) => Promise<QueryAnswer>;
export const entityQuery: Service<RunQuery> = service('the queries of summary cards');

export function makeEntityQuery(app: App): RunQuery {
  const kept = new Map<string, { version: string; answer: Promise<QueryAnswer> }>();
  return (asked) => {
    const query = withQuarterDays(app, asked);
    // The score of a lead moves without a write to it.
    if (query.type === 'lead' || !isTableName(query.type)) return run(app, query);
    // Where outreach to a person stands is told by their sequence and its mails.
    const tables: Table[] = query.type === 'contact' ? ['contact', 'sequence', 'scheduled_email'] : [query.type];
    // An account that moves to the user's own life takes its people and deals along.
    // Tomorrow "this month" may ask for other days.
    const day = localDay(new Date(app.now()));
    const version = [day, ...tables.map((table) => app.store.tableVersion(table)), app.use(wall).version()].join(' ');
    const key = JSON.stringify(query);
    const known = kept.get(key);
    kept.delete(key);
    const held = known?.version === version ? known : { version, answer: run(app, query) };
    kept.set(key, held);
    held.answer.catch(() => kept.delete(key));
    if (kept.size > mostKept) kept.delete(kept.keys().next().value!);
    return held.answer;
  };
}
