import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { normalizeFieldName } from '#book/imports/shared/field-names.ts';
import { deals } from '#book/deals/server/door.ts';
import { columns } from '#book/records/server/door.ts';
import { phrase } from '#core/shared/phrase.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { amountMeant, readAmount } from '#book/records/shared/field-format.ts';
import { isOrder } from '#book/records/shared/order.ts';
import { _cfDayIn, daysMeant } from '#book/records/shared/typed-day.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readOp } from '#insight/reports/shared/report-values.ts';
import { countryCode } from '#insight/maps/shared/countries.ts';
import { stateCode } from '#insight/maps/shared/us-states.ts';
import { isDone, isOver, type Activity } from '#book/notes/shared/activity.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _fieldHit, _lveVal, _queryOne, alternatesOf, isEmpty, matchNumber, queryOps } from '../../shared/query.ts';
import { aFlag, aNumber, aText, type ToolInput } from '../../shared/tool.ts';
import { recordQueries, ToolRefusal } from '../door.ts';
import { listOf, textsOf, typeIn } from '../tools/arguments.ts';
import { dealFieldOf } from '../tools/deal-update.ts';
import { inOneWord, isUser, ownerMeant, saidField } from '../tools/field-rules.ts';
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
  /** Is told a value that some record has in the field, before any is tested. */
  seen?(held: unknown): void;
  /** What it goes by beside its field. */
  reads?: readonly string[];
  /** It asks for less or earlier than something, which can't be told of a record without a value. */
  isBelow?: boolean;
  /** Its value has commas, and may be several. */
  isList?: boolean;
  /** Its value is in words, and they name no days. */
  isWords?: boolean;
}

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

const signs: { readonly [sign: string]: string } = {
  '>': 'gt',
  '>=': 'gte',
  '<': 'lt',
  '<=': 'lte',
  '=': 'eq',
  '!=': 'ne',
  '<>': 'ne',
};

interface WrittenTest {
  op: string;
  value: string;
}

/** "$50k..$100k", "2026-10-01 - 2026-12-31" or "10m-50m"; "e2e-b2b" is a word. */
function endsIn(value: string): [from: string, to: string] | undefined {
  const [, from = '', to = ''] = /^([^\p{L}\s]?\d\S*?)(?:\s*\.\.\s*|\s+(?:to|[-–])\s+)([^\p{L}\s]?\d\S*)$/u.exec(value) ?? [];
  if (from) return [from, to];
  const [least, most, ...others] = value.split(/[-–]/);
  return least && most && !others.length && amountMeant(least) !== undefined && amountMeant(most) !== undefined ? [least, most] : undefined;
}

/** "over 50k", "at least $5,000" or "after 2026-10-01". What is "over 30 days ago" is earlier than that, so a length of time is none. */
function saidTest(value: string, now: Date): WrittenTest | undefined {
  const words = value.split(' ');
  for (let count = Math.min(3, words.length - 1); count > 0; count -= 1) {
    const [op, rest] = [readOp(words.slice(0, count).join(' ')), words.slice(count).join(' ')];
    const isBound = amountMeant(rest) !== undefined || Boolean(!/s$| ago$/.test(rest) && (_cfDayOf(rest) || daysIn(rest, now)));
    if (isOrder(op) && isBound) return { op, value: rest };
  }
  return undefined;
}

/** What a model writes into the value as it does for numbers: ">2026-03-01", "10k..20k" or "!=Closed Won". As a text, nothing would hold it. */
function writtenTests(value: string, now: Date): WrittenTest[] {
  if (matchNumber(0, value) !== undefined) return [];
  const [from, to] = endsIn(value) ?? [];
  if (from && to)
    return [
      { op: 'gte', value: from },
      { op: 'lte', value: to },
    ];
  const [, sign = '', rest = ''] = /^([<>]=?|!=|<>|=)\s*([^<>=].*)$/.exec(value) ?? [];
  return signs[sign] ? [{ op: signs[sign], value: rest }] : [saidTest(value, now) ?? []].flat();
}

/** The days that "last month", "30 days ago", "October 1" or "October 2026" mean. */
function daysIn(words: string, now: Date): { first: string; last: string } | undefined {
  // `2026` may be a figure as well.
  const span = /^\d+$/.test(words) ? undefined : daysMeant(words.replace(/ ago$/, ''), now);
  if (span) return words.endsWith(' ago') ? { first: span.first, last: span.first } : span;
  const day = /[a-z]/.test(words) && readAmount(words) === undefined && !_cfDayOf(words) ? _cfDayIn(words) : '';
  return day ? { first: day, last: day } : undefined;
}

