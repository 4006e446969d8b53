import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { normalizeFieldName } from '#book/imports/shared/field-names.ts';
import { columns } from '#book/records/server/door.ts';
import { phrase } from '#core/shared/phrase.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _lveVal, alternatesOf, isEmpty, queryOps } from '../../shared/query.ts';
import { aFlag, aNumber, aText, type ToolInput } from '../../shared/tool.ts';
import { recordQueries, ToolRefusal } from '../door.ts';
import { listOf, typeIn } from '../tools/arguments.ts';
import { dealFieldOf } from '../tools/deal-update.ts';
import { inOneWord, saidField } from '../tools/field-rules.ts';
import { derivationsOf } from './derived.ts';
import { sortRecs } from './shape.ts';
import { eachFilter, kinds, type Test, testFor, windowTest } from './filters.ts';
import { mailFields, mailOfWork } from './mail.ts';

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
  date_field: aText(
    'The date that days_back and days_ahead apply to. When absent: createdAt, a meeting’s start, and ahead a task’s due date or a deal’s close date.',
  ),
  days_back: aNumber('Only records dated within so many days before today.'),
  days_ahead: aNumber('Only records dated within so many days after today.'),
  sort_by: aText('The field to sort by.'),
  sort_dir: { type: 'string', enum: ['asc', 'desc'] },
};

/** Tells the stored name of a field that a model named in its own words. */
export function fieldFinder(known: readonly string[], type: string): (name: string) => string {
  const stored = new Map(known.map((field) => [field.toLowerCase(), field]));
  return (name) => {
    // The type of an activity is its activityType, and the score of a lead its leadScore.
    const spellings = [name, normalizeFieldName(name, type), ...alternatesOf(name), type + name];
    const inWords = known.find((field) => inOneWord(field) === inOneWord(name));
    const said = type === 'opportunity' ? dealFieldOf(name) : saidField(type, name);
    const headed = known.find((field) => inOneWord(labelOf(field)) === inOneWord(name));
    const found = spellings.map((spelling) => stored.get(spelling.toLowerCase())).find(Boolean) ?? inWords ?? said ?? headed ?? name;
    // Only some accounts have a `nam`, and theirs is their owner.
    return found === 'nam' && isAccount(type) ? 'accountOwner' : found;
  };
}

/** The first value that a record has in a field. */
async function heldIn(records: readonly AnyRecord[], field: string): Promise<unknown> {
  let held: unknown;
  await eachInSteps(records, (record) => {
    held = _lveVal(record, field);
    return isEmpty(held);
  });
  return held;
}

/** A field that nobody has anything in would choose or show nothing, and the model would take that for an answer. */
async function refuseEmptyFields(type: TableName, all: readonly AnyRecord[], fields: readonly string[]): Promise<void> {
  for (const field of all.length ? fields : [])
    if (isEmpty(await heldIn(all, field)))
      throw new ToolRefusal(
        `No ${type} has anything in a field "${field}", so this tells nothing. list_entity_types with entity_type ${type} gives its fields.`,
      );
}

/** So would a filter that found nothing because its value was taken for a text. */
async function refuseMisread(all: readonly AnyRecord[], filters: readonly Test[]): Promise<void> {
  for (const { field, words } of filters.filter(({ isWords }) => isWords)) {
    const held = await heldIn(all, field);
    if (_cfDayOf(String(held ?? '')))
      throw new ToolRefusal(`"${words}" names no days, so this tells nothing. Give them as 2026-10-01..2026-12-31.`);
    if (typeof held === 'number')
      throw new ToolRefusal(`"${words}" names no figure, so this tells nothing. Give it as >5000 or 5000..20000.`);
  }
  const list = filters.find(({ isList }) => isList);
  if (list) throw new ToolRefusal(`Nothing holds "${list.words}" as one text. Where several values are meant, give value as a list.`);
}

export interface Selected {
  /** With the fields that were named, and no others. */
  records: AnyRecord[];
  /** The stored name of a field. */
  fieldOf(name: string): string;
  /** The filters, and the window of days, in words. */
  query: string;
  dateNote: string;
  /** How many more might belong to them, for they have no value where less was asked for; and which fields to show nobody has. */
  unknown: string;
}

interface Choice {
  filters: Test[];
  window: Test | undefined;
  /** All that a record must pass. */
  tests: Test[];
}

