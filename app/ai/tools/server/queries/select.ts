import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { normalizeFieldName } from '#book/imports/shared/field-names.ts';
import { columns } from '#book/records/server/door.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _fieldHit, _lveVal, _queryOne, alternatesOf, isEmpty, matchNumber, queryOps } from '../../shared/query.ts';
import { aFlag, aNumber, aText, type ToolInput } from '../../shared/tool.ts';
import { recordQueries, ToolRefusal } from '../door.ts';
import { listOf, textsOf } from '../tools/arguments.ts';
import { dealFieldOf } from '../tools/deal-update.ts';
import { inOneWord } from '../tools/field-rules.ts';
import { derivationsOf } from './derived.ts';
import { sortRecs } from './shape.ts';

/** The arguments by which a tool chooses records and orders them. */
export const choosing: { readonly [argument: string]: object } = {
  filter_field: aText('The field of a single filter.'),
  filter_value: aText('What it must contain; or yes / no; or a numeric test such as >5, <=100, !=0 or 2..9.'),
  filters: {
    type: 'array',
    description: 'Several filters; a record must pass all of them.',
    items: {
      type: 'object',
      properties: {
        field: aText('The field.'),
        value: aText('As filter_value, unless op is given.'),
        op: { type: 'string', enum: queryOps, description: 'An exact test in place of the loose match. "in" takes a list with commas.' },
        not: aFlag('Reverses the test.'),
      },
      required: ['field'],
    },
  },
  date_field: aText('The date that days_back and days_ahead apply to; createdAt when absent.'),
  days_back: aNumber('Only records dated within so many days before today.'),
  days_ahead: aNumber('Only records dated within so many days after today.'),
  sort_by: aText('The field to sort by.'),
  sort_dir: { type: 'string', enum: ['asc', 'desc'] },
};

interface Test {
  field: string;
  words: string;
  passes(record: AnyRecord): boolean;
}

/** Tells the stored name of a field that a model named in its own words. */
export function fieldFinder(known: readonly string[], type: string): (name: string) => string {
  const stored = new Map(known.map((field) => [field.toLowerCase(), field]));
  return (name) => {
    const spellings = [name, normalizeFieldName(name, type), ...alternatesOf(name)];
    const inWords = known.find((field) => inOneWord(field) === inOneWord(name));
    const ofDeal = type === 'opportunity' ? dealFieldOf(name) : undefined;
    return spellings.map((spelling) => stored.get(spelling.toLowerCase())).find(Boolean) ?? inWords ?? ofDeal ?? name;
  };
}

const signs: { readonly [sign: string]: string } = {
  '>': 'gt',
  '>=': 'gte',
  '<': 'lt',
  '<=': 'lte',
  '=': 'eq',
  '!=': 'ne',
  '<>': 'ne',
};

/** What a model writes into the value as it does for numbers: ">2026-03-01", "10k..20k" or "!=Closed Won". As a text, nothing would hold it. */
function writtenTests(value: string): { op: string; value: string }[] {
  if (matchNumber(0, value) !== undefined) return [];
  const [, from, to] = /^(\d\S*?)\s*(?:\.\.|\bto\b)\s*(\d\S*)$/.exec(value) ?? [];
  if (from && to)
    return [
      { op: 'gte', value: from },
      { op: 'lte', value: to },
    ];
  const [, sign = '', rest = ''] = /^([<>]=?|!=|<>|=)\s*([^<>=].*)$/.exec(value) ?? [];
  return signs[sign] ? [{ op: signs[sign], value: rest }] : [];
}

function filterTest(given: ToolInput, fieldOf: (name: string) => string): Test {
  const [name, op, not] = [firstText(given, 'field'), firstText(given, 'op'), given['not'] === true];
  const values = textsOf(Array.isArray(given['value']) ? given['value'] : '');
  if (!name) throw new ToolRefusal('Say which field each filter is about; list_entity_types gives the fields of a type.');
  if (op && !queryOps.includes(op)) throw new ToolRefusal(`There is no operator "${op}". Use one of: ${queryOps.join(', ')}.`);
  if (!op && values.length > 1) {
    const each = values.map((value) => filterTest({ field: name, value }, fieldOf));
    const words = [not && 'not', name, values.join(' or ')].filter(Boolean).join(' ');
    return { field: fieldOf(name), words, passes: (record) => each.some(({ passes }) => passes(record)) !== not };
  }
  const written = values.join(',') || firstText(given, 'value');
  const lower = written.toLowerCase().replace(/(?<=^[<>=!\s]*[\d.]+)\s*%$/, '');
  const field = fieldOf(name);
  const value = /^(is|has)[A-Z]/.test(field) && /^(true|false)$/.test(lower) ? (lower === 'true' ? 'yes' : 'no') : lower;
  const tests = op ? [{ op, value }] : writtenTests(value);
  function holds(record: AnyRecord): boolean {
    const cell = _lveVal(record, field);
    // As text, nothing would be less than every number and before every date.
    const passes = (test: (typeof tests)[number]): boolean =>
      !(/^[gl]t/.test(test.op) && isEmpty(cell)) && _queryOne(record, { field, ...test }, _lveVal);
    if (tests.length) return tests.every(passes);
    return typeof cell === 'boolean'
      ? cell === /^(yes|true)$/.test(value)
      : (matchNumber(cell, value) ?? _fieldHit(record, { field, value }));
  }
  return { field, words: [not && 'not', name, op, written].filter(Boolean).join(' '), passes: (record) => holds(record) !== not };
}

