import { on } from '#core/page/handlers.ts';
import { guessFormat } from '#book/records/shared/field-format.ts';
import { coreTypeOf } from '../core/core-types.ts';

/** How a field's value is drawn. */
export type DrawnAs = 'text' | 'date' | 'currency' | 'number' | 'percent' | 'url' | 'email' | 'phone' | 'pill';

const byValue: readonly (readonly [RegExp, DrawnAs])[] = [
  [/^https?:\/\/\S+$|^www\.\S+$/i, 'url'],
  [/^[^\s@]+@[^\s@]+\.[a-z]{2,}$/i, 'email'],
  [/^\d{4}-\d\d-\d\d(T\d\d:\d\d.*)?$/, 'date'],
];
const byKey: readonly (readonly [RegExp, DrawnAs])[] = [
  [/(phone|mobile|fax)$/i, 'phone'],
  [/(website|url|domain)$/i, 'url'],
  [/^(status|stage|priority|grade)$|(Status|Stage|Grade)$/, 'pill'],
];

/** What was said of a field when it was added, else what its key and value tell. */
export function _edtFieldType(key: string, value: unknown, recordType: string = on._entityDetailState?.type ?? ''): string {
  const said = on._fmKindOf(recordType, key);
  if (said) return said;
  const text = String(value ?? '').trim();
  const found = byValue.find(([pattern]) => pattern.test(text)) ?? byKey.find(([pattern]) => pattern.test(key));
  return found?.[1] ?? guessFormat(key) ?? 'text';
}

/** How a field is drawn on its record's page, also by the card of a built-in type. A moment reads as a day and a time, not as a state. */
export function typeOf(key: string, value: unknown, recordType: string): string {
  const type = coreTypeOf(recordType, key) ?? _edtFieldType(key, value, recordType);
  return type !== 'date' && /^\d{4}-\d\d-\d\dT\d\d:\d\d/.test(String(value ?? '')) ? 'text' : type;
}