/** What a tool's arguments test: its filters, the window of days and the kind that its type means; of mail, the user's own life is left out. */
async function choiceOf(app: App, type: TableName, input: ToolInput, fieldOf: (name: string) => string): Promise<Choice> {
  const single = firstText(input, 'filter_field', 'filter_value')
    ? [{ field: firstText(input, 'filter_field') || 'name', value: input['filter_value'] }]
    : [];
  const given = [...single, ...listOf(input['filters']).flatMap(eachFilter)];
  const filters = await Promise.all(given.map((one) => testFor(app, type, one, fieldOf)));
  const window = windowTest(app, type, input, fieldOf);
  const kind = filters.some(({ field }) => field === 'activityType') ? undefined : kinds.find(([word]) => word.test(typeIn(input)));
  const ofWork = type === 'email' ? await mailOfWork(app) : undefined;
  return { filters, window, tests: [...filters, ...[window, kind?.[1], ofWork].filter((test) => test !== undefined)] };
}

/** The records with the stored fields of these names, and with those that are worked out. */
async function readWith(app: App, type: TableName, known: readonly string[], fields: readonly string[]): Promise<readonly AnyRecord[]> {
  const derived = derivationsOf(type).flatMap(({ gives }) => gives);
  const derivations = derivationsOf(type, fields);
  const alternates = new Set(fields.flatMap(alternatesOf));
  const stored = [...fields, ...known.filter((field) => alternates.has(field.toLowerCase()))].filter((field) => !derived.includes(field));
  const read = new Set([...stored, ...derivations.flatMap(({ reads = [] }) => reads)]);
  const fetched = await app.use(recordQueries)._queryFetchType(type, [...read].toSorted());
  // The shops and clinics of the user's own life are no accounts, and what is written about them is no work.
  const all = await app.use(wall).ofWork(type, fetched);
  for (const { add } of derivations) await add(app, all);
  return all;
}

interface Passed {
  found: AnyRecord[];
  /** How many more might belong to them, and the fields in which these have nothing. */
  unknown: number;
  without: Set<string>;
}
async function passing(all: readonly AnyRecord[], tests: readonly Test[]): Promise<Passed> {
  const passed: Passed = { found: [], unknown: 0, without: new Set() };
  await eachInSteps(all, (record) => {
    const failed = tests.filter(({ passes }) => !passes(record));
    if (!failed.length) passed.found.push(record);
    else if (failed.every(({ isBelow, field }) => isBelow && isEmpty(_lveVal(record, field)))) {
      passed.unknown += 1;
      for (const { field } of failed) passed.without.add(field);
    }
  });
  return passed;
}

/**
 * The records that a tool's arguments choose, in their order. `shown` names the further fields that the caller can't do without, and
 * `beside` those that may be empty everywhere.
 */
export async function select(
  app: App,
  type: TableName,
  input: ToolInput,
  shown: readonly string[],
  beside: readonly string[] = [],
): Promise<Selected> {
  const own = type === 'email' ? mailFields : app.use(columns).getEntityAvailableFields(type);
  const known = [...own, ...derivationsOf(type).flatMap(({ gives }) => gives)];
  const fieldOf = fieldFinder(known, type);
  const { filters, window, tests } = await choiceOf(app, type, input, fieldOf);
  const sortBy = fieldOf(firstText(input, 'sort_by'));
  const testedBy = tests.flatMap(({ field, reads = [] }) => [field, ...reads]);
  const named = [...testedBy, sortBy, ...[...shown, ...beside].map(fieldOf)].filter(Boolean);
  const all = await readWith(app, type, known, named);
  for (const { field, seen } of tests) seen?.(await heldIn(all, field));
  const { found, unknown, without } = await passing(all, tests);

  const isUnheard = (field: string): boolean => field !== '' && !known.includes(field);
  const needed = [...(found.length ? [] : filters.map(({ field }) => field)), sortBy, ...shown.map(fieldOf)];
  await refuseEmptyFields(type, all, needed.filter(isUnheard));
  if (!found.length) await refuseMisread(all, filters);
  const missing: string[] = [];
  for (const name of found.length ? beside : [])
    if (isUnheard(fieldOf(name)) && isEmpty(await heldIn(all, fieldOf(name)))) missing.push(name);
  const notes = [
    phrase('', unknown || '', ` more have no ${[...without].join(' or ')}`),
    phrase(`no ${type} has anything in `, missing.join(' or ')),
  ];
  return {
    records: sortBy ? await sortRecs(found, sortBy, input['sort_dir'], _lveVal) : found,
    fieldOf,
    query: filters.map(({ words }) => words).join(', '),
    dateNote: window?.words ?? '',
    unknown: notes.filter(Boolean).join('; '),
  };
}