/** What is after last month is after its last day, and before it, before its first. */
function onDays({ op, value }: WrittenTest, now: Date): WrittenTest {
  const days = isOrder(op) ? daysIn(value, now) : undefined;
  return { op, value: days ? days[op === 'gt' || op === 'lte' ? 'last' : 'first'] : value };
}

const ownOps: { readonly [op: string]: string } = { nonempty: 'exists', notcontains: 'ncontains', doesnotcontain: 'ncontains' };

/** An operator by the name that the filters have for it. */
function opIn(given: ToolInput): string {
  const said = firstText(given, 'op', 'operator');
  const op = ownOps[readOp(said)] ?? readOp(said);
  if (op && !queryOps.includes(op)) throw new ToolRefusal(`There is no operator "${said}". Use one of: ${queryOps.join(', ')}.`);
  return op;
}

const tickIn = (value: unknown): boolean | undefined => (typeof value === 'boolean' ? value : undefined);
const wantedTicks: { readonly [word: string]: boolean } = { yes: true, true: true, no: false, false: false };

function filterTest(given: ToolInput, fieldOf: (name: string) => string, now: Date): Test {
  const values = textsOf(Array.isArray(given['value']) ? given['value'] : '');
  if (/^between$/i.test(firstText(given, 'op', 'operator')) && values.length === 2)
    return filterTest({ ...given, op: '', operator: '', value: values.join('..') }, fieldOf, now);
  if (readOp(firstText(given, 'op', 'operator')) === 'notin')
    return filterTest({ ...given, op: 'in', not: given['not'] !== true }, fieldOf, now);
  const [name, op, not] = [firstText(given, 'field'), opIn(given), given['not'] === true];
  if (!name) throw new ToolRefusal('Say which field each filter is about; list_entity_types gives the fields of a type.');
  if (!op && values.length > 1) {
    const each = values.map((value) => filterTest({ field: name, value }, fieldOf, now));
    const words = [not && 'not', name, values.join(' or ')].filter(Boolean).join(' ');
    return { field: fieldOf(name), words, passes: (record) => each.some(({ passes }) => passes(record)) !== not };
  }
  const written = values.join(',') || firstText(given, 'value');
  const lower = written.toLowerCase().replace(/(?<=^[<>=!\s]*[\d.]+)\s*%$/, '');
  const field = fieldOf(name);
  const value = /^(customer$|(is|has)[A-Z])/.test(field) && /^(true|false)$/.test(lower) ? (lower === 'true' ? 'yes' : 'no') : lower;
  const tests = (op ? [{ op, value }] : writtenTests(value, now)).map((test) => onDays(test, now));
  const [only = { op: 'eq', value }, second] = tests;
  const days = /^(eq|ne)$/.test(only.op) && !second ? daysIn(only.value, now) : undefined;
  const tick = /^(eq|ne)$/.test(only.op) && Object.hasOwn(wantedTicks, value) ? wantedTicks[value] : undefined;
  let isTickBox = false;
  function holds(record: AnyRecord): boolean {
    const cell = _lveVal(record, field);
    // A box that nobody touched is not ticked.
    const isTicked = tick === undefined ? undefined : (tickIn(cell) ?? (isTickBox && isEmpty(cell) ? false : undefined));
    if (isTicked !== undefined) return (isTicked === tick) === (only.op === 'eq');
    // As text, nothing would be less than every number and before every date.
    const passes = (test: (typeof tests)[number]): boolean =>
      !(/^[gl]t/.test(test.op) && isEmpty(cell)) && _queryOne(record, { field, ...test }, _lveVal);
    const day = days && _cfDayOf(String(cell ?? ''));
    if (day) return (day >= days.first && day <= days.last) === (only.op === 'eq');
    if (tests.length) return tests.every(passes);
    const figure = typeof cell === 'number' ? amountMeant(value) : undefined;
    return matchNumber(cell, value) ?? (figure === undefined ? _fieldHit(record, { field, value }) : cell === figure);
  }
  return {
    field,
    words: [not && 'not', name, op, written].filter(Boolean).join(' '),
    passes: (record) => holds(record) !== not,
    ...(tick !== undefined && { seen: (held) => (isTickBox = tickIn(held) !== undefined) }),
    isBelow: !not && tests.length > 0 && tests.every((test) => test.op.startsWith('lt')),
    isList: !tests.length && !days && value.includes(',') && !/\d,\d/.test(value),
    isWords: /[a-z]/.test(value) && !_cfDayOf(value) && tick === undefined && !days && !tests.some((test) => /^\d/.test(test.value)),
  };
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

/** The first value that a record has in a field. */
async function heldIn(records: readonly AnyRecord[], field: string): Promise<unknown> {
  let held: unknown;
  await eachInSteps(records, (record) => {
    held = _lveVal(record, field);
    return isEmpty(held);
  });
  return held;
}

/** `{ "stage": "Proposal" }` is a filter too. */
function eachFilter(given: unknown): ToolInput[] {
  const filter = Object(given) as ToolInput;
  const isOne = ['field', 'value', 'op', 'operator'].some((key) => key in filter);
  return isOne ? [filter] : Object.entries(filter).map(([field, value]) => ({ field, value }));
}

/** No stage of a deal is called open: its status is. And no owner is called "me". */
function asMeant(app: App, type: string, filter: ToolInput, fieldOf: (name: string) => string): ToolInput {
  const value = ownerMeant(app, fieldOf(firstText(filter, 'field')), filter['value']);
  if (value !== filter['value']) return { ...filter, value };
  // "won" is all that some say of "closed won".
  const outcome =
    type === 'opportunity' && fieldOf(firstText(filter, 'field')) === 'status' && /^(won|lost|closed)$/i.test(firstText(filter, 'value'));
  if (outcome && /^(eq|ne)$/.test(opIn(filter))) return { ...filter, operator: '', op: opIn(filter) === 'eq' ? 'contains' : 'ncontains' };
  // An account has a city, a state and a country, and each is a location.
  if (isAccount(type) && /^(location|region)$/i.test(firstText(filter, 'field'))) {
    const place = firstText(filter, 'value');
    if (stateCode(place) ?? countryCode(place)) return { ...filter, field: stateCode(place) ? 'state' : 'country' };
  }
  const isStanding =
    type === 'opportunity' && /^(deal ?)?stage$/i.test(firstText(filter, 'field')) && /^open$/i.test(firstText(filter, 'value'));
  return isStanding ? { ...filter, field: 'status' } : filter;
}

const taskWords = (filter: ToolInput): string => firstText(filter, 'value').toLowerCase().replace(/[_-]/g, ' ');
/** What models call the standing of a task, which is stored as open or done. */
const taskStandings: readonly (readonly [words: RegExp, holds: (task: Partial<Activity>, today: string) => boolean])[] = [
  [/^(done|completed?|finished|closed)$/, isDone],
  [/^(pending|to ?do|incomplete|uncompleted|unfinished|in progress|not (done|started|completed?|finished))$/, (task) => !isOver(task)],
  [/^(overdue|late|past due)$/, (task, today) => !isOver(task) && Boolean(task.dueDate) && _cfDayOf(task.dueDate!) < today],
];

/** Who works alone is not named on each of their deals. */
async function testFor(app: App, type: string, filter: ToolInput, fieldOf: (name: string) => string): Promise<Test> {
  const now = new Date(app.now());
  const test = filterTest(asMeant(app, type, filter, fieldOf), fieldOf, now);
  const standing =
    type === 'activity' && test.field === 'status' ? taskStandings.find(([words]) => words.test(taskWords(filter))) : undefined;
  if (standing && /^(|eq|ne|n?contains)$/.test(opIn(filter))) {
    const isReversed = (filter['not'] === true) !== opIn(filter).startsWith('n');
    return { ...test, reads: ['dueDate'], passes: (record) => standing[1](record as Partial<Activity>, localDay(now)) !== isReversed };
  }
  if (type !== 'opportunity' || test.field !== 'owner' || !isUser(filter['value'])) return test;
  const isOwn = await app.use(deals).ownDeals();
  const isReversed = (filter['not'] === true) !== opIn(filter).startsWith('n');
  return { ...test, reads: ['syncedFromInstall'], passes: (record) => isOwn(record) !== isReversed };
}

/** Tasks and meetings are activities, but who asks for tasks wants no meetings: a past one would be a task that is late. */
const noMeetings: Test = {
  field: 'meetingStart',
  reads: ['activityType'],
  words: 'no meetings',
  passes: (record) => !isMeeting(record as Partial<Activity>),
};
const kinds: readonly (readonly [word: RegExp, test: Test])[] = [
  [/^tasks?$/i, noMeetings],
  [/^meetings?$/i, { ...noMeetings, words: 'meetings', passes: (record) => isMeeting(record as Partial<Activity>) }],
];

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
  const derived = derivationsOf(type).flatMap(({ gives }) => gives);
  const known = [...app.use(columns).getEntityAvailableFields(type), ...derived];
  const fieldOf = fieldFinder(known, type);
  const single = firstText(input, 'filter_field', 'filter_value')
    ? [{ field: firstText(input, 'filter_field') || 'name', value: input['filter_value'] }]
    : [];
  const given = [...single, ...listOf(input['filters']).flatMap(eachFilter)];
  const filters = await Promise.all(given.map((one) => testFor(app, type, one, fieldOf)));
  const window = windowTest(app, input, fieldOf);
  const kind = filters.some(({ field }) => field === 'activityType') ? undefined : kinds.find(([word]) => word.test(typeIn(input)));
  const tests = [...filters, ...(window ? [window] : []), ...(kind ? [kind[1]] : [])];
  const sortBy = fieldOf(firstText(input, 'sort_by'));

  const testedBy = tests.flatMap(({ field, reads = [] }) => [field, ...reads]);
  const named = [...testedBy, sortBy, ...[...shown, ...beside].map(fieldOf)].filter(Boolean);
  const derivations = derivationsOf(type, named);
  const alternates = new Set(named.flatMap(alternatesOf));
  const read = [...named, ...known.filter((field) => alternates.has(field.toLowerCase()))].filter((field) => !derived.includes(field));
  const fetched = await app
    .use(recordQueries)
    ._queryFetchType(type, [...new Set([...read, ...derivations.flatMap(({ reads = [] }) => reads)])].toSorted());
  // The shops and clinics of the user's own life are no accounts, and what is written about them is no work.
  const all = await app.use(wall).ofWork(type, fetched);
  for (const { add } of derivations) await add(app, all);

  for (const { field, seen } of tests) seen?.(await heldIn(all, field));

  const [found, without]: [AnyRecord[], Set<string>] = [[], new Set()];
  let unknown = 0;
  await eachInSteps(all, (record) => {
    const failed = tests.filter(({ passes }) => !passes(record));
    if (!failed.length) found.push(record);
    else if (failed.every(({ isBelow, field }) => isBelow && isEmpty(_lveVal(record, field)))) {
      unknown += 1;
      for (const { field } of failed) without.add(field);
    }
  });
  const asked = [...(found.length ? [] : filters.map(({ field }) => field)), sortBy, ...shown.map(fieldOf)].filter(Boolean);
  for (const field of all.length ? asked.filter((one) => !known.includes(one)) : [])
    if (isEmpty(await heldIn(all, field)))
      throw new ToolRefusal(
        `No ${type} has anything in a field "${field}", so this tells nothing. list_entity_types with entity_type ${type} gives its fields.`,
      );
  for (const { field, words } of found.length ? [] : filters.filter(({ isWords }) => isWords)) {
    const held = await heldIn(all, field);
    if (_cfDayOf(String(held ?? '')))
      throw new ToolRefusal(`"${words}" names no days, so this tells nothing. Give them as 2026-10-01..2026-12-31.`);
    if (typeof held === 'number')
      throw new ToolRefusal(`"${words}" names no figure, so this tells nothing. Give it as >5000 or 5000..20000.`);
  }
  const list = found.length ? undefined : filters.find(({ isList }) => isList);
  if (list) throw new ToolRefusal(`Nothing holds "${list.words}" as one text. Where several values are meant, give value as a list.`);
  const missing: string[] = [];
  for (const name of beside)
    if (found.length && !known.includes(fieldOf(name)) && isEmpty(await heldIn(all, fieldOf(name)))) missing.push(name);
  const records = sortBy ? await sortRecs(found, sortBy, input['sort_dir'], _lveVal) : found;
  return {
    records,
    fieldOf,
    query: filters.map(({ words }) => words).join(', '),
    dateNote: window?.words ?? '',
    unknown: [
      phrase('', unknown || '', ` more have no ${[...without].join(' or ')}`),
      phrase(`no ${type} has anything in `, missing.join(' or ')),
    ]
      .filter(Boolean)
      .join('; '),
  };
}
