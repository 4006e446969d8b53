import { _tzNormalize, momentIn } from '../../shared/time-zones.ts';
import { zoneIn } from '../../shared/written-time.ts';
import { type DateTime, wallMs } from './date-time.ts';
import { type Rule, ruleDate } from './rule.ts';

/** One setting of a zone's clocks, and when they are set so. */
export interface ZonePart {
  kind: string;
  /** Minutes east of UTC. */
  offset: number;
  rule: Rule | undefined;
  start: DateTime | undefined;
  /** Further changes that no rule gives. */
  dates: DateTime[];
}
/** The zones that a calendar defines, by their names as written. */
export type Zones = ReadonlyMap<string, readonly ZonePart[]>;

const hourMs = 3_600_000;

/** When the clocks were last set to this part, at or before a time that they show. */
function lastChange({ rule, start, dates }: ZonePart, wall: number): number {
  const changes = [...(start ? [start] : []), ...dates].map(wallMs);
  if (rule) {
    const year = Math.min(new Date(wall).getUTCFullYear(), rule.until?.y ?? Infinity);
    const yearly = [year - 1, year].map((one) => ruleDate(one, rule) + (rule.byhour ?? start?.h ?? 2) * hourMs);
    // A rule ends at a time in UTC, which the clocks are up to 14 hours ahead of.
    const end = rule.until ? wallMs(rule.until) + 14 * hourMs : Infinity;
    changes.push(...yearly.filter((change) => change <= end && (!start || change >= wallMs(start))));
  }
  return Math.max(...changes.filter((change) => change <= wall));
}

/** What the clocks are ahead of UTC when they show a time, and the time to which they were set so. */
function settingAt(parts: readonly ZonePart[], wall: number): { offset: number; since: number } {
  let current = parts.find(({ kind }) => kind === 'STANDARD') ?? parts[0]!;
  let since = -Infinity;
  for (const part of parts) {
    const change = lastChange(part, wall);
    if (change > since) [current, since] = [part, change];
  }
  return { offset: current.offset * 60_000, since };
}

/** The moment that a time means: by the calendar's own definition of its zone, else as the system knows it, else on this computer's clock. */
export function toEpoch(time: DateTime | undefined, zones: Zones): number {
  if (!time) return Number.NaN;
  const wall = wallMs(time);
  if (time.utc) return wall;
  const parts = zones.get(time.tzid) ?? [];
  if (!parts.length) return momentIn(_tzNormalize(time.tzid) || zoneIn(time.tzid), wall);
  const { offset, since } = settingAt(parts, wall);
  const before = wall - since < 2 * hourMs ? settingAt(parts, since - 1).offset : offset;
  // A time that the clocks skip is counted on from before their change.
  return wall - (wall - since < offset - before ? before : offset);
}
