import { readAmount } from './field-format.ts';
import { _digits, fmtPhoneUS, isOnePhone } from './phone-number.ts';
import { fullMoney } from './short-money.ts';
import { _zvRevenueParse } from './typed-number.ts';
import { normalizeLinkedinUrl, normalizeUrl } from './web-address.ts';

/** How the values of a field are written and read back. */
export type CardFormat = 'currency' | 'integer' | 'phoneUS' | 'url' | 'linkedinUrl';

/** A field that the details card of a built-in type shows by itself. */
export interface CardField {
  key: string;
  label: string;
  /** A line to type on when absent. */
  type?: 'select' | 'textarea';
  options?: readonly string[];
  format?: CardFormat;
  /** Older keys that may still hold the value. */
  or?: readonly string[];
}

const grouped = (number: number): string => number.toLocaleString('en-US');

function whole(value: unknown, write: (number: number) => string): string {
  const number = _zvRevenueParse(value);
  return typeof number === 'number' ? write(number) : number;
}

/** A stored value as people read it. */
export function _fmtApply(format: string | undefined, value: unknown): string {
  if (value === undefined || value === null || value === '') return '';
  if (format === 'currency') return whole(value, fullMoney);
  if (format === 'integer') return whole(value, grouped);
  if (format === 'phoneUS') return fmtPhoneUS(value);
  return (format === 'url' ? normalizeUrl(value) : format === 'linkedinUrl' && normalizeLinkedinUrl(value)) || String(value);
}

/** What a typed text stores in a field: amounts are numbers. One that can't be read stays as it is; an amount is then refused. */
export function typedIn({ key, format }: Pick<CardField, 'key' | 'format'>, text: string): string | number {
  if (format === 'currency') return _zvRevenueParse(text.trim());
  if (format === 'integer') return readAmount(text) ?? text.trim();
  if (format === 'url') return normalizeUrl(text) || text.trim();
  if (format === 'linkedinUrl') return normalizeLinkedinUrl(text, key.startsWith('company') ? 'company' : 'in') || text.trim();
  return format === 'phoneUS' && isOnePhone(text) ? _digits(text) : text.trim();
}
