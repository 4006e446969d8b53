import { asCell, cellText, yesOrNo } from '#book/records/shared/cell-value.ts';
import { guessFormat, readAmount } from '#book/records/shared/field-format.ts';
import { _ccFlattenServer } from '#book/records/shared/flat-value.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import { _ccClItems, _ccLkItems, _ccTbRows } from './structured.ts';

const has = (item: unknown, ...keys: string[]): boolean => typeof item === 'object' && item !== null && keys.every((key) => key in item);
const text = (value: unknown): string =>
  value === undefined || value === null ? '' : typeof value === 'object' ? JSON.stringify(value) : String(value);

/** Any value of a record as one readable text. */
export function _ccFlattenValue(value: unknown, dataType = ''): string {
  if (value === undefined || value === null) return '';
  const [first] = Array.isArray(value) ? (value as unknown[]) : [];
  if (dataType === 'checklist' || has(first, 't', 'done')) return Array.isArray(value) ? _ccFlattenServer(_ccClItems(value)) : '';
  if (dataType === 'links' || has(first, 'url')) return _ccFlattenServer(_ccLkItems(value));
  if (dataType === 'table' || Array.isArray(first)) {
    const rows = Array.isArray(value) ? _ccTbRows(value) : [];
    return rows.map((row) => (Array.isArray(row) ? row.map(text).join(' | ') : '')).join('  ;  ');
  }
  if (Array.isArray(value)) {
    if (!has(first, 'text')) return value.map(text).join('; ');
    return value
      .map((one: { text?: unknown } | null) => text(one?.text))
      .filter(Boolean)
      .join('\n\n');
  }
  if (typeof value === 'object' && 'text' in value && typeof value.text === 'string') return value.text;
  return text(value);
}

/** Money as every form and list writes it; undefined for a field or a value that is none. */
export function moneyText(key: string, value: unknown, dataType = ''): string | undefined {
  const amount = dataType === 'currency' || guessFormat(key) === 'currency' ? readAmount(value) : undefined;
  return amount === undefined ? undefined : fullMoney(amount);
}

/** A field's value to be read and not typed: money as money, and a stored day or time as its day. */
export function readable(key: string, value: unknown, dataType = ''): string {
  if (typeof value === 'boolean') return yesOrNo(value);
  if (typeof value === 'number' && dataType === 'percent') return `${value}%`;
  const flat = _ccFlattenValue(value, dataType);
  // People and the like are read by their names.
  const whole = flat.startsWith('{"') && typeof value === 'object' ? cellText(asCell(key, value)) || flat : flat;
  if (/^\d{4}-\d{2}-\d{2}(T|$)/.test(whole)) return nearDay(whole) || whole;
  return moneyText(key, value, dataType) ?? whole;
}
