import { searched } from '#core/shared/searched.ts';
import { _rowVal, cellText } from '#book/records/shared/cell-value.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { daysOf, isOrder, isSame, orders } from '#book/records/shared/order.ts';
import { stateCode } from '#insight/maps/shared/us-states.ts';

export interface QueryFilter {
  field: string;
  /** `eq` when absent. */
  op?: string;
  value?: string | number;
}
export interface QueryField {
  key: string;
  label: string;
  dataType: 'string' | 'number' | 'object';
}
export interface QueryType {
  type: string;
  /** In the plural. */
  label: string;
  custom?: true;
}

export type ValueReader = (record: object, field: string) => unknown;

export function isEmpty(value: unknown): boolean {
  return value === undefined || value === null || value === '';
}

export function _queryAsNum(value: unknown): number | null {
  return typeof value === 'number' ? value : typeof value === 'string' ? (readAmount(value) ?? null) : null;
}

const textTests: { readonly [op: string]: (cell: string, wanted: string) => boolean } = {
  eq: isSame,
  ne: (cell, wanted) => !isSame(cell, wanted),
  contains: (cell, wanted) => cell.includes(wanted),
  ncontains: (cell, wanted) => !cell.includes(wanted),
  in: (cell, wanted) => cell !== '' && (cell === wanted || wanted.split(',').some((part) => part.trim() === cell)),
};
export const queryOps: readonly string[] = [...Object.keys(textTests), ...Object.keys(orders), 'exists', 'empty'];

/** Whether a record passes one filter; an operator that nobody knows lets it pass. */
export function _queryOne(record: object, { field, op = 'eq', value: wanted = '' }: QueryFilter, read: ValueReader = _rowVal): boolean {
  const value = read(record, field);
  // A team that everybody left is still a list.
  if (op === 'exists' || op === 'empty') return (isEmpty(value) || (Array.isArray(value) && !value.length)) === (op === 'empty');
  const [cell, target] = [searched(cellText(value)), searched(String(wanted))];
  if (!isOrder(op)) return !Object.hasOwn(textTests, op) || textTests[op]!(cell, target);
  // Who names an hour means it.
  const days = /\d[t ]\d/.test(target) ? undefined : daysOf(cell, target);
  if (days) return orders[op](...days);
  const [number, bound] = [_queryAsNum(value), _queryAsNum(wanted)];
  return number !== null && bound !== null ? orders[op](number, bound) : orders[op](cell, target);
}

/** The other names that a field may have, in lower case: `state` is `personState` on a contact and `companyState` on an account. */
export function alternatesOf(field: string): string[] {
  const name = field.toLowerCase();
  const bare = name.replace(/^(company|person|contact)/, '');
  // A record's own id and name are not those of its company or its contact.
  if (name === 'companyname') return ['company'];
  if (!bare || bare === 'id' || (bare === 'name' && name !== bare)) return [];
  return [bare, `company${bare}`, `person${bare}`, `contact${bare}`].filter((other) => other !== name);
}

/** A field's value, else the first that one of its other names holds. */
export const _lveVal: ValueReader = (record, field) => {
  const value = _rowVal(record, field);
  if (!isEmpty(value)) return value;
  return (
    alternatesOf(field)
      .map((other) => _rowVal(record, other))
      .find((other) => !isEmpty(other)) ?? value
  );
};

/** A state goes by its name and by its two letters, which count only as a word of their own. Arkansas is not Kansas. */
function holds(cell: string, value: string, field: string): boolean {
  const code = stateCode(value)?.toLowerCase();
  if (!code) return cell.includes(value);
  const named = stateCode(cell)?.toLowerCase();
  if (named) return named === code;
  const isPlace = /(state|location|address|city|country|region)$/i.test(field);
  return cell.split(/[^\p{L}]+/u).includes(code) || (!(isPlace && code === value) && cell.includes(value));
}

/** The loose match of a filter without an operator; `value` is in lower case. */
export function _fieldHit(record: object, { field, value, not = false }: { field: string; value: string; not?: boolean }): boolean {
  const cell = searched(cellText(_lveVal(record, field)));
  if (!cell) return not;
  if (value === 'yes' || value === 'no' || /^(is|has)[A-Z]/.test(field)) return (cell === value) !== not;
  return holds(cell, searched(value), field) !== not;
}

const figure = String.raw`\$?(-?[\d,]*\.?\d+)`;
const comparison = new RegExp(`^(>=|<=|!=|<>|>|<|=)?\\s*${figure}$`);
const range = new RegExp(`^${figure}\\s*(?:\\.\\.|-|to)\\s*${figure}$`, 'i');
const asNumber = (text: string): number => Number(text.replace(/[$,]/g, ''));

/** Whether a value meets a filter such as `>5` or `2..9`; nothing where one of the two is not numeric. */
export function matchNumber(value: unknown, filter: string): boolean | undefined {
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && /^-?\$?\d[\d,]*(\.\d+)?$/.test(value.trim()));
  if (!isNumeric) return undefined;
  const number = asNumber(String(value));
  const ends = range.exec(filter.trim())?.slice(1).map(asNumber);
  if (ends) return number >= Math.min(...ends) && number <= Math.max(...ends);
  const [, op = '=', written] = comparison.exec(filter.trim()) ?? [];
  if (!written) return undefined;
  const bound = asNumber(written);
  return (
    (op.includes('=') && op !== '!=' && number === bound) || (/[>!]/.test(op) && number > bound) || (/[<!]/.test(op) && number < bound)
  );
}
