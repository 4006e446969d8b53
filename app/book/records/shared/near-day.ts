// Made once: a list has hundreds of days, and each new format costs more than its row. A format keeps the time zone in which it
// was made, also after a journey, so it is only given the day that the calendar shows.
const dayOnly = new Intl.DateTimeFormat('en', { month: 'short', day: 'numeric', timeZone: 'UTC' });
const withYear = new Intl.DateTimeFormat('en', { month: 'short', day: 'numeric', year: 'numeric', timeZone: 'UTC' });

/** A day as a row names it, `Oct 22`; with the year when that isn't this one. */
export function nearDay(when: unknown, now: Date = new Date()): string {
  const text = when instanceof Date ? when.toISOString() : String(when ?? '');
  // A bare day is that day wherever the user is.
  const at = new Date(/^\d{4}-\d{2}-\d{2}$/.test(text) ? `${text}T12:00` : text);
  if (!text || Number.isNaN(at.getTime())) return '';
  const form = at.getFullYear() === now.getFullYear() ? dayOnly : withYear;
  return form.format(Date.UTC(at.getFullYear(), at.getMonth(), at.getDate()));
}

/** A time in this form, and a bare day as the day that it is: it has no hour to tell. Empty for neither. */
export function dayOrMoment(written: string | undefined, form: Intl.DateTimeFormat): string {
  const at = Date.parse(written ?? '');
  return Number.isNaN(at) || written?.length === 10 ? nearDay(written) : form.format(at);
}
