// What readers did over a window of days, in numbers.
import { localDay } from '#book/records/shared/calendar-day.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import type { ZoneEvent } from '#zones/hub/shared/room-inbox.ts';

export type ActType = 'visits' | 'read' | 'click' | 'ask';
export type Counts = Record<ActType, number>;
export interface Stats extends Counts {
  /** The visits of each day of the window. */
  days: number[];
  /** The latest act, in the window or not. */
  last: string;
  people: number;
}
export interface Day {
  day: string;
  label: string;
  ofMonth: number;
}
export interface Tallied {
  label: string;
  n: number;
  /** Read, but no longer on the page. */
  extra?: true;
}

const types = new Map<string, ActType>([
  ['view', 'visits'],
  ['tab', 'read'],
  ['doc', 'click'],
  ['media', 'click'],
  ['question', 'ask'],
  ['quote', 'ask'],
  ['request', 'ask'],
  ['see', 'ask'],
]);
const plain = (text = ''): string => text.trim().toLowerCase();

/** What was taken back counts as nothing, nor do numbers that were only saved, nor what the owner's own side read. */
export const typeOf = ({ kind, done, requested, byOwnSide }: ZoneEvent): ActType | undefined =>
  done === false || requested === false || byOwnSide ? undefined : types.get(kind);
export const sum = (numbers: number[]): number => numbers.reduce((total, one) => total + one, 0);

export function inGroups<Item>(items: Item[], size: number): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, at) => items.slice(at * size, (at + 1) * size));
}

/** The last days by this computer's calendar, the oldest first. */
export function windowOf(length: number, now: Date = new Date()): Day[] {
  return Array.from({ length }, (_, at) => {
    const date = new Date(now.getFullYear(), now.getMonth(), now.getDate() - (length - 1 - at));
    return { day: localDay(date), label: date.toLocaleDateString(undefined, { month: 'short', day: 'numeric' }), ofMonth: date.getDate() };
  });
}

/** The acts of each day of the window. */
export function byDay<Item extends Act>(items: Item[], days: Day[]): Item[][] {
  const dated = Map.groupBy(items.filter(typeOf), ({ at }) => localDay(new Date(at)));
  return days.map(({ day }) => dated.get(day) ?? []);
}

function countsOf(items: Act[]): Counts {
  const { visits = [], read = [], click = [], ask = [] } = Object.groupBy(items, (act) => typeOf(act) ?? 'none');
  return { visits: visits.length, read: read.length, click: click.length, ask: ask.length };
}

export function stat(items: ZoneEvent[], days: Day[]): Stats {
  const daily = byDay(items, days);
  return {
    ...countsOf(daily.flat()),
    days: daily.map((acts) => countsOf(acts).visits),
    last: items.reduce((latest, { at, byOwnSide }) => (at > latest && !byOwnSide ? at : latest), ''),
    people: new Set(daily.flat().flatMap(({ name }) => plain(name) || [])).size,
  };
}

/** How often each thing was read or opened, the most often first. */
export function tally(items: Act[], kinds: string[], days: Day[]): Tallied[] {
  const inside = new Set(byDay(items, days).flat());
  const labels = items
    .filter((act) => inside.has(act) && kinds.includes(act.kind))
    .flatMap(({ label, text }) => (label || text)?.trim() || []);
  return [...Map.groupBy(labels, (label) => plain(label)).values()]
    .map((alike) => ({ label: alike[0] ?? '', n: alike.length }))
    .sort((a, b) => b.n - a.n || (a.label < b.label ? -1 : 1));
}

/** Everybody who did anything, in the window or not; the latest first. */
export function persons(items: Act[], days: Day[]): { name: string; items: Act[]; stats: Stats }[] {
  return [...Map.groupBy(items.filter(typeOf), ({ name }) => plain(name)).values()]
    .map((theirs) => ({ name: theirs[0]?.name?.trim() || 'Someone', items: theirs, stats: stat(theirs, days) }))
    .sort((a, b) => b.stats.last.localeCompare(a.stats.last));
}

/** Without the names of the page's sections none can be said to have left it. */
export function sectionMap(sections: string[], reads: Tallied[]): Tallied[] {
  const onPage = sections.map((label) => ({ label, n: reads.find((read) => plain(read.label) === plain(label))?.n ?? 0 }));
  const gone = reads.filter((read) => !sections.some((label) => plain(label) === plain(read.label)));
  return [...onPage, ...gone.map((read) => (sections.length ? { ...read, extra: true as const } : read))];
}

/** The window in at most 15 bars. */
export function stack(items: Act[], days: Day[]): (Counts & { label: string; days: number })[] {
  const size = Math.ceil(days.length / 15);
  return inGroups(byDay(items, days), size).map((group, at) => ({
    label: days[at * size]?.label ?? '',
    days: group.length,
    ...countsOf(group.flat()),
  }));
}
