import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import {
  _evStartHM,
  _evZoneOf,
  _zvParseHM,
  type ClockTime,
  inColons,
  timeFieldsOf,
  zoneWordIn,
} from '#outreach/sequences/shared/event-times.ts';
import { _evTzOffsetMs } from '#outreach/sequences/shared/schedule.ts';
import { timesIn } from './clock-times.ts';
import { _evWindowMs } from './event-clock.ts';

/** The zones that an event's time is offered in. */
export const eventZones: readonly string[] = ['ET', 'CT', 'MT', 'PT', 'GMT', 'CET', 'UTC'];

/** `19:00` becomes `7:00 PM ET`; without a time there is no text, and null leaves the zone out. */
export function _evTimeCompose(time: string, zone?: string | null): string {
  const [, hours = '', minutes = ''] = /^\s*(\d{1,2}):(\d\d)/.exec(time) ?? [];
  if (!hours) return '';
  const hour = Number(hours);
  const words = `${hour % 12 || 12}:${minutes} ${hour < 12 ? 'AM' : 'PM'}`;
  return zone === null ? words : `${words} ${zone?.trim() || 'ET'}`;
}

const knownZone = /\b(ET|CT|MT|PT|GMT|UTC)\b/i;
/** What stands right behind a time, such as `PST` or `CET`, is its zone too. */
const writtenZone = /\d\s*(?:[apAP][mM])?\s+([A-Z]{2,5})\s*$/;

interface Picked {
  /** `HH:MM`, or empty. */
  t: string;
  z: string;
}

/** The first time of day in a text, and the zone that it names. */
function readTime(written: string): Picked {
  const [, last = ''] = writtenZone.exec(written) ?? [];
  const named = zoneWordIn(inColons(written));
  // "7 PM Eastern".
  const zone = /^[A-Z]{5,}$/.test(named) ? zoneWord(_evZoneOf({ time: written })) : named;
  const other = /^[AP]M$/.test(last) ? '' : last;
  return { t: timesIn(inColons(written)).start, z: zone || other || knownZone.exec(written)?.[1]?.toUpperCase() || '' };
}

/** The same as a picker takes it: ET where the text names no zone. */
export function _evTimeParse(written: string): Picked {
  const { t, z } = readTime(written);
  return { t, z: z || 'ET' };
}

/** How a zone, or this computer's, is written behind a time; empty where events have no word for it. */
export function zoneWord(timeZone: string = Intl.DateTimeFormat().resolvedOptions().timeZone): string {
  const year = new Date().getFullYear();
  const clock = (zone: string): string => [0, 6].map((month) => _evTzOffsetMs(zone, Date.UTC(year, month, 15))).join();
  return eventZones.find((word) => clock(_evZoneOf({ timezone: word })) === clock(timeZone)) ?? '';
}

const clockText = ({ hour, minute }: ClockTime): string => [hour, minute].map((part) => String(part).padStart(2, '0')).join(':');

/**
 * What a form shows of a written time. One that names no zone is meant on this computer's clock. "7:30" may be either half of the day:
 * the event has no hour until somebody picks one.
 */
export function timeInForm(written: string): Picked {
  const start = _evStartHM({ time: written });
  return { t: start ? clockText(start) : '', z: readTime(written).z || zoneWord() };
}

/** The zones to pick from beside the one that is shown. This computer's is among them, also where it has no word. */
export function zoneChoices(shown: string): { value: string; label: string }[] {
  const words = new Set([...eventZones, shown, zoneWord()]);
  return [...words].map((value) => ({ value, label: value.replaceAll('_', ' ') || 'This computer’s clock' }));
}

const minutesOf = (time: string): number => Number(time.slice(0, 2)) * 60 + Number(time.slice(3));

/** A new start for what was written: the end of a range moves along, so that it lasts as long as before. */
function movedTime(written: string, time: string, given: string | null): string {
  const zone = given || null;
  const { start, end } = timesIn(written);
  if (!time || !end) return _evTimeCompose(time, zone);
  const day = 24 * 60;
  const ends = (minutesOf(time) + minutesOf(end) - minutesOf(start) + day) % day;
  const endTime = clockText({ hour: Math.floor(ends / 60), minute: ends % 60 });
  return `${_evTimeCompose(time, null)} – ${_evTimeCompose(endTime, zone)}`;
}

