// When each home of a day is seen: in the order of the shortest drive, with the breaks between them.
import { minutesOf, timeOf } from './clock.ts';
import { hm } from './day-mails.ts';
import type { Break, Stop } from './showing-day.ts';
import { usualMins } from './stops.ts';

export const mostStops = 12;
const unknownDrive = 10;
const [speedKmh, roadFactor, earthKm] = [55, 1.25, 6371];
const endOfDay = 24 * 60;

export const breakTimes: { readonly [Kind in Break['kind']]: { label: string; mins: number } } = {
  coffee: { label: 'Coffee', mins: 15 },
  lunch: { label: 'Lunch', mins: 45 },
  break: { label: 'Break', mins: 10 },
};

export interface Place {
  id: string;
  lat: number | null;
  lon: number | null;
}
export interface PlannedHome extends Place {
  /** Its own start and minutes, where the user set them. */
  at?: string;
  mins?: number;
}
export interface PlannedStop {
  id: string;
  at: string;
  mins: number;
}

/** Minutes on the road, from the distance as the crow flies. */
export function driveMins(a: Place, b: Place): number {
  if (a.lat === null || a.lon === null || b.lat === null || b.lon === null) return unknownDrive;
  const [lat1, lat2, lon] = [a.lat, b.lat, b.lon - a.lon].map((degrees) => (degrees * Math.PI) / 180) as [number, number, number];
  const half = Math.sin((lat2 - lat1) / 2) ** 2 + Math.cos(lat1) * Math.cos(lat2) * Math.sin(lon / 2) ** 2;
  const km = 2 * earthKm * Math.asin(Math.min(1, Math.sqrt(half)));
  return Math.ceil(((km * roadFactor) / speedKmh) * 60);
}

/**
 * The order with the least driving, of all there are. Where several are as short, and between a route and its way back, the
 * one that begins earliest in the given order stands, so that a plan doesn't turn around by itself.
 */
export function routeOrder<Home extends Place>(homes: readonly Home[]): Home[] {
  const count = homes.length;
  if (count < 3 || homes.some(({ lat, lon }) => lat === null || lon === null)) return [...homes];
  const drive = homes.map((from) => homes.map((to) => driveMins(from, to)));
  // By the set of homes seen and the one seen last: the least minutes so far, and the home before it.
  const least = new Float64Array((1 << count) * count).fill(Infinity);
  const before = new Int8Array(least.length).fill(-1);
  for (let home = 0; home < count; home += 1) least[(1 << home) * count + home] = 0;
  for (let seen = 1; seen < 1 << count; seen += 1)
    for (let last = 0; last < count; last += 1) {
      const so = least[seen * count + last]!;
      if (so === Infinity) continue;
      for (let next = 0; next < count; next += 1) {
        if (seen & (1 << next)) continue;
        const place = (seen | (1 << next)) * count + next;
        const mins = so + drive[last]![next]!;
        if (mins < least[place]!) [least[place], before[place]] = [mins, last];
      }
    }
  let seen = (1 << count) - 1;
  let last = 0;
  for (let home = 1; home < count; home += 1) if (least[seen * count + home]! < least[seen * count + last]!) last = home;
  const route: number[] = [];
  while (last >= 0) {
    route.unshift(last);
    const earlier = before[seen * count + last]!;
    seen &= ~(1 << last);
    last = earlier;
  }
  if (route.at(-1)! < route[0]!) route.reverse();
  return route.map((at) => homes[at]!);
}

const breakMins = ({ kind, mins }: Break): number => mins ?? breakTimes[kind].mins;
/** The breaks after this many homes. */
const breaksAfter = (breaks: readonly Break[], count: number): number =>
  breaks.filter(({ after }) => after === count).reduce((sum, one) => sum + breakMins(one), 0);

/** Breaks stand between two homes: one that is left at the end or the start moves to the nearest such place. */
export function settleBreaks(breaks: readonly Break[], stops: number): Break[] {
  if (stops < 2) return [];
  return breaks
    .map((one) => ({ ...one, after: Math.min(Math.max(1, Math.round(one.after)), stops - 1) }))
    .toSorted((a, b) => a.after - b.after);
}

/** Lays out a day. A home with a time of its own is seen then, and the others around it; a sentence where they don't fit into a day. */
export function planDay(homes: readonly PlannedHome[], start: string, mins: number, given: readonly Break[]): PlannedStop[] | string {
  const first = minutesOf(start);
  if (first === undefined) return 'Say when the first home is seen.';
  if (!homes.length) return 'Pick at least one home.';
  if (homes.length > mostStops) return 'Twelve homes is the most for a day.';
  const breaks = settleBreaks(given, homes.length);
  const route = routeOrder(homes);
  const free = route.filter(({ at }) => minutesOf(at) === undefined);
  const fixed = route.filter(({ at }) => minutesOf(at) !== undefined).toSorted((a, b) => minutesOf(a.at)! - minutesOf(b.at)!);
  const stay = (home: PlannedHome): number => (home.mins && home.mins > 0 ? home.mins : mins);
  const stops: PlannedStop[] = [];
  let clock = first;
  let from: PlannedHome | undefined;
  const arrival = (home: PlannedHome, leave = clock, last = from, seen = stops.length): number =>
    last ? leave + driveMins(last, home) + breaksAfter(breaks, seen) : leave;
  while (free.length || fixed.length) {
    const [next, appointment] = [free[0], fixed[0]];
    const isInTime =
      next && (!appointment || arrival(appointment, arrival(next) + stay(next), next, stops.length + 1) <= minutesOf(appointment.at)!);
    const home = (isInTime ? free.shift() : (fixed.shift() ?? free.shift()))!;
    const at = minutesOf(home.at) ?? arrival(home);
    clock = at + stay(home);
    if (clock >= endOfDay) return 'These homes do not fit into one day. Start earlier, or take fewer.';
    stops.push({ id: home.id, at: timeOf(at), mins: stay(home) });
    from = home;
  }
  return stops;
}

export interface StopRow {
  kind: 'stop';
  id: string;
  at: string;
  time: string;
}
export interface BreakRow {
  kind: 'break';
  time: string;
  label: string;
  mins: number;
  breakKind: Break['kind'];
}
const span = (start: number, end: number): string => `${hm(timeOf(start))} – ${hm(timeOf(end % endOfDay))}`;

/** The rows of a day that is laid out, and from when to when it goes. Homes without a time have a row without one. */
export function dayRows(
  stops: readonly Pick<Stop, 'id' | 'at' | 'mins'>[],
  breaks: readonly Break[] = [],
): { rows: (StopRow | BreakRow)[]; range: string } {
  const rows: (StopRow | BreakRow)[] = [];
  const settled = settleBreaks(breaks, stops.length);
  const ends: number[] = [];
  stops.forEach(({ id, at = '', mins = usualMins }, index) => {
    const start = minutesOf(at);
    let end = start === undefined ? undefined : start + mins;
    rows.push({ kind: 'stop', id, at, time: start === undefined ? '' : span(start, end!) });
    for (const one of settled.filter(({ after }) => after === index + 1)) {
      const length = breakMins(one);
      const time = end === undefined ? '' : span(end, end + length);
      if (end !== undefined) end += length;
      rows.push({ kind: 'break', time, label: one.label || breakTimes[one.kind].label, mins: length, breakKind: one.kind });
    }
    if (end !== undefined) ends.push(end);
  });
  const first = minutesOf(stops[0]?.at);
  return { rows, range: first === undefined ? '' : span(first, Math.max(...ends)) };
}
