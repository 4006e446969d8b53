import { _digits, fmtPhoneUS } from './phone-number.ts';
import { _toNumber, _zvRevenueParse } from './typed-number.ts';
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

function whole(value: unknown, sign = ''): string {
  const number = typeof value === 'number' ? value : _zvRevenueParse(value);
  return typeof number === 'number' ? `${sign}${Math.round(number).toLocaleString('en-US')}` : String(value);
}

/** A stored value as people read it. */
export function _fmtApply(format: string | undefined, value: unknown): string {
  if (value === undefined || value === null || value === '') return '';
  if (format === 'currency') return whole(value, '$');
  if (format === 'integer') return whole(value);
  if (format === 'phoneUS') return fmtPhoneUS(value);
  if (format === 'url') return normalizeUrl(value);
  return format === 'linkedinUrl' ? normalizeLinkedinUrl(value) : String(value);
}

/** What a typed text stores in a field: amounts are numbers, or nothing where the text has none. */
export function typedIn({ key, format }: Pick<CardField, 'key' | 'format'>, text: string): string | number {
  if (format === 'currency') {
    const revenue = _zvRevenueParse(text);
    return typeof revenue === 'number' ? revenue : (_toNumber(text) ?? '');
  }
  if (format === 'integer') return _toNumber(text) ?? '';
  if (format === 'url') return normalizeUrl(text);
  if (format === 'linkedinUrl') return normalizeLinkedinUrl(text, key.startsWith('company') ? 'company' : 'in');
  return format === 'phoneUS' ? _digits(text) : text.trim();
}
