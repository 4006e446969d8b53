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

/** Compares by their days when both texts begin with one, as stored dates and times do, else as the numbers that `numberOf` reads. */
export function passesOrder(op: keyof typeof orders, value: string, target: string, numberOf: (text: string) => number): boolean {
  const day = /^\d{4}-\d{2}-\d{2}/;
  if (day.test(value) && day.test(target)) return orders[op](value.slice(0, 10), target.slice(0, 10));
  return orders[op](numberOf(value), numberOf(target));
}
