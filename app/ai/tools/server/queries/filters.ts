/** The filters of a tool's arguments, as models write them. */
import type { App } from '#core/server/app.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { deals } from '#book/deals/server/door.ts';
import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';
import { amountMeant } from '#book/records/shared/field-format.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { readOp } from '#insight/reports/shared/report-values.ts';
import { countryCode } from '#insight/maps/shared/countries.ts';
import { stateCode } from '#insight/maps/shared/us-states.ts';
import { isDone, isOver, type Activity } from '#book/notes/shared/activity.ts';
import { dueOn } from '#day/calendar/shared/activity-days.ts';
import { isMeeting } from '#day/meetings/shared/log.ts';
import { _fieldHit, _lveVal, _queryOne, isEmpty, matchNumber, queryOps } from '../../shared/query.ts';
import type { ToolInput } from '../../shared/tool.ts';
import { ToolRefusal } from '../door.ts';
import { textsOf, typeIn } from '../tools/arguments.ts';
import { isUser, ownerMeant } from '../tools/field-rules.ts';
import { daysIn, onDays, writtenTests } from './written-tests.ts';

/** Whether a record is among those asked for. */
export interface Test {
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

/** The test of a value as somebody wrote it: a text, a number, a range, days or yes and no. */
function valueTest(field: string, op: string, written: string, now: Date): Omit<Test, 'words'> {
  const lower = written.toLowerCase().replace(/(?<=^[<>=!\s]*[\d.]+)\s*%$/, '');
  const value = /^(customer$|(is|has)[A-Z])/.test(field) && /^(true|false)$/.test(lower) ? (lower === 'true' ? 'yes' : 'no') : lower;
  const tests = (op ? [{ op, value }] : writtenTests(value, now)).map((test) => onDays(test, now));
  const [only = { op: 'eq', value }, second] = tests;
  const isSame = /^(eq|ne)$/.test(only.op);
  const days = isSame && !second ? daysIn(only.value, now) : undefined;
  const tick = isSame && Object.hasOwn(wantedTicks, value) ? wantedTicks[value] : undefined;
  let isTickBox = false;
  return {
    field,
    passes(record) {
      const cell = _lveVal(record, field);
      // A box that nobody touched is not ticked.
      const isTicked = tick === undefined ? undefined : (tickIn(cell) ?? (isTickBox && isEmpty(cell) ? false : undefined));
      if (isTicked !== undefined) return (isTicked === tick) === (only.op === 'eq');
      const day = days && _cfDayOf(String(cell ?? ''));
      if (day) return (day >= days.first && day <= days.last) === (only.op === 'eq');
      // As text, nothing would be less than every number and before every date.
      const holds = (test: (typeof tests)[number]): boolean =>
        !(/^[gl]t/.test(test.op) && isEmpty(cell)) && _queryOne(record, { field, ...test }, _lveVal);
      if (tests.length) return tests.every(holds);
      const figure = typeof cell === 'number' ? amountMeant(value) : undefined;
      return matchNumber(cell, value) ?? (figure === undefined ? _fieldHit(record, { field, value }) : cell === figure);
    },
    ...(tick !== undefined && { seen: (held) => (isTickBox = tickIn(held) !== undefined) }),
    isBelow: tests.length > 0 && tests.every((test) => test.op.startsWith('lt')),
    isList: !tests.length && !days && value.includes(',') && !/\d,\d/.test(value),
    isWords: /[a-z]/.test(value) && !_cfDayOf(value) && tick === undefined && !days && !tests.some((test) => /^\d/.test(test.value)),
  };
}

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
  const test = valueTest(fieldOf(name), op, written, now);
  return {
    ...test,
    words: [not && 'not', name, op, written].filter(Boolean).join(' '),
    passes: (record) => test.passes(record) !== not,
    isBelow: !not && test.isBelow === true,
  };
}

/** By which day the records of a type are looked ahead to. */
const plannedFor: ReadonlyMap<string, string> = new Map([
  ['activity', 'dueDate'],
  ['opportunity', 'closeDate'],
]);

/** The date that is meant where none is named: nothing was created in the days to come, and a meeting is when it takes place. */
function dateMeant(type: string, input: ToolInput, isAhead: boolean): string {
  if (/^meetings?$/i.test(typeIn(input))) return 'meetingStart';
  if (!isAhead) return 'createdAt';
  const field = plannedFor.get(type);
  if (!field) throw new ToolRefusal(`Say in date_field which date of the ${type} is meant by days_ahead.`);
  return field;
}

export function windowTest(app: App, type: string, input: ToolInput, fieldOf: (name: string) => string): Test | undefined {
  const [back, ahead] = [Number(input['days_back']) || 0, Number(input['days_ahead']) || 0];
  if (!back && !ahead) return undefined;
  const field = fieldOf(firstText(input, 'date_field') || dateMeant(type, input, ahead > 0));
  const now = new Date(app.now());
  const [first = '', last = ''] = [-back, ahead].map((days) => localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days)));
  const isWithin = (day: string): boolean => day >= first && day <= last;
  return {
    field,
    words: `${field} from ${first} to ${last}`,
    passes: (record) => isWithin(_cfDayOf(String(_lveVal(record, field) ?? ''))),
  };
}

/** `{ "stage": "Proposal" }` is a filter too. */
export function eachFilter(given: unknown): ToolInput[] {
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
  [/^(overdue|late|past due)$/, (task, today) => !isOver(task) && Boolean(task.dueDate) && dueOn(task, today) < today],
];

/** Who works alone is not named on each of their deals. */
export async function testFor(app: App, type: string, filter: ToolInput, fieldOf: (name: string) => string): Promise<Test> {
  const now = new Date(app.now());
  const test = filterTest(asMeant(app, type, filter, fieldOf), fieldOf, now);
  const standing =
    type === 'activity' && test.field === 'status' ? taskStandings.find(([words]) => words.test(taskWords(filter))) : undefined;
  if (standing && /^(|eq|ne|n?contains)$/.test(opIn(filter))) {
    const isReversed = (filter['not'] === true) !== opIn(filter).startsWith('n');
    return {
      ...test,
      reads: ['dueDate', 'endDate'],
      passes: (record) => standing[1](record as Partial<Activity>, localDay(now)) !== isReversed,
    };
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
export const kinds: readonly (readonly [word: RegExp, test: Test])[] = [
  [/^tasks?$/i, noMeetings],
  [/^meetings?$/i, { ...noMeetings, words: 'meetings', passes: (record) => isMeeting(record as Partial<Activity>) }],
];
