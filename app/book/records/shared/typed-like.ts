import { readAmount } from './field-format.ts';

/** Whether a value is more than a text can say, such as a team: one typed over it would destroy it. */
export function holdsMore(value: unknown): boolean {
  if (!value || typeof value !== 'object') return false;
  return !Array.isArray(value) || value.some((item) => typeof item === 'object');
}

/** What a text typed over a plain value stands for: a number stays a number, yes and no stay so. */
export function typedLike(stored: unknown, text: string): string | number | boolean {
  if (typeof stored === 'number' && /^-?[\d.]+$/.test(text.trim())) return readAmount(text) ?? (text === String(stored) ? stored : text);
  if (typeof stored === 'boolean' && /^(true|false|yes|no)$/i.test(text)) return /^(true|yes)$/i.test(text);
  return text;
}
