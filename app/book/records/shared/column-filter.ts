import { findable, isPlain, searched } from '#core/shared/searched.ts';
import { _cfDayOf, shownForm } from './calendar-day.ts';
import { readDay } from './read-day.ts';
import { _cfDayIn, daysMeant, type Days } from './typed-day.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import { cellText, isTick, yesOrNo } from './cell-value.ts';
import { numberIn as phoneIn } from './phone-number.ts';
import { tagsIn } from './tags.ts';
import { pastedSite } from './website.ts';
import { amountMeant, readAmount } from './field-format.ts';
import { isOrder, orders } from './order.ts';
import { clockText } from './time-of-day.ts';
import { leastOf } from './typed-field.ts';

/** The ticked values of a column, as texts; a date also answers to its day. */
export interface ValueList {
  vals: string[];
  /** Whether empty cells pass. */
  blanks?: boolean;
}
export interface Condition {
  /** `contains` when absent or unknown. */
  op?: string;
  val?: string;
  /** The days that `val` means, where only the caller can tell. */
  days?: Days;
}
/** What one column is filtered by; a bare text is a condition that older screens write. */
export type ColumnFilter = ValueList | Condition | string;
/** The filters of a grid by field, as saved views keep them. */
export type ColumnFilters = { [field: string]: ColumnFilter };

function isValueList(filter: unknown): filter is ValueList {
  return Array.isArray((filter as ValueList | null)?.vals);
}

export function _cfNorm(filter: unknown): Required<Pick<Condition, 'op' | 'val'>> {
  if (typeof filter === 'string') return { op: 'contains', val: filter };
  const { op, val } = (filter ?? {}) as Condition;
  return { op: op || 'contains', val: String(val ?? '') };
}

/** Whether a filter narrows anything. */
export function _cfActive(filter: unknown): boolean {
  if (isValueList(filter)) return true;
  const { op, val } = _cfNorm(filter);
  return op === 'empty' || op === 'notempty' || val !== '';
}

/** Reads `1,250`, `-3`, `$19.99` and `12 %`; NaN for anything else. */
export function _cfNum(text: string): number {
  const plain = text
    .trim()
    .replace(/^([-+]?)\s*[$€£¥]\s*/, '$1')
    .replace(/(?<!\s)\s*%$/, '');
  return /^[-+]?(\d[\d,]*(\.\d*)?|\.\d+)$/.test(plain) ? Number(plain.replaceAll(',', '')) : NaN;
}

/** Whether a cell passes a filter. For many cells of one column make the test once with `cellTest`. */
export function _cfMatch(raw: unknown, filter: unknown): boolean {
  return cellTest(filter)(raw);
}

/** The one rule by which grids, lists and the server filter. `field` names the column. */
export function cellTest(filter: unknown, field?: string): (raw: unknown, said?: string) => boolean {
  const passes = textTest(filter, field);
  return (raw, said) => passes(cellText(raw).trim(), said);
}

/** Whether a cell's text passes, without blanks around it; or what the cell says in place of it, such as a name for an id. */
export type TextTest = (text: string, said?: string) => boolean;

/** The same rule for cells that are texts already, as a grid keeps those of a column that is filtered again and again. */
export function textTest(filter: unknown, field = ''): TextTest {
  if (isValueList(filter)) return listTest(filter);
  const condition = _cfNorm(filter);
  if (/state$/i.test(field)) return stateTest(condition);
  const passes = conditionTest(condition, (filter as Condition | null)?.days);
  if (!/^tags$/i.test(field)) return passes;
  // Each tag counts by itself: who is "vip, golf" is a "vip".
  if (condition.op === 'eq') return (text) => passes(text) || tagsIn(text).some((tag) => passes(tag));
  return condition.op === 'ne' ? (text) => passes(text) && tagsIn(text).every((tag) => passes(tag)) : passes;
}

function listTest({ vals, blanks = false }: ValueList): TextTest {
  const ticked = new Set(vals.map(String));
  ticked.delete('');
  return (text, said) => (said && ticked.has(said)) || (text ? ticked.has(text) || ticked.has(_cfDayOf(text)) : blanks);
}

/** `CT` is Connecticut, in a cell and in a filter; as a word, `or` would be in California too. */
function stateTest({ op, val }: ReturnType<typeof _cfNorm>): TextTest {
  const state = stateName(val);
  const passes = conditionTest({ op: state && op === 'contains' ? 'eq' : op, val: state ?? val });
  return (text) => passes(stateName(text) ?? text);
}

