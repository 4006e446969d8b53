/** The times of steps that are tied to an event. */
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { pointed, timesIn } from '#day/calendar/shared/clock-times.ts';
import { _anchorSpreadMs, _evZonedMs, _evZoneOk } from './schedule.ts';

/** Days from the event's, the hour on this computer's clock, and what the editor calls it. */
export const ZV_ANCHOR_MAP: ReadonlyMap<string, readonly [days: number, hour: number, words: string]> = new Map([
  ['event_week_before', [-7, 9, 'the week before']],
  ['event_day_before', [-1, 9, 'the day before']],
  ['event_day_of', [0, 8, 'the day of']],
  ['event_day_after', [1, 10, 'the day after']],
  ['event_three_days_after', [3, 10, 'three days after']],
]);
const DAY_OF_LEAD_HOURS = 4;

const zoneWords = {
  'America/Anchorage': 'AKST AKDT AKT',
  'America/New_York': 'EST EDT ET EASTERN',
  'America/Chicago': 'CST CDT CT CENTRAL',
  'America/Denver': 'MST MDT MT MOUNTAIN',
  'America/Los_Angeles': 'PST PDT PT PACIFIC',
  'Pacific/Honolulu': 'HST HT',
  'Europe/Berlin': 'CEST CET MEZ MESZ',
  'Europe/London': 'BST',
  'Europe/Helsinki': 'EET EEST',
  'Europe/Moscow': 'MSK',
  'Asia/Singapore': 'SGT',
  'Asia/Hong_Kong': 'HKT',
  'Asia/Seoul': 'KST',
  'Asia/Tokyo': 'JST',
  'Australia/Sydney': 'AEST AEDT',
  'Australia/Perth': 'AWST',
  'Africa/Johannesburg': 'SAST',
  'Pacific/Auckland': 'NZST NZDT',
  'America/Sao_Paulo': 'BRT',
  UTC: 'GMT UTC',
};
const ownZone = Intl.DateTimeFormat().resolvedOptions().timeZone;
const _EV_TZ_ABBR = new Map([
  ...Object.entries(zoneWords).flatMap(([zone, words]) => words.split(' ').map((word) => [word, zone] as const)),
  // Ireland and Israel call theirs so as well.
  ['IST', /Dublin|Jerusalem|Tel_Aviv/.test(ownZone) ? ownZone : 'Asia/Kolkata'],
]);
const anyZone = [String.raw`(?:GMT|UTC)[+-]\d{1,2}(?::[0-5]\d)?`, ..._EV_TZ_ABBR.keys()].join('|');
/** Only after a time: Central Park is no zone. */
const zoneAfterTime = new RegExp(String.raw`\d\s*(?:(?:uhr|hrs?)\s*)?([ap]\.?m\.?\s*)?\(?(${anyZone})\b`, 'gi');

/** Empty for a word that is no zone; "GMT+2" is one. */
function zoneOfWord(word: string): string {
  const [, sign, hours = '', minutes = '00'] = /^(?:GMT|UTC)([+-])(\d{1,2})(?::(\d\d))?$/.exec(word) ?? [];
  return _EV_TZ_ABBR.get(word) ?? (sign ? `${sign}${hours.padStart(2, '0')}:${minutes}` : '');
}

/** The first zone that stands behind a time, in capitals. */
export function zoneWordIn(written: string): string {
  // "À 14:00 et 16:00", "um 14:00 ist" and "à 14:00 est" name none.
  const isZone = ([, half, word = '']: RegExpExecArray): boolean => Boolean(half) || word.length > 4 || word === word.toUpperCase();
  return [...withNoon(written).matchAll(zoneAfterTime)].find(isZone)?.[2]?.toUpperCase() ?? '';
}

export interface ClockTime {
  hour: number;
  minute: number;
}

const withMinutes = /(?<![\d:])([01]?\d)\s*:\s*([0-5]\d)\s*([ap])\.?m/i;
const wholeHour = /(?<![\d:])([01]?\d)()\s*([ap])\.?m/i;
const of24Hours = /(?<!\d)([01]\d|2[0-3])\s*:\s*([0-5]\d)(?!\d)/;

