import { _evDateOf } from '#day/calendar/shared/event-clock.ts';

const dayMs = 86_400_000;
const numberOf = (day: Date): number => Date.UTC(day.getFullYear(), day.getMonth(), day.getDate()) / dayMs;

/** How many days away an event is, and its day; what is no date comes back as it was written. */
export function whenText(when: string, now: Date = new Date()): string {
  const at = _evDateOf({ when });
  if (!at) return when;
  const days = numberOf(at) - numberOf(now);
  const near = new Map([
    [0, 'today'],
    [-1, 'yesterday'],
    [1, 'tomorrow'],
  ]).get(days);
  const date = at.toLocaleDateString('en-US', { weekday: 'short', month: 'short', day: 'numeric' });
  return `${near ?? (days < 0 ? `${-days} days ago` : `in ${days} days`)} · ${date}`;
}
