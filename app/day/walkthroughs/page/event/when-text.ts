const dayMs = 86_400_000;

/** How far away an event is, and its day; what is no date comes back as it was written. */
export function whenText(when: string, now: number = Date.now()): string {
  // A bare day is that day here, and not midnight in London.
  const at = new Date(/^\d{4}-\d\d-\d\d$/.test(when) ? `${when}T00:00` : when);
  if (Number.isNaN(at.getTime())) return when;
  const days = Math.round((at.getTime() - now) / dayMs);
  const near = new Map([
    [0, 'today'],
    [-1, 'yesterday'],
    [1, 'tomorrow'],
  ]).get(days);
  const date = at.toLocaleDateString('en-US', { weekday: 'short', month: 'short', day: 'numeric' });
  return `${near ?? (days < 0 ? `${-days} days ago` : `in ${days} days`)} · ${date}`;
}