const withNoon = (written: string): string => written.replace(/\b(?:12(?::00)?\s*)?noon\b/gi, '12:00 PM');

/** The one reader of a time of day. A bare 9:30 could be either half of the day, and is none. */
export function _zvParseHM(written: unknown): ClockTime | null {
  const given = withNoon(text(written));
  const [, hour, minute, half] = withMinutes.exec(given) ?? wholeHour.exec(given) ?? of24Hours.exec(given) ?? [];
  if (hour === undefined) return null;
  return { hour: half ? (Number(hour) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hour), minute: Number(minute) };
}

const withPoint = new RegExp(String.raw`(?<![\d.,:€$£])${pointed}`, 'gi');

/** "19.00", "18h" and "19 h 30": in any other text these may be an amount, or how long something lasts. */
export const inColons = (written: string): string =>
  written
    .replace(withPoint, (time) => time.replace('.', ':'))
    .replace(
      /(?<![\d:.])([7-9]|1\d|2[0-3])\s?h(?:\s?([0-5]\d))?(?![\p{L}\d])/giu,
      (_, hour: string, minute = '00') => `${hour.padStart(2, '0')}:${minute}`,
    );

/** The fields in which a record may hold its time. Beside one that holds the start alone, `time` has the end too. */
export function timeFieldsOf(event: object): string[] {
  const fields = Object.keys(event).filter((field) => /^(?:(?:start|event)_?)?time$/i.test(field));
  return fields.toSorted((a, b) => Number(b === 'time') - Number(a === 'time'));
}

/** The time that an event's record holds, as it is written but for its colons. */
export const startTimeOf = (event: object): string => withNoon(inColons(firstText(event, ...timeFieldsOf(event))));

/** What runs from one hour to another starts with the first, though only the last may say in which half of the day. */
function startIn(written: string): ClockTime | null {
  const [{ start, end }, known] = [timesIn(written), _zvParseHM(written)];
  const saysHalf = /\d\s?(?:uhr\b|h(?![a-z]))|\bkl\b|\d[.:]\d\d\s?[ap]/i.test(written);
  return (known && end) || (!known && saysHalf) ? _zvParseHM(start) : known;
}

export function _evStartHM(event: object | null): ClockTime | null {
  if (!event) return null;
  // A day that is stored as its midnight names no hour.
  const days = ['when', 'start_date', 'date'].map((field) => startIn(firstText(event, field).replace(/T00:00(?::00)?(?:\.0+)?Z?$/, '')));
  return startIn(startTimeOf(event)) ?? days.find(Boolean) ?? null;
}

/** The zone that an event's time is written in; empty when it names none. */
export function _evZoneOf(event: object | null): string {
  if (!event) return '';
  const named = firstText(event, 'timezone', 'time_zone', 'timeZone');
  if (named.includes('/') && _evZoneOk(named)) return named;
  const word = zoneWordIn([startTimeOf(event), firstText(event, 'when'), firstText(event, 'startsAt')].join(' '));
  return zoneOfWord(named.toUpperCase()) || zoneOfWord(word);
}

/** The last day of an event that takes several: nobody is thanked for it while it goes on. */
export function lastDayOf(event: object | null, first: Date): Date {
  const last = new Date(`${_cfDayOf(firstText(event ?? {}, 'endDate'))}T00:00`);
  return last > first ? last : first;
}

/** When an anchored step goes to a person; null for an unknown anchor. The month counts from 0. */
export function _evAnchorMs(
  anchor: string,
  year: number,
  month: number,
  day: number,
  event: object | null,
  contactId: string,
): number | null {
  const [days, hour] = ZV_ANCHOR_MAP.get(anchor) ?? [];
  if (days === undefined) return null;
  const start = anchor === 'event_day_of' && _evStartHM(event);
  if (start)
    return _evZonedMs(year, month, day, start.hour - DAY_OF_LEAD_HOURS, start.minute, _evZoneOf(event)) + _anchorSpreadMs(contactId);
  const first = new Date(year, month, day);
  const from = days > 0 ? lastDayOf(event, first) : first;
  return new Date(from.getFullYear(), from.getMonth(), from.getDate() + days, hour).getTime() + _anchorSpreadMs(contactId);
}
