import { dayWithin } from '#book/records/shared/read-day.ts';
import { amountMeant } from '#book/records/shared/field-format.ts';
import { amountInWords } from '#book/records/shared/typed-number.ts';
import { readRef } from '#book/records/shared/ref-routes.ts';

// How the fields of packs' records are read: numbers and yes or no may stand there as text.
export const str = (value: unknown): string => String(value ?? '').trim();
/** Also of "5k", "12,50" and "$1,200 a video". */
export const num = (value: unknown): number => amountMeant(str(value)) ?? amountInWords(str(value)) ?? 0;
export const yes = (value: unknown): boolean => value === true || /^(?:yes|y|true|1|on)$/i.test(str(value));

/** Two names are the same when these are. */
export const normal = (name: unknown): string =>
  String(name ?? '')
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

/** Whether a field names a record: by the reference beside it, by its id or by its name. */
export function pointsAt(record: object, field: string, target: { id: string; name?: string }): boolean {
  const { [field]: named, [`${field}Ref`]: reference } = record as { [field: string]: unknown };
  const id = readRef(reference)?.[1];
  if (id) return id === target.id;
  return Boolean(str(named)) && (str(named) === target.id || normal(named) === normal(target.name));
}

/** The day of a date or a time; empty for what is neither. */
export function dayKey(value: unknown): string {
  const text = String(value ?? '').trim();
  const [written] = /^\d{4}-\d\d-\d\d/.exec(text) ?? [];
  if (written) return written;
  const day = dayWithin(text);
  if (day) return day;
  const at = new Date(text);
  if (!text || Number.isNaN(at.getTime())) return '';
  return new Date(at.getTime() - at.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
}

export function dayLabel(day: string): string {
  const at = Date.parse(day);
  return Number.isNaN(at)
    ? ''
    : new Date(at).toLocaleDateString('en-US', { weekday: 'short', month: 'short', day: 'numeric', timeZone: 'UTC' });
}
