import { momentShown } from '#book/records/shared/calendar-day.ts';
import { windowsZones } from './windows-zones.ts';

/** One is dear to make, and a calendar names the same few zones thousands of times. */
const clocks = new Map<string, Intl.DateTimeFormat>();

function clockOf(timeZone: string): Intl.DateTimeFormat | undefined {
  try {
    const clock = clocks.get(timeZone) ?? new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'longOffset' });
    clocks.set(timeZone, clock);
    return clock;
  } catch {
    return undefined;
  }
}

/** A zone's name as the system knows it, or an empty text. */
export function _tzNormalize(tzid: string | undefined): string {
  const written = (tzid ?? '').trim().replace(/^"|"$/g, '');
  // Some programs put the path of their registry before the name, which may have three words itself.
  const names = /\/[a-z_]+\/[a-z_]+$/i.test(written) ? [-2, -3].map((from) => written.split('/').slice(from).join('/')) : [written];
  return windowsZones.get(written.toLowerCase()) ?? names.find((name) => name && clockOf(name)) ?? '';
}

/** The moment at which a zone's clocks show a time, which is given as if it were UTC; of this computer's for no known zone. */
export function momentIn(zone: string, wall: number): number {
  const clock = zone ? clockOf(zone) : undefined;
  if (!clock) {
    const time = new Date(wall);
    const day = [time.getUTCFullYear(), time.getUTCMonth(), time.getUTCDate()] as const;
    return new Date(...day, time.getUTCHours(), time.getUTCMinutes(), time.getUTCSeconds()).getTime();
  }
  const offsetAt = (moment: number): number => {
    const [, sign, hours = 0, minutes = 0] = /GMT([+-])(\d\d):(\d\d)/.exec(clock.format(moment)) ?? [];
    return (sign === '-' ? -60_000 : 60_000) * (Number(hours) * 60 + Number(minutes));
  };
  return momentShown(wall, offsetAt);
}
