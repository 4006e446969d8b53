import { shortCount } from '#core/shared/counted.ts';
import { readAmount } from '#book/records/shared/field-format.ts';

/** A number as a person types it: `$1,200`, `45 %`. Undefined for what has none, or has words around it. */
export function _num(value: unknown): number | undefined {
  if (typeof value !== 'string') return readAmount(value);
  return /\p{L}/u.test(value) ? undefined : readAmount(value.replace('%', ''), '.');
}

const grouped = new Intl.NumberFormat('en-US', { maximumFractionDigits: 2 });

export function _grp(value: number): string {
  return grouped.format(value);
}

/** `184.6K`, `38M`. */
export function _compact(value: number): string {
  return shortCount(value);
}

/** With one decimal at most, and none that says nothing. */
export function _trim(value: number): string {
  return String(Math.round(value * 10) / 10);
}
