import { readDay } from './calendar-day.ts';
import { readAmount } from './field-format.ts';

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

/** `$1,200` is 1200, and a number with words around it counts too. */
const numberIn = (text: string): number => readAmount(text, '.') ?? Number.parseFloat(text.replace(/[^\d.-]/g, ''));

const date = /^\d{4}-\d{2}(?!\d)/;

/** Compares by their days when the value begins with a date, as stored dates and times do, and the target is one; else as numbers. */
export function passesOrder(op: keyof typeof orders, value: string, target: string): boolean {
  const day = date.test(value) && (date.test(target) ? target.slice(0, 10) : readDay(target));
  return day ? orders[op](value.slice(0, 10), day) : orders[op](numberIn(value), numberIn(target));
}
