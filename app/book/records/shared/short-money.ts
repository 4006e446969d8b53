const short = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 1 });

/** An amount where there is little room: `$184.6K`, `$38M`. */
export function shortMoney(amount: number): string {
  return `${amount < 0 ? '-' : ''}$${short.format(Math.abs(amount))}`;
}
