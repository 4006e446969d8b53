import { stateName } from '#insight/maps/shared/us-states.ts';
import { _cfDayOf } from './calendar-day.ts';
import { isTick } from './cell-value.ts';
import { amountMeant, readAmount } from './field-format.ts';
import { _cfDayIn, daysMeant, type Days } from './typed-day.ts';
import { leastOf } from './typed-field.ts';

/** The comparisons that ask for an order; numbers that can't be read are NaN and pass none. */
export const orders: { readonly [Op in 'gt' | 'gte' | 'lt' | 'lte']: <Value extends string | number>(a: Value, b: Value) => boolean } = {
  gt: (a, b) => a > b,
  gte: (a, b) => a >= b,
  lt: (a, b) => a < b,
  lte: (a, b) => a <= b,
};

export function isOrder(op: string): op is keyof typeof orders {
  return Object.hasOwn(orders, op);
}

/** `$1,200` is 1200, `$10M+` ten million, and a number with words around it counts too. */
const numberIn = (text: string, amount = readAmount(text, '.')): number =>
  amount ?? (leastOf(text) || Number.parseFloat(text.replace(/[^\d.-]/g, '')));

const date = /^\d{4}-\d{2}(?!\d)/;
/** A stored time is on the day that this computer's clock showed, as lists show it. */
const dayOf = (text: string): string => _cfDayOf(text) || (date.test(text) ? text.slice(0, 10) : '');

/** What `3/14/2027`, `today`, `last month` or `March 2027` mean. */
function spanOf(target: string): Days | undefined {
  const days = daysMeant(target);
  const day = days ? '' : dayOf(target) || _cfDayIn(target);
  return day ? { first: day, last: day } : days;
}

/** A stored number; `02134` is none. */
const isNumber = (text: string): boolean => /^-?(?:0|[1-9]\d*)(?:\.\d+)?$/.test(text);

/** States by their whole names in a field that holds one: `OR` is Oregon, in a record and in what is asked for. */
export function withStateNames(field: string, text: string): string {
  if (!/state$/i.test(field)) return text;
  const named = text.split(',').map((part) => stateName(part.trim()) ?? part);
  return named.join(',');
}

/** What is asked of a box that is ticked or not: lists show the words, and reports once showed the figures. */
const ofTick: { readonly [value: string]: readonly string[] } = { true: ['yes', '1'], false: ['no', '0'] };

/** Whether a text is what was asked for, or within `1000..5000`; a time is any time of the days that are named. Lists show `$12,500` and `3/14/2027`, so these are typed. */
export function isSame(value: string, target: string): boolean {
  if (value === target) return true;
  if (isTick(value)) return ofTick[value]!.includes(target);
  const [, least, most] = /^(\S+)\.\.(\S+)$/.exec(target) ?? [];
  if (least && most) return passesOrder('gte', value, least) && passesOrder('lte', value, most);
  const day = _cfDayOf(value);
  const span = day && spanOf(target);
  if (day) return Boolean(span && day >= span.first && day <= span.last);
  return isNumber(value) && !/^0\d/.test(target) && Number(value) === amountMeant(target);
}

/** Compares a date with the days that are asked for: what is after last month is after its last day, and before it, before its first. Undefined where one of the two names none. */
export function passesDay(op: keyof typeof orders, value: string, target: string): boolean | undefined {
  const day = dayOf(value);
  const wanted = day && spanOf(target)?.[op === 'gt' || op === 'lte' ? 'last' : 'first'];
  return wanted ? orders[op](day, wanted) : undefined;
}

/** Compares dates by their days, and all else as numbers. */
export function passesOrder(op: keyof typeof orders, value: string, target: string): boolean {
  if (dayOf(value)) return passesDay(op, value, target) ?? false;
  return orders[op](numberIn(value), numberIn(target, amountMeant(target)));
}
