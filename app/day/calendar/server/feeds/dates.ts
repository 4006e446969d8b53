import { type DateTime, dayOf, localMs, parseDT, wallMs } from '../ics/date-time.ts';
import { type Params, unquoted } from '../ics/lines.ts';
import { windowsZones } from './windows-zones.ts';

/** One is dear to make, and a feed names the same few zones thousands of times. */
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
  const written = unquoted((tzid ?? '').trim());
  // Some programs put the path of their registry before the name, which may have three words itself.
  const names = /\/[a-z_]+\/[a-z_]+$/i.test(written) ? [-2, -3].map((from) => written.split('/').slice(from).join('/')) : [written];
  return windowsZones.get(written.toLowerCase()) ?? names.find((name) => name && clockOf(name)) ?? '';
}

function inZone(time: DateTime, zone: string): number {
  const clock = zone ? clockOf(zone) : undefined;
  if (!clock) return localMs(time);
  const offsetAt = (moment: number): number => {
    const [, sign, hours = 0, minutes = 0] = /GMT([+-])(\d\d):(\d\d)/.exec(clock.format(moment)) ?? [];
    return (sign === '-' ? -60_000 : 60_000) * (Number(hours) * 60 + Number(minutes));
  };
  // Asked twice, for the clocks may change between the first guess and the moment itself.
  const wall = wallMs(time);
  return wall - offsetAt(wall - offsetAt(wall));
}

/** A date is midnight on this computer. `log` hears of a zone that nobody knows. */
export function _calIcsDate(
  value: string,
  params: Params = {},
  log: (line: string) => void = console.warn,
): { d: Date; allDay: boolean } | null {
  const time = /^\d{8}(T\d{6}Z?)?$/.test(value) && parseDT(value);
  if (!time) return null;
  if (time.date || time.utc) return { d: new Date(time.date ? localMs(time) : wallMs(time)), allDay: time.date };
  const zone = _tzNormalize(params['TZID']);
  if (params['TZID'] && !zone) log(`[ics] unknown TZID "${params['TZID']}", reading ${value} as local time`);
  return { d: new Date(inZone(time, zone)), allDay: false };
}

/** A date is midnight in UTC; what can't be read is an empty text. */
export function _icsToIso(value: string, isDate: boolean, params: Params = {}): string {
  const written = value.trim();
  const time = /^\d{8}(T\d{6})?Z?$/.test(written) && parseDT(written.replace(/^(\d{8})Z$/, '$1'));
  if (!time) return Number.isNaN(Date.parse(written)) ? '' : new Date(written).toISOString();
  if (isDate || time.date) return new Date(dayOf(time)).toISOString();
  return new Date(time.utc ? wallMs(time) : inZone(time, _tzNormalize(params['TZID']))).toISOString();
}
