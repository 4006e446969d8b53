import { localFormat, type LocalFormat } from './local-format.ts';

const dayOnly = localFormat('en', { month: 'short', day: 'numeric' });
const withYear = localFormat('en', { month: 'short', day: 'numeric', year: 'numeric' });

/** A day as a row names it, `Oct 22`; with the year when that isn't this one. */
export function nearDay(when: unknown, now: Date = new Date()): string {
  const text = when instanceof Date ? when.toISOString() : String(when ?? '');
  // A bare day is that day wherever the user is.
  const at = new Date(/^\d{4}-\d{2}-\d{2}$/.test(text) ? `${text}T12:00` : text);
  if (!text || Number.isNaN(at.getTime())) return '';
  return (at.getFullYear() === now.getFullYear() ? dayOnly : withYear).format(at);
}

/** A time in this form, and a bare day as the day that it is: it has no hour to tell. Empty for neither. */
export function dayOrMoment(written: string | undefined, form: LocalFormat): string {
  const at = Date.parse(written ?? '');
  return Number.isNaN(at) || written?.length === 10 ? nearDay(written) : form.format(at);
}
