import { phrase } from '#core/shared/phrase.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';

/** The local day of a time. A bare day stays as it is: read as a time, it would fall a day back west of Greenwich. */
export function _ymdLocal(iso: string | null | undefined): string {
  if (!iso || /^\d{4}-\d\d-\d\d$/.test(iso)) return iso ?? '';
  return Number.isNaN(Date.parse(iso)) ? iso.slice(0, 10) : localDay(new Date(iso));
}

/** Anchors a prompt to this computer's clock. */
export function _nowLine(now: Date = new Date()): string {
  const form = new Intl.DateTimeFormat('en-US', { dateStyle: 'full', timeStyle: 'short' });
  const zone = phrase(' (', form.resolvedOptions().timeZone, ')');
  return `NOW: ${form.format(now)}${zone} — today is ${localDay(now)}. Reckon every "today", "tomorrow", "this week" and weekday from this, never from memory.`;
}
