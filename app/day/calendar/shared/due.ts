import { _cfDayOf, localDay } from '#book/records/shared/calendar-day.ts';

/** The day of a due date, which may be a bare day or a time; empty for none. */
export function dueDay(dueDate: unknown): string {
  const due = String(dueDate ?? '');
  return _cfDayOf(due) || localDay(new Date(due)) || due.slice(0, 10);
}

/** Whole days from today until a day, by the clocks of this computer; NaN for none. */
export function daysUntil(dueDate: string | undefined, now: Date = new Date()): number {
  const day = Date.parse(`${dueDay(dueDate)}T00:00`);
  return Math.round((day - Date.parse(`${localDay(now)}T00:00`)) / 86_400_000);
}

export function dueLabel(dueDate: string | undefined, now?: Date): string {
  const days = daysUntil(dueDate, now);
  if (Number.isNaN(days)) return '';
  if (Math.abs(days) < 2) return ['Yesterday', 'Today', 'Tomorrow'][days + 1] ?? '';
  return days < 0 ? `${-days}d overdue` : `in ${days}d`;
}
