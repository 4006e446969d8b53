import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { counted } from '#core/shared/counted.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { onTheClock } from '#book/records/shared/calendar-day.ts';
import { cellText } from '#book/records/shared/cell-value.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { sizeIn } from '#book/records/shared/typed-field.ts';
import { dayOrValue } from '#insight/reports/shared/report-values.ts';
import { isEmpty, type ValueReader } from '../../shared/query.ts';
import type { AiAction, SearchResults } from '../../shared/tool.ts';

// Answers that a model can't misread: the counts first, every group counted, each page with its place and the next offset,
// and the exact numbers as JSON behind a marker word.

export const GROUP_MAX = 500;
export const GROUP_DEFAULT = 60;
export const LIST_MAX_FIELDS = 200;
export const LIST_MAX_FULL = 50;
export const LIST_DEFAULT = 20;

export interface Shaped {
  result: string;
  actions: AiAction[];
  meta: { total: number; records: number; shown: number; nextOffset: number | null };
}
/** The limit and the offset as a model gave them. */
export interface Paging {
  limit?: unknown;
  offset?: unknown;
}
export interface Group {
  key: string;
  count: number;
}

function pageOf<Item>(items: readonly Item[], paging: Paging, usual: number, most: number) {
  const whole = (value: unknown, otherwise: number): number =>
    isEmpty(value) || !Number.isFinite(Number(value)) ? otherwise : Math.floor(Number(value));
  const [limit, offset] = [Math.min(most, Math.max(1, whole(paging.limit, usual))), Math.max(0, whole(paging.offset, 0))];
  const rows = items.slice(offset, offset + limit);
  const nextOffset = offset + limit < items.length ? offset + limit : null;
  const text = `showing ${rows.length ? `${offset + 1}–${offset + rows.length}` : 'none'} of ${items.length}`;
  return { rows, limit, offset, nextOffset, text, next: phrase(' Next page: offset=', nextOffset, '.') };
}

type Buckets = Record<'one' | 'few' | 'some' | 'many', number>;

/** How many groups there are of each size. */
export function distribution(counts: readonly number[]): { buckets: Buckets; text: string } {
  const buckets: Buckets = { one: 0, few: 0, some: 0, many: 0 };
  for (const count of counts) buckets[count <= 1 ? 'one' : count <= 4 ? 'few' : count <= 9 ? 'some' : 'many'] += 1;
  const sizes = [
    [buckets.one, '1'],
    [buckets.few, '2–4'],
    [buckets.some, '5–9'],
    [buckets.many, '10+'],
  ] as const;
  return { buckets, text: sizes.flatMap(([count, size]) => (count ? `${count} with ${size}` : [])).join(', ') };
}

const alphabetical = new Intl.Collator('en').compare;

async function tally(records: readonly object[], field: string, read: ValueReader): Promise<{ groups: Group[]; noValue: number }> {
  const groups = new Map<string, Group>();
  let noValue = 0;
  await eachInSteps(records, (record) => {
    const key = cellText(dayOrValue(read(record, field))).trim();
    if (key) (groups.get(key) ?? groups.set(key, { key, count: 0 }).get(key)!).count += 1;
    else noValue += 1;
  });
  return { groups: [...groups.values()], noValue };
}

/** The groups by a field, the largest first; records without a value are counted apart. */
export async function groupsOf(
  records: readonly object[],
  field: string,
  read: ValueReader,
): Promise<{ groups: Group[]; noValue: number }> {
  const { groups, noValue } = await tally(records, field, read);
  return { groups: await sortInSteps(groups, (a, b) => b.count - a.count || alphabetical(a.key, b.key)), noValue };
}

export async function shapeGroups(
  records: readonly object[],
  groupBy: string,
  type: string,
  read: ValueReader,
  paging: Paging = {},
): Promise<Shaped> {
  const { groups, noValue } = await groupsOf(records, groupBy, read);
  const { rows, limit, offset, nextOffset, text, next } = pageOf(groups, paging, GROUP_DEFAULT, GROUP_MAX);
  const sizes = distribution(groups.map(({ count }) => count));
  const totals = `${counted(groups.length, 'distinct value')} across ${counted(records.length, 'record')}`;
  const head = `Group by "${groupBy}" (${type}s): ${totals}${phrase(' (', sizes.text, ')')}${phrase('; ', noValue || '', ' with no value')}.`;
  const page = phrase(` By count, ${text}: `, rows.map(({ key, count }) => `${key}: ${count}`).join(', '), '.');
  const json = {
    total_groups: groups.length,
    total_records: records.length,
    no_value: noValue,
    offset,
    limit,
    next_offset: nextOffset,
    distribution: sizes.buckets,
    rows: rows.map(({ key, count }) => ({ [groupBy]: key, count })),
  };
  const meta = { total: groups.length, records: records.length, shown: rows.length, nextOffset };
  return { result: `${head}${page}${next}\nGROUPS_JSON ${JSON.stringify(json)}`, actions: [], meta };
}