function windowTest(app: App, input: ToolInput, fieldOf: (name: string) => string): Test | undefined {
  const [back, ahead] = [Number(input['days_back']) || 0, Number(input['days_ahead']) || 0];
  if (!back && !ahead) return undefined;
  const field = fieldOf(firstText(input, 'date_field') || 'createdAt');
  const now = new Date(app.now());
  const [first = '', last = ''] = [-back, ahead].map((days) => localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days)));
  const isWithin = (day: string): boolean => day >= first && day <= last;
  return {
    field,
    words: `${field} from ${first} to ${last}`,
    passes: (record) => isWithin(_cfDayOf(String(_lveVal(record, field) ?? ''))),
  };
}

async function isHeld(records: readonly AnyRecord[], field: string): Promise<boolean> {
  let held = false;
  await eachInSteps(records, (record) => {
    held = !isEmpty(_lveVal(record, field));
    return !held;
  });
  return held;
}

/** No stage of a deal is called open: its status is. */
function asMeant(type: string, filter: ToolInput): ToolInput {
  const isStanding =
    type === 'opportunity' && /^(deal ?)?stage$/i.test(firstText(filter, 'field')) && /^open$/i.test(firstText(filter, 'value'));
  return isStanding ? { ...filter, field: 'status' } : filter;
}

export interface Selected {
  /** With the fields that were named, and no others. */
  records: AnyRecord[];
  /** The stored name of a field. */
  fieldOf(name: string): string;
  /** The filters, and the window of days, in words. */
  query: string;
  dateNote: string;
}

/** The records that a tool's arguments choose, in their order. `shown` names the further fields that the caller will read. */
export async function select(app: App, type: TableName, input: ToolInput, shown: readonly string[]): Promise<Selected> {
  const derived = derivationsOf(type).flatMap(({ gives }) => gives);
  const known = [...app.use(columns).getEntityAvailableFields(type), ...derived];
  const fieldOf = fieldFinder(known, type);
  const single = firstText(input, 'filter_field', 'filter_value')
    ? [{ field: firstText(input, 'filter_field') || 'name', value: input['filter_value'] }]
    : [];
  const filters = [...single, ...listOf(input['filters'])].map((filter) => filterTest(asMeant(type, Object(filter) as ToolInput), fieldOf));
  const window = windowTest(app, input, fieldOf);
  const tests = window ? [...filters, window] : filters;
  const sortBy = fieldOf(firstText(input, 'sort_by'));

  const named = [...tests.map(({ field }) => field), sortBy, ...shown.map(fieldOf)].filter(Boolean);
  const derivations = derivationsOf(type, named);
  const alternates = new Set(named.flatMap(alternatesOf));
  const read = [...named, ...known.filter((field) => alternates.has(field.toLowerCase()))].filter((field) => !derived.includes(field));
  const fetched = await app
    .use(recordQueries)
    ._queryFetchType(type, [...new Set([...read, ...derivations.flatMap(({ reads = [] }) => reads)])].toSorted());
  // The shops and clinics of the user's own life are no accounts, and what is written about them is no work.
  const all = await app.use(wall).ofWork(type, fetched);
  for (const { add } of derivations) await add(app, all);

  const found: AnyRecord[] = [];
  await eachInSteps(all, (record) => void (tests.every(({ passes }) => passes(record)) && found.push(record)));
  const strange = found.length || !all.length ? [] : filters.filter(({ field }) => !known.includes(field));
  for (const { field } of strange)
    if (!(await isHeld(all, field)))
      throw new ToolRefusal(
        `No ${type} has anything in a field "${field}", so this tells nothing. list_entity_types with entity_type ${type} gives its fields.`,
      );
  const records = sortBy ? await sortRecs(found, sortBy, input['sort_dir'], _lveVal) : found;
  return { records, fieldOf, query: filters.map(({ words }) => words).join(', '), dateNote: window?.words ?? '' };
}
