import { searched } from '#core/shared/searched.ts';
import { _cfDayOf, isTime, onTheClock } from '#book/records/shared/calendar-day.ts';
import { cellText, namesOf, yesOrNo } from '#book/records/shared/cell-value.ts';
import { cellTest } from '#book/records/shared/column-filter.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { isOrder, isSame, passesOrder, withStateNames } from '#book/records/shared/order.ts';

/** What a row must hold in one field: a plain value, or an operator such as `contains`, `gt` or `exists`. */
export type ReportFilter = string | number | boolean | null | { op: string; value?: unknown };

/** Whether a text is one of several with commas between; it may have some of its own, as "Harlow, Inc." has. */
export function isOneOf(text: string, wanted: string): boolean {
  const [one, all] = [text, wanted].map((list) => `,${list.trim().replace(/\s*,\s*/g, ',')},`);
  return text === wanted || (text !== '' && all!.includes(one!));
}

const tests: { readonly [op: string]: (value: string, target: string) => boolean } = {
  eq: isSame,
  ne: (value, target) => !isSame(value, target),
  in: isOneOf,
  exists: (value) => Boolean(value.trim()),
  empty: (value) => !value.trim(),
};

/** The test of one field, made once for all rows. An operator that nobody knows lets every row pass. */
export function filterTest(filter: ReportFilter, field = ''): (value: unknown) => boolean {
  const { op, value: wanted } = filter && typeof filter === 'object' ? filter : { op: 'eq', value: filter };
  // What a list finds by a word, a report finds too.
  if (op === 'contains') {
    const passes = cellTest({ op, val: cellText(wanted) }, field);
    return (value) => passes(value);
  }
  const target = searched(withStateNames(field, cellText(wanted))).trim();
  if (isOrder(op)) return (value) => passesOrder(op, cellText(value), target);
  const test = Object.hasOwn(tests, op) ? tests[op] : undefined;
  return (value) => !test || test(searched(withStateNames(field, cellText(value))).trim(), target);
}

/** A value as lists show it: a box by its word, a time by this computer's clock. */
export const asListed = (value: unknown): unknown => (typeof value === 'boolean' ? yesOrNo(value) : onTheClock(value));

/** What rows are grouped by: a time by its day, any other value as it is listed. */
export const dayOrValue = (value: unknown): unknown => (isTime(value) ? _cfDayOf(value) : asListed(value));

/** The groups that a row belongs to by a value: a list puts it in one for each of its members. */
export function _keysOf(value: unknown): string[] {
  const keys = Array.isArray(value) ? namesOf(value) : [cellText(dayOrValue(value))].filter(Boolean);
  return keys.length ? [...new Set(keys)] : ['(empty)'];
}

/** Gives each group as it was first written: "AUSTIN" counts with "Austin", as it does on the map. */
export function firstSpelling(): (group: string) => string {
  const known = new Map<string, string>();
  return (group) => {
    const first = known.get(comparable(group)) ?? group;
    known.set(comparable(group), first);
    return first;
  };
}

/** What an average leaves out, to stand after the number of its records. */
export const withoutValue = (count: number): string => (count ? `, ${count} without a value` : '');

/** What models call the tests of a filter, beside their own names. */
const otherOps: { readonly [op: string]: string } = Object.fromEntries(
  Object.entries({
    eq: '= == === is equals equal isequal',
    ne: '!= !== <> not neq isnot notequals notequal doesnotequal',
    gt: '> greaterthan morethan above over after',
    gte: '>= ≥ atleast greaterthanorequal greaterthanorequalto onorafter from since',
    lt: '< lessthan below under before',
    lte: '<= ≤ atmost lessthanorequal lessthanorequalto onorbefore until',
    contains: 'includes like ilike has',
    empty: 'isempty blank isblank null isnull notexists missing',
    nonempty: 'notempty isnotempty exists notnull isnotnull filled',
    notin: 'nin notanyof',
    in: 'anyof oneof isanyof',
  }).flatMap(([op, words]) => words.split(' ').map((word) => [word, op])),
);

/** A test by the name that the app has for it: one that it doesn't know would let every row pass. */
export function readOp(op: unknown): string {
  const word = String(op ?? '')
    .toLowerCase()
    .replace(/^\$|[\s_-]/g, '');
  return Object.hasOwn(otherOps, word) ? otherOps[word]! : word;
}

/** Both ends of a range, as `between` names them; a filter asks for it as for one value. */
export function readRange(op: unknown, value: unknown): { op: 'eq'; value: string } | undefined {
  const isRange = readOp(op) === 'between' && Array.isArray(value) && value.length === 2;
  return isRange ? { op: 'eq', value: value.join('..') } : undefined;
}

/** A filter of the data report as a model wrote it: `{"op": ">", "value": 5}`, `{"gt": 5}`, `{"gte": 5, "lte": 9}`, `">5"` or the bare value. */
export function readFilter(given: unknown): ReportFilter {
  const [, sign, bound] = (typeof given === 'string' && /^([<>!]=?|=|≥|≤) *(\S.*)$/.exec(given)) || [];
  if (sign) return { op: readOp(sign), value: bound };
  if (!given || typeof given !== 'object') return given as ReportFilter;
  const { op, value } = given as { op?: unknown; value?: unknown };
  const [[only, itsValue] = []] = Object.entries(given);
  const ends = new Map(Object.entries(given).map(([name, end]) => [readOp(name).slice(0, 2), end]));
  const range = ends.has('gt') && ends.has('lt') ? readRange('between', [ends.get('gt'), ends.get('lt')]) : undefined;
  const whole = range ?? readRange(op ?? only, op === undefined ? itsValue : value);
  if (whole) return whole;
  const named = readOp(op ?? only);
  return { op: named === 'nonempty' ? 'exists' : named, value: op === undefined ? itsValue : value };
}