export async function shapeUnique(
  records: readonly object[],
  field: string,
  type: string,
  read: ValueReader,
  paging: Paging = {},
): Promise<Shaped> {
  const values = await sortInSteps(
    (await tally(records, field, read)).groups.map(({ key }) => key),
    alphabetical,
  );
  const { rows, limit, offset, nextOffset, text, next } = pageOf(values, paging, GROUP_DEFAULT, GROUP_MAX);
  const head = `Unique values of "${field}" in ${type}s: ${values.length} distinct${values.length ? ` (${text}): ${rows.join(', ')}` : ''}.`;
  const json = { total: values.length, offset, limit, next_offset: nextOffset, values: rows };
  const meta = { total: values.length, records: records.length, shown: rows.length, nextOffset };
  return { result: `${head}${next}\nVALUES_JSON ${JSON.stringify(json)}`, actions: [], meta };
}

export interface Listing extends Paging {
  /** Whole records when there are none. */
  fields?: readonly string[];
  isPrivate?(key: string): boolean;
  dateNote?: string;
  query?: string;
  /** Gives the records of the page whole, where only some of their fields were read. */
  complete?(page: AnyRecord[]): Promise<AnyRecord[]>;
}

const longestValue = 200;

function shortened(value: unknown): unknown {
  const text = typeof value === 'object' ? JSON.stringify(value) : String(value);
  return text.length > longestValue ? `${text.slice(0, longestValue)}…` : value;
}

export async function shapeList(records: readonly AnyRecord[], type: string, read: ValueReader, listing: Listing = {}): Promise<Shaped> {
  const { fields = [], isPrivate, dateNote, query, complete } = listing;
  const page = pageOf(records, listing, LIST_DEFAULT, fields.length ? LIST_MAX_FIELDS : LIST_MAX_FULL);
  const rows: SearchResults['records'] = (complete ? await complete(page.rows) : page.rows).map((record) => {
    const values = fields.length
      ? fields.map((field) => [field, read(record, field)] as const)
      : Object.entries(record).map(([key, value]) => [key, isPrivate?.(key) ? '' : shortened(value)] as const);
    // On the user's clock: nobody's meeting is at the hour that it has elsewhere.
    const shown = values.filter(([, value]) => !isEmpty(value)).map(([key, value]) => [key, onTheClock(value)]);
    return { id: record.id, _type: type, ...Object.fromEntries(shown) };
  });
  const place = rows.length < records.length ? page.text : `${records.length} total`;
  const wantsFields = page.nextOffset !== null && !fields.length && records.length > LIST_MAX_FULL;
  const tip = wantsFields ? ` Tip: pass return_fields to page up to ${LIST_MAX_FIELDS} at a time.` : '';
  return {
    result: `${JSON.stringify(rows, null, 1)}\n(${place}${phrase('; ', dateNote)})${page.next}${tip}`,
    actions: [{ type: 'search_results', query: query || 'all', records: rows }],
    meta: { total: records.length, records: records.length, shown: rows.length, nextOffset: page.nextOffset },
  };
}

function sortKey(value: unknown): number | string {
  if (typeof value === 'number') return value;
  const text = cellText(value).trim();
  const time = /^\d{4}-\d\d-\d\d/.test(text) ? Date.parse(text) : NaN;
  return Number.isNaN(time) ? (readAmount(text) ?? text.toLowerCase()) : time;
}

/** The records in order; those without a value come last in both directions. */
export async function sortRecs<Row extends object>(
  records: readonly Row[],
  sortBy: string,
  dir: unknown,
  read: ValueReader,
): Promise<Row[]> {
  const way = dir === -1 || /^desc/i.test(String(dir)) ? -1 : 1;
  const keyed: { record: Row; key: number | string }[] = [];
  await eachInSteps(records, (record) => keyed.push({ record, key: sortKey(sizeIn(sortBy, read(record, sortBy))) }));
  const sorted = await sortInSteps(keyed, ({ key: a }, { key: b }) => {
    if (a === '' || b === '') return Number(a === '') - Number(b === '');
    return way * (typeof a === 'number' && typeof b === 'number' ? a - b : alphabetical(String(a), String(b)));
  });
  return sorted.map(({ record }) => record);
}

/** The groups of a report in few lines. */
export function groupLines(groups: readonly Group[], max = 40): string {
  if (!groups.length) return '';
  const left = groups.length - max;
  const head = `${counted(groups.length, 'group')} (${distribution(groups.map(({ count }) => count)).text})${left > 0 ? `; the ${max} largest` : ''}:`;
  const largest = groups.toSorted((a, b) => b.count - a.count).slice(0, max);
  const rest = left > 0 ? [`… and ${left} more — the report page has every group.`] : [];
  return [head, ...largest.map(({ key, count }) => `${key}: ${count}`), ...rest].join('\n');
}
