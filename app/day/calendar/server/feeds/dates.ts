import { _tzNormalize, momentIn } from '../../shared/time-zones.ts';
import { dayOf, localMs, parseDT, wallMs } from '../ics/date-time.ts';
import type { Params } from '../ics/lines.ts';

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
  return { d: new Date(momentIn(zone, wallMs(time))), allDay: false };
}

/** A date is midnight in UTC; what can't be read is an empty text. */
export function _icsToIso(value: string, isDate: boolean, params: Params = {}): string {
  const written = value.trim();
  const time = /^\d{8}(T\d{6})?Z?$/.test(written) && parseDT(written.replace(/^(\d{8})Z$/, '$1'));
  if (!time) return Number.isNaN(Date.parse(written)) ? '' : new Date(written).toISOString();
  if (isDate || time.date) return new Date(dayOf(time)).toISOString();
  return new Date(time.utc ? wallMs(time) : momentIn(_tzNormalize(params['TZID']), wallMs(time))).toISOString();
}