function conditionTest({ op, val }: ReturnType<typeof _cfNorm>, days = daysMeant(val)): TextTest {
  if (op === 'empty') return (text) => !text;
  if (op === 'notempty') return Boolean;
  const wanted = val.trim();
  const typed = signed(wanted);
  if (typed && (isOrder(op) || op === 'contains')) return orderTest(...typed, daysMeant(typed[1]));
  if (isOrder(op)) return orderTest(op, wanted, days);
  return wanted ? wordTest(op, wanted, days) : () => true;
}

// A person looks for deals from `50k`; cells hold whole figures.
const numberIn = (val: string): number => amountMeant(val) ?? _cfNum(val);
const worthOf = (text: string): number => readAmount(text) ?? _cfNum(text);

const signs: { readonly [sign: string]: keyof typeof orders } = { '>': 'gt', '>=': 'gte', '≥': 'gte', '<': 'lt', '<=': 'lte', '≤': 'lte' };

/** Who types `>50k` or `< 8/14/2026` means what the sign says, whatever is chosen beside it. */
function signed(val: string): [op: keyof typeof orders, val: string] | undefined {
  const [, sign = '', bound = ''] = /^([<>]=?|[≤≥])\s*(\S.*)$/.exec(val) ?? [];
  return bound && (_cfDayIn(bound) || !Number.isNaN(numberIn(bound))) ? [signs[sign]!, bound] : undefined;
}

function orderTest(op: keyof typeof orders, val: string, days?: Days): TextTest {
  const holds = orders[op];
  // What is after last month is after its last day, and before it, before its first.
  const day = days ? days[op === 'gt' || op === 'lte' ? 'last' : 'first'] : _cfDayIn(val);
  const number = numberIn(val);
  return (text) => {
    const cellDay = _cfDayOf(text);
    if (cellDay) return day !== '' && holds(cellDay, day);
    const worth = _cfNum(text);
    return holds(Number.isNaN(worth) ? leastOf(text) : worth, number);
  };
}

/** A day as many type it: `08/05/2026`. */
const padded = (day: string): string => `${day.slice(5, 7)}/${day.slice(8)}/${day.slice(0, 4)}`;

/** An address as lists show it, without what a browser puts in front. */
const bareAddress = (text: string): string => text.replace(/^(?:https?:\/\/)?(?:www\.)?|\/$/g, '');

/**
 * Accents that few people type don't count. A date is found by its day in either way of writing it, a figure by what it is worth,
 * and so are a phone number and a website however they are written.
 */
function wordTest(op: string, val: string, days?: Days): TextTest {
  const wanted = searched(val);
  const isWhole = op === 'eq' || op === 'ne';
  const fits = (text: string): boolean => (isWhole ? text === wanted : op === 'starts' ? text.startsWith(wanted) : text.includes(wanted));
  const site = pastedSite(val);
  const says = (text: string): boolean => {
    const small = text.toLowerCase();
    if (fits(small) || (/^(?:https?:|www\.)/.test(small) && fits(bareAddress(small)))) return true;
    if (site !== val && bareAddress(small) === site) return true;
    if (isTick(text)) return fits(yesOrNo(text === 'true').toLowerCase());
    // Lists show `14:00` as the user's clock does.
    if (/^\d\d:\d\d$/.test(text)) return fits(clockText(text).replaceAll(/\s/g, ' ').toLowerCase());
    return !isPlain(text) && findable(text).split('\n').some(fits);
  };
  const mayBeDay = /^[\d/-]+$/.test(wanted);
  // As lists don't show it: `08/14/26`, `14.8.2026`, `14 Aug 2026`.
  const wantedDay = readDay(val);
  // `02134` is no number.
  const isNumber = (text: string): boolean => !/^0\d/.test(text);
  const figure = numberIn(val);
  const isWorth = op !== 'starts' && isNumber(val) && !Number.isNaN(figure);
  const isCalled = op === 'starts' ? undefined : phoneIn(val);
  const found: TextTest = (text, said) => {
    if (says(text) || (said && says(said))) return true;
    if (isWorth && isNumber(text) && worthOf(text) === figure) return true;
    // Of two figures, the longer may end like the other.
    if (isCalled?.(text) && (Number.isNaN(figure) || Number.isNaN(worthOf(text)))) return true;
    if (!mayBeDay && !wantedDay && !days) return false;
    const day = _cfDayOf(text);
    if (days) return day >= days.first && day <= days.last;
    return day !== '' && (day === wantedDay || [day, shownForm(day), padded(day)].some(fits));
  };
  return op === 'ne' ? (...cell) => !found(...cell) : found;
}
