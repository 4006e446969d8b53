/** What an account's side does comes in cycles: one opens with an act, and closes when they have been silent for too long. */
import type { Numbers } from './baseline.ts';

export const DAY = 86_400_000;

/** One act. Theirs are `in`, `meeting`, `call`, `click`, `zoneVisit`, `zoneAct` and `also`; `out` is the user's mail. */
export interface EngagementEvent {
  at: string;
  kind: string;
  /** The person on their side. */
  who?: string;
  /** How often a mail was opened or clicked; of the user's own, how many tracked links can tell. */
  n?: number;
}
export interface Act {
  time: number;
  kind: string;
  who: string;
  n: number;
}

const theirKinds: ReadonlySet<string> = new Set(['in', 'meeting', 'call', 'click', 'zoneVisit', 'zoneAct', 'also']);
export const isTheirs = ({ kind }: Act): boolean => theirKinds.has(kind);

/** The events that can be read, oldest first. One up to a day ahead counts, for clocks differ. */
export function actsOf(events: readonly EngagementEvent[] | undefined, nowMs: number): Act[] {
  const cut = (value: unknown, most: number): string => String(value ?? '').slice(0, most);
  return (events ?? [])
    .map((event): Partial<EngagementEvent> => Object(event))
    .map(({ at, kind, who, n }) => ({
      time: Date.parse(cut(at, 40)),
      kind: cut(kind, 12),
      who: cut(who, 120).toLowerCase(),
      n: Number(n) || 0,
    }))
    .filter(({ time, kind }) => kind && time <= nowMs + DAY)
    .toSorted((a, b) => a.time - b.time);
}

export const peopleIn = (acts: readonly Act[]): number => new Set(acts.flatMap(({ who }) => who || [])).size;

export interface Clocks {
  /** Their silence after which a cycle closes. */
  quietDays: number;
  /** Everybody's silence after which the user's mail is a new start, and no longer chasing. */
  restartDays: number;
}

export function clocksOf({ cycleDays }: Numbers): Clocks {
  const quietDays = Math.min(180, Math.max(14, cycleDays));
  return { quietDays, restartDays: Math.max(7, Math.round(quietDays / 3)) };
}

export interface Cycle {
  start: number;
  /** Absent while it is open. */
  end?: number;
  /** Their last act, or the opening event. */
  lastTheirs: number;
  heard: boolean;
  lastHeard?: number;
  events: Act[];
  /** The user's mails after it closed. */
  chased?: number;
}

export function cyclesOf(events: readonly EngagementEvent[] | undefined, { quietDays, restartDays }: Clocks, nowMs: number): Cycle[] {
  const cycles: Cycle[] = [];
  let lastAny = -Infinity;
  function openAt(time: number): Cycle | undefined {
    const last = cycles.at(-1);
    if (last && last.end === undefined && time - last.lastTheirs > quietDays * DAY) last.end = last.lastTheirs + quietDays * DAY;
    return last?.end === undefined ? last : undefined;
  }

  for (const act of actsOf(events, nowMs)) {
    let cycle = openAt(act.time);
    if (!cycle && !isTheirs(act) && act.kind !== 'out') continue;
    const last = cycles.at(-1);
    const isChasing = !cycle && act.kind === 'out' && act.time - lastAny < restartDays * DAY;
    lastAny = act.time;
    if (last && isChasing) {
      last.chased = (last.chased ?? 0) + 1;
      continue;
    }
    if (!cycle) cycles.push((cycle = { start: act.time, lastTheirs: act.time, heard: false, events: [] }));
    cycle.events.push(act);
    if (isTheirs(act)) Object.assign(cycle, { lastTheirs: act.time, lastHeard: act.time, heard: true });
  }
  openAt(nowMs);
  return cycles;
}
