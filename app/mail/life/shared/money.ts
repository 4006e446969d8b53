/** An amount as the personal side shows it; empty for none. */
export function dollars(amount: unknown): string {
  const value = typeof amount === 'string' && !amount.trim() ? NaN : Number(amount ?? NaN);
  if (Number.isNaN(value)) return '';
  return `${value < 0 ? '-' : ''}$${Math.abs(value).toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`;
}
