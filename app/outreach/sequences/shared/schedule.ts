/** When a queued message falls due: the user's hour and weekends in the user's zone, and each person's own spread. */
import { inDays, momentShown } from '#book/records/shared/calendar-day.ts';

export interface SendSchedule {
  /** An IANA zone; UTC when empty. */
  tz?: string;
  /** The preferred hour, from 0 to 23. */
  sendHour?: number | string | null;
  skipWeekends?: boolean;
  /** False: a wait of whole days counts business days. */
  countWeekends?: boolean;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    sendSchedule: SendSchedule;
  }
}

export const minuteMs = 60_000;
export const hourMs: number = 60 * minuteMs;
export const dayMs: number = 24 * hourMs;

/** A formatter takes far longer to make than to use, and an enrolment dates thousands of steps. */
const formats = new Map<string, Intl.DateTimeFormat | null>();

function formatFor(timeZone: string): Intl.DateTimeFormat | null {
  if (!formats.has(timeZone)) {
    const two = '2-digit';
    const fields = { year: 'numeric', month: two, day: two, hour: two, minute: two, second: two, weekday: 'short' } as const;
    try {
      formats.set(timeZone, new Intl.DateTimeFormat('en-US', { timeZone, hourCycle: 'h23', ...fields }));
    } catch {
      formats.set(timeZone, null);
    }
  }
  return formats.get(timeZone) ?? null;
}

export function _evZoneOk(zone: string): boolean {
  return formatFor(zone) !== null;
}

type Parts = Record<'year' | 'month' | 'day' | 'hour' | 'minute' | 'second' | 'weekday', string>;

/** An instant as the clocks of a zone show it; those of UTC where the zone is unknown. */
export function _schedPartsInTz(instant: number | Date, zone = ''): Parts {
  const format = formatFor(zone || 'UTC') ?? formatFor('UTC')!;
  return Object.fromEntries(format.formatToParts(instant).map(({ type, value }) => [type, value])) as Parts;
}

/** Wall time minus UTC. */
export function _evTzOffsetMs(zone: string, ms: number): number {
  const { year, month, day, hour, minute, second } = _schedPartsInTz(ms, zone);
  return Date.UTC(+year, +month - 1, +day, +hour, +minute, +second) - Math.floor(ms / 1000) * 1000;
}

/** The instant of a wall time, on this computer's clock when the zone is empty. The month counts from 0; an hour below 0 is the day before. */
export function _evZonedMs(year: number, month: number, day: number, hour: number, minute: number, zone: string): number {
  if (!zone) return new Date(year, month, day, hour, minute).getTime();
  return momentShown(Date.UTC(year, month, day, hour, minute), (moment) => _evTzOffsetMs(zone, moment));
}

export function _schedAtHourInTz(instant: number, hour: number, zone: string): number {
  const { year, month, day } = _schedPartsInTz(instant, zone);
  return _evZonedMs(+year, +month - 1, +day, hour, 0, zone || 'UTC');
}

export function _schedIsWeekend(instant: number, zone: string): boolean {
  return ['Sat', 'Sun'].includes(_schedPartsInTz(instant, zone).weekday);
}

/** The same time of day so many days later, though a day between may have 23 or 25 hours; on this computer's clock when the zone is empty. */
export function daysLater(instant: number, days: number, zone: string): number {
  if (!zone) return inDays(days, instant);
  const { year, month, day, hour, minute } = _schedPartsInTz(instant, zone);
  return _evZonedMs(+year, +month - 1, +day + days, +hour, +minute, zone) + (instant % minuteMs);
}

export function _schedAddBusinessDays(baseMs: number, days: number, zone: string): number {
  let at = baseMs;
  for (let left = days; left > 0;) {
    at = daysLater(at, 1, zone);
    if (!_schedIsWeekend(at, zone)) left -= 1;
  }
  return at;
}

/** A first step keeps its time of day. `neverDefer` is for what answers something that the person just did, even on a weekend. */
export function applySendSchedule(baseMs: number, offsetMs: number, sched: SendSchedule = {}, isFirst = false, neverDefer = false): string {
  const zone = sched.tz || 'UTC';
  const hour = parseInt(String(sched.sendHour), 10);
  const atHour = (ms: number): number => (isFirst || Number.isNaN(hour) ? ms : _schedAtHourInTz(ms, Math.min(23, Math.max(0, hour)), zone));
  const countsBusinessDays = !isFirst && offsetMs >= dayMs && sched.countWeekends === false;
  const days = offsetMs / dayMs;
  const later = (): number => (days && Number.isInteger(days) ? daysLater(baseMs, days, sched.tz ?? '') : baseMs + offsetMs);
  let target = atHour(countsBusinessDays ? _schedAddBusinessDays(baseMs, Math.round(days), zone) : later());
  const skips = sched.skipWeekends === true && !neverDefer;
  for (let moves = 0; skips && moves < 7 && _schedIsWeekend(target, zone); moves += 1) target = atHour(daysLater(target, 1, zone));
  return new Date(target).toISOString();
}

/** When what should have gone already may go: at the next hour that the user likes, and on no weekend that they keep free. */
export function nextSendMs(nowMs: number, sched: SendSchedule = {}): number {
  const today = Date.parse(applySendSchedule(nowMs, 0, sched));
  return today < nowMs ? Date.parse(applySendSchedule(nowMs, dayMs, { ...sched, countWeekends: true })) : today;
}

/** FNV-1a with the finaliser of MurmurHash3; never negative. */
export function _zvHash32(text: string | null | undefined): number {
  let hash = 2166136261;
  for (const unit of (text ?? '').split('')) hash = Math.imul(hash ^ unit.charCodeAt(0), 16777619);
  hash = Math.imul(hash ^ (hash >>> 16), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return (hash ^ (hash >>> 16)) >>> 0;
}

/** Up to half an hour, always the same for a person, so that a batch doesn't go out in one minute. */
export function _anchorSpreadMs(contactId: string): number {
  return contactId ? (_zvHash32(contactId) % (30 * 60)) * 1000 : 0;
}
