import { searched, spelledOut } from '#core/shared/searched.ts';
import { _rowVal, cellText, namesOf } from '#book/records/shared/cell-value.ts';
import { amountMeant, readAmount } from '#book/records/shared/field-format.ts';
import { isOrder, isSame, orders, passesDay } from '#book/records/shared/order.ts';
import { numberIn } from '#book/records/shared/phone-number.ts';
import { leastOf } from '#book/records/shared/typed-field.ts';
import { tagsIn } from '#book/records/shared/tags.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { countryCode } from '#insight/maps/shared/countries.ts';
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

/** A list with commas, in one form; a name may hold a comma itself. */
const inList = (text: string): string =>
  `,${text
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean)
    .join(',')},`;
/** What passes when any form of a value does. */
const textTests: { readonly [op: string]: (form: string, wanted: string) => boolean } = {
  eq: isSame,
  contains: (form, wanted) => form.includes(wanted),
  in: (form, wanted) => form !== '' && inList(wanted).includes(inList(form)),
};
/** Those that ask for the contrary. */
const reversed: { readonly [op: string]: string } = { ne: 'eq', ncontains: 'contains' };

/** A name as some write it who lack a letter or leave out an apostrophe: "Mueller", "obrien". */
const spellings = (text: string): string[] => [searched(text), ...spelledOut(text).split('\n').filter(Boolean)];
const membersOf = (value: unknown, field: string): string[] =>
  /^tags$/i.test(field) ? tagsIn(value) : Array.isArray(value) ? namesOf(value) : [];
/** Phone numbers and websites go by what they reach, however they are written. */
function reachesSame(text: string, wanted: string, field: string): boolean {
  if (/(phone|mobile|fax)$/i.test(field)) return numberIn(wanted)?.(text) === true;
  const site = /(url|website|domain)$/i.test(field) ? websiteOf({ url: wanted }) : '';
  return site !== '' && websiteOf({ url: text }) === site;
}

/** A state and a country go by their name and by their letters. */
function placeCode(field: string, text: string): string | undefined {
  return /state$/i.test(field) ? stateCode(text) : /country$/i.test(field) ? countryCode(text) : undefined;
}

/** Whether a value passes a test of words; each tag and each member of a team counts by itself, and a place by its name or letters. */
function passesWords(op: string, value: unknown, wanted: string, field: string): boolean {
  const text = cellText(value);
  const test = textTests[op]!;
  const code = placeCode(field, text);
  const forms = [text, ...membersOf(value, field)].flatMap(spellings);
  if (forms.some((form) => test(form, wanted)) || reachesSame(text, wanted, field)) return true;
  return code !== undefined && wanted.split(',').some((part) => placeCode(field, part) === code);
}

export const queryOps: readonly string[] = [...Object.keys(textTests), ...Object.keys(reversed), ...Object.keys(orders), 'exists', 'empty'];

/** Whether a record passes one filter; an operator that nobody knows lets it pass. */
export function _queryOne(record: object, { field, op = 'eq', value: wanted = '' }: QueryFilter, read: ValueReader = _rowVal): boolean {
  const value = read(record, field);
  // A team that everybody left is still a list.
  if (op === 'exists' || op === 'empty') return (isEmpty(value) || (Array.isArray(value) && !value.length)) === (op === 'empty');
  const target = searched(String(wanted));
  if (Object.hasOwn(textTests, op)) return passesWords(op, value, target, field);
  if (Object.hasOwn(reversed, op)) return !passesWords(reversed[op]!, value, target, field);
  if (!isOrder(op)) return true;
  const cell = searched(cellText(value));
  // Who names an hour means it.
  const byDay = /\d[t ]\d/.test(target) ? undefined : passesDay(op, cell, target);
  if (byDay !== undefined) return byDay;
  const [number, bound] = [_queryAsNum(value) ?? leastOf(cell), typeof wanted === 'string' ? amountMeant(wanted) : wanted];
  return !Number.isNaN(number) && bound !== undefined ? orders[op](number, bound) : orders[op](cell, target);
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
  const country = /country$/i.test(field) ? countryCode(value) : undefined;
  if (country) return (countryCode(cell) ?? (cell.includes(value) && country)) === country;
  const code = stateCode(value)?.toLowerCase();
  if (!code) return cell.includes(value);
  const named = stateCode(cell)?.toLowerCase();
  if (named) return named === code;
  const isPlace = /(state|location|address|city|country|region)$/i.test(field);
  return cell.split(/[^\p{L}]+/u).includes(code) || (!(isPlace && code === value) && cell.includes(value));
}

/** The loose match of a filter without an operator; `value` is in lower case. */
export function _fieldHit(record: object, { field, value, not = false }: { field: string; value: string; not?: boolean }): boolean {
  const text = cellText(_lveVal(record, field));
  const [cell, wanted] = [searched(text), searched(value)];
  if (!cell) return not;
  if (value === 'yes' || value === 'no' || /^(is|has)[A-Z]/.test(field)) return (cell === value) !== not;
  const written = wanted.replace(/(?<=\s)&(?=\s)/g, 'and');
  return (
    ([wanted, written].some((one) => holds(cell, one, field)) || spelledOut(text).includes(written) || reachesSame(text, wanted, field)) !==
    not
  );
}

const figure = String.raw`\$?(-?[\d,]*\.?\d+)`;
const comparison = new RegExp(`^(>=|<=|!=|<>|>|<|=)?\\s*${figure}$`);
const range = new RegExp(`^${figure}\\s*(?:\\.\\.|-|to)\\s*${figure}$`, 'i');
const asNumber = (text: string): number => Number(text.replace(/[$,]/g, ''));
/** Who asks for more than `10.000` means ten thousand. */
const boundIn = (text: string): number => (/\.\d\d0$/.test(text) ? amountMeant(text) : undefined) ?? asNumber(text);

/** Whether a value meets a filter such as `>5` or `2..9`; nothing where one of the two is not numeric. */
export function matchNumber(value: unknown, filter: string): boolean | undefined {
  const ends = range.exec(filter.trim())?.slice(1).map(boundIn);
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && /^-?\$?\d[\d,]*(\.\d+)?$/.test(value.trim()));
  // A size that is only known roughly, such as `51-200`, counts from where it begins.
  const number = isNumeric ? asNumber(String(value)) : ends || /^\s*[<>]/.test(filter) ? leastOf(String(value ?? '')) : NaN;
  if (Number.isNaN(number)) return undefined;
  if (ends) return number >= Math.min(...ends) && number <= Math.max(...ends);
  const [, op = '=', written] = comparison.exec(filter.trim()) ?? [];
  if (!written) return undefined;
  const bound = boundIn(written);
  return (
    (op.includes('=') && op !== '!=' && number === bound) || (/[>!]/.test(op) && number > bound) || (/[<!]/.test(op) && number < bound)
  );
}