/** The text for what a form holds now. One that nobody touched stays as it was written, a range or a note in it included. */
export function eventTimeText(written: string, time: string, zone: string): string {
  const { t, z } = timeInForm(written);
  return t === time && (z === zone || !t) ? written : movedTime(written, time, zone);
}

const timeKey = /^(?:(?:start|event)_?)?time$/i;

/** The fields under which a record keeps its date and its time. */
export function _evFieldKeysOf(record: object | null | undefined): { date: string; time: string } {
  const keys = Object.keys(record ?? {});
  const holds = (key: string): boolean => Boolean((record as Record<string, unknown>)[key]);
  const pick = (found: string[], usual: string): string => found.find(holds) ?? found[0] ?? usual;
  const dates = ['date', 'when'].filter((key) => keys.includes(key));
  return {
    date: pick(dates, 'date'),
    time: pick(timeFieldsOf(record ?? {}), 'time'),
  };
}

/** The time of an event as people in other zones can read it: one that names no zone is followed by its own, such as `GMT+9`. */
export function timeWithZone(event: object): string {
  const time = firstText(event, _evFieldKeysOf(event).time);
  const { startsAt } = _evWindowMs(event);
  if (!_zvParseHM(time) || !startsAt || readTime(time).z || _evZoneOf({ time })) return time;
  const timeZone = _evZoneOf(event) || Intl.DateTimeFormat().resolvedOptions().timeZone;
  const parts = new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'short' }).formatToParts(startsAt);
  return `${time} ${zoneWord(timeZone) || parts.find(({ type }) => type === 'timeZoneName')?.value}`;
}

/** The form of an event: what its registration page is made from, in the page's order, then the type's other fields. */
export function _ceEventFieldList(defFields: unknown, record: object | null): string[] {
  const { date, time } = _evFieldKeysOf(record);
  const list = ['name', date, time, 'location', 'locationUrl', 'address', 'description', 'capacity'];
  for (const given of Array.isArray(defFields) ? defFields : []) {
    const field = String(given ?? '').trim();
    if (field && !list.includes(field) && field !== 'date' && field !== 'when' && !timeKey.test(field)) list.push(field);
  }
  return list;
}

/** The field in which a record names its zone; it counts before what stands behind the time. */
const zoneField = (event: object): string =>
  ['timezone', 'time_zone', 'timeZone'].find((field) => /\/|^[A-Z]{2,3}$/.test(firstText(event, field))) ?? '';

/** The time and the zone that a form shows of an event. */
export function shownTime(event: object): Picked {
  const [own, { t, z }] = [zoneField(event), timeInForm(firstText(event, _evFieldKeysOf(event).time))];
  const zone = firstText(event, own);
  return { t, z: zone.includes('/') ? zoneWord(zone) || zone : zone || z };
}

/** The fields of the record for a time and a zone that were picked in a form; what nobody touched stays. */
export function timeFields(event: object, time: string | undefined, zone: string | undefined): { [field: string]: string } {
  const [own, shown, key] = [zoneField(event), shownTime(event), _evFieldKeysOf(event).time];
  const [written, t, z] = [firstText(event, key), time ?? shown.t, zone ?? shown.z];
  if (!own) return { [key]: eventTimeText(written, t, z) };
  const isNamed = / [A-Z]{2,4}$/.test(written.replace(/ [AP]M$/, ''));
  if (z === shown.z) return { [key]: t === shown.t ? written : movedTime(written, t, isNamed ? z : null) };
  return { [key]: movedTime(written, t, z), [own]: '' };
}

/** Day and hour as an event's record keeps them, from `2026-05-04T18:00` or a bare day; both on this computer's clock. */
export function startFields(event: object | null, startsAt: string): { [field: string]: string } {
  const keys = _evFieldKeysOf(event);
  const written = String((event as Record<string, unknown> | null)?.[keys.time] ?? '');
  const isInstant = /T.*(?:Z|[+-]\d\d:?\d\d)$/.test(startsAt);
  const [day = '', hour = ''] = isInstant ? [localDay(new Date(startsAt)), new Date(startsAt).toTimeString()] : startsAt.split('T');
  const time = hour.slice(0, 5);
  const words = written && time ? eventTimeText(written, time, timeInForm(written).z) : _evTimeCompose(time, zoneWord() || null);
  return { [keys.date]: day, [keys.time]: words };
}
