import { _cfDayIn, _cfDayOf, shownForm } from './calendar-day.ts';
import { cellText } from './cell-value.ts';
import { readAmount } from './field-format.ts';
import { isOrder, orders } from './order.ts';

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
}
/** What one column is filtered by; a bare text is a condition that older screens write. */
export type ColumnFilter = ValueList | Condition | string;
/** The filters of a grid by field, as saved views keep them. */
export type ColumnFilters = { [field: string]: ColumnFilter };

function isValueList(filter: unknown): filter is ValueList {
  return Array.isArray((filter as ValueList | null)?.vals);
}

export function _cfNorm(filter: unknown): Required<Condition> {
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

/** The one rule by which grids, lists and the server filter. */
export function cellTest(filter: unknown): (raw: unknown, said?: string) => boolean {
  const passes = textTest(filter);
  return (raw, said) => passes(cellText(raw).trim(), said);
}

/** Whether a cell's text passes, without blanks around it; or what the cell says in place of it, such as a name for an id. */
export type TextTest = (text: string, said?: string) => boolean;

/** The same rule for cells that are texts already, as a grid keeps those of a column that is filtered again and again. */
export function textTest(filter: unknown): TextTest {
  return isValueList(filter) ? listTest(filter) : conditionTest(_cfNorm(filter));
}

function listTest({ vals, blanks = false }: ValueList): TextTest {
  const ticked = new Set(vals.map(String));
  ticked.delete('');
  return (text, said) => (said && ticked.has(said)) || (text ? ticked.has(text) || ticked.has(_cfDayOf(text)) : blanks);
}

function conditionTest({ op, val }: Required<Condition>): TextTest {
  if (op === 'empty') return (text) => !text;
  if (op === 'notempty') return Boolean;
  if (isOrder(op)) return orderTest(op, val);
  return val ? wordTest(op, val.toLowerCase()) : () => true;
}

function orderTest(op: keyof typeof orders, val: string): TextTest {
  const holds = orders[op];
  const day = _cfDayIn(val);
  // A person looks for deals from `50k`; cells hold whole figures.
  const number = readAmount(val) ?? _cfNum(val);
  return (text) => {
    const cellDay = _cfDayOf(text);
    if (cellDay) return day !== '' && holds(cellDay, day);
    return holds(_cfNum(text), number);
  };
}

/** A date is found by its day in either way of writing it. */
function wordTest(op: string, wanted: string): TextTest {
  const fits: TextTest =
    op === 'eq' || op === 'ne'
      ? (text) => text === wanted
      : op === 'starts'
        ? (text) => text.startsWith(wanted)
        : (text) => text.includes(wanted);
  const mayBeDay = /^[\d/-]+$/.test(wanted);
  const found: TextTest = (text, said) => {
    if (fits(text.toLowerCase()) || (said && fits(said.toLowerCase()))) return true;
    if (!mayBeDay) return false;
    const day = _cfDayOf(text);
    return day !== '' && (fits(day) || fits(shownForm(day)));
  };
  return op === 'ne' ? (...cell) => !found(...cell) : found;
}
