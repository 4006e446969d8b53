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

/** Compares by their days when both texts begin with a date, as stored dates and times do, else as numbers. */
export function passesOrder(op: keyof typeof orders, value: string, target: string): boolean {
  const date = /^\d{4}-\d{2}(?!\d)/;
  if (date.test(value) && date.test(target)) return orders[op](value.slice(0, 10), target.slice(0, 10));
  return orders[op](numberIn(value), numberIn(target));
}
