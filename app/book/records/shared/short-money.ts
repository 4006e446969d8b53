const inDollars = { style: 'currency', currency: 'USD', signDisplay: 'negative' } as const;
const full = new Intl.NumberFormat('en-US', { ...inDollars, trailingZeroDisplay: 'stripIfInteger' });
const short = new Intl.NumberFormat('en-US', { ...inDollars, notation: 'compact', minimumFractionDigits: 0, maximumFractionDigits: 1 });

/** An amount as people write it: `$1,200`, `$12.50`, `-$300`. */
export function fullMoney(amount: number): string {
  return full.format(amount);
}

const exact = new Intl.NumberFormat('en-US', { ...inDollars, maximumFractionDigits: 6 });

/** Writes amounts that stand under one another: once one of them has cents all show theirs, so that they line up. */
export function alignedMoney(amounts: readonly number[]): (amount: number) => string {
  return amounts.every(Number.isInteger) ? fullMoney : (amount) => exact.format(amount);
}

/** The same in any currency, by its code: `€64.50`. */
export function moneyIn(currency: string, amount: number): string {
  return new Intl.NumberFormat('en-US', { ...inDollars, currency, trailingZeroDisplay: 'stripIfInteger' }).format(amount);
}

/** An amount where there is little room: `$184.6K`, `$38M`. */
export function shortMoney(amount: number): string {
  return Math.abs(amount) < 1000 ? fullMoney(amount) : short.format(amount);
}
