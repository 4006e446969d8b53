import type { CountBox } from './day.ts';

const nouns = {
  meetings: ['meeting or call', 'meetings and calls'],
  events: ['event', 'events'],
  tasks: ['task due', 'tasks due'],
} as const;
const numberIn = (text: string): number => Number.parseInt(text, 10) || 0;

/**
 * A day's counts in one line: what is held and what is to be done is one figure, and only what is overdue stands apart. Mail
 * that went out is no work that waits.
 */
export function _zvStartOneLine(counts: readonly CountBox[]): CountBox[] {
  const shown = counts.filter(({ go }) => go !== 'emails');
  const isFolded = ({ go }: CountBox): boolean => go !== undefined && go in nouns;
  const own = shown.filter(isFolded);
  const [first] = own;
  if (!first) return shown;

  const words = own.map(({ label }) => label.replace(/^(?:meetings|events|tasks due)\s*/i, '')).filter(Boolean);
  const each = own.flatMap(({ go, value }) => {
    const count = numberIn(value);
    const [one, many] = nouns[go as keyof typeof nouns];
    return count ? `${count} ${count === 1 ? one : many}` : [];
  });
  const sum = own.reduce((total, { value }) => total + numberIn(value), 0);
  const folded: CountBox = {
    label: `Events ${words.at(-1) ?? 'today'}`,
    value: String(sum),
    note: each.join(', ') || 'Nothing on the calendar',
  };

  const late = own.find(({ go, warn }) => go === 'tasks' && warn);
  const overdue = numberIn(/(\d+) overdue/.exec(late?.note ?? '')?.[1] ?? '');
  const apart: CountBox[] = overdue
    ? [{ go: 'tasks', label: overdue === 1 ? 'Overdue task' : 'Overdue tasks', value: String(overdue), note: '', warn: true }]
    : [];
  return shown.flatMap((count) => (count === first ? [folded, ...apart] : isFolded(count) ? [] : count));
}
