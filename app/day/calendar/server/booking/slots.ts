/** Which times are open to book; a pure step on this computer's clock. */
import type { Config } from '#core/shared/config.ts';
import { _ZV_GENERIC_LOCALS } from '#mail/inbox/shared/turns/names.ts';
import type { BookingSettings, BookingWindow } from '../../shared/booking.ts';

const minute = 60_000;
const hour = 60 * minute;
const mostSlots = 240;
const mostWindows = 28;

/** A stretch of time, in epoch milliseconds. */
export type Span = readonly [from: number, to: number];

/** A whole number within its bounds; `otherwise` for what is none. */
function whole(value: unknown, least: number, most: number, otherwise: number): number {
  const read = Number.parseInt(String(value), 10);
  return Number.isNaN(read) ? otherwise : Math.min(most, Math.max(least, read));
}

const clock = /^[0-2]\d:[0-5]\d$/;

function windowsOf(given: unknown): BookingWindow[] {
  const all = (Array.isArray(given) ? given : []).map((one) => Object(one) as Partial<Record<keyof BookingWindow, unknown>>);
  return all
    .map(({ dow, start, end }) => ({ dow: whole(dow, 0, 6, 0), start: String(start), end: String(end) }))
    .filter(({ start, end }) => clock.test(start) && clock.test(end) && start < end)
    .slice(0, mostWindows);
}

/** The settings of the booking page, each within its bounds whatever is stored. */
export function _bookingCfg({ booking }: Config): BookingSettings {
  const stored = Object(booking) as Partial<Record<keyof BookingSettings, unknown>>;
  const slotMin = Number(stored.slotMin);
  const text = (value: unknown, most: number): string => String(value ?? '').slice(0, most);
  return {
    enabled: Boolean(stored.enabled),
    windows: windowsOf(stored.windows),
    slotMin: [15, 20, 30, 45, 60, 90].includes(slotMin) ? slotMin : 30,
    leadHours: whole(stored.leadHours, 0, 168, 4),
    horizonDays: whole(Number.parseInt(String(stored.horizonDays), 10) || 14, 1, 60, 14),
    bufferMin: whole(stored.bufferMin, 0, 120, 0),
    title: text(stored.title, 120),
    location: text(stored.location, 300),
    note: text(stored.note, 600),
  };
}

export function isFree([from, to]: Span, busy: readonly Span[], bufferMin: number): boolean {
  const buffer = bufferMin * minute;
  return !busy.some(([start, end]) => start - buffer < to && end + buffer > from);
}

/** All that the hours hold with the notice kept, taken or not: by day, then by window as stored, then by time. */
function* slotsWithin({ windows, slotMin, leadHours, horizonDays }: BookingSettings, now: number): Generator<Span> {
  const [earliest, length] = [now + leadHours * hour, slotMin * minute];
  const today = new Date(now).setHours(0, 0, 0, 0);
  for (let ahead = 0; ahead <= horizonDays; ahead++) {
    // An hour more lands on the right date though a day may have 23 or 25.
    const day = new Date(new Date(today + ahead * 24 * hour + hour).setHours(0, 0, 0, 0));
    const at = (time: string): number => new Date(day).setHours(Number(time.slice(0, 2)), Number(time.slice(3)), 0, 0);
    for (const { start, end } of windows.filter(({ dow }) => dow === day.getDay())) {
      const close = at(end);
      for (let from = at(start); from + length <= close; from += length) if (from >= earliest) yield [from, from + length];
    }
  }
}

export function _bookingSlotsCore(settings: BookingSettings, busy: readonly Span[], now: number): Span[] {
  const slots: Span[] = [];
  for (const slot of slotsWithin(settings, now)) {
    if (isFree(slot, busy, settings.bufferMin)) slots.push(slot);
    if (slots.length === mostSlots) break;
  }
  return slots;
}

/** Whether a slot that begins then may have stood on the page. How many it shows depends on what was taken. */
export function isOffered(settings: BookingSettings, start: number, now: number): boolean {
  return [...slotsWithin(settings, now)].some(([from]) => from === start);
}

const wordsOf = (address: string): string[] => {
  const local = (address.split('@')[0] ?? '').trim();
  const words = local.split(/[._+-]+/).filter(Boolean);
  // One long word is a login and no name; "info" is a firm's mailbox.
  const isNobody = _ZV_GENERIC_LOCALS.has(local.toLowerCase()) || (words.length === 1 && local.length > 8);
  return isNobody ? [] : words;
};
const named = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase();

/** The first name that an address surely tells; else empty. */
export function _bkFirstName(address: string): string {
  const [first = ''] = wordsOf(address);
  return /^[a-z]{2,12}$/i.test(first) ? named(first) : '';
}

/** Whose address it is, or the address itself. */
export function _bkDisplayName(address: string): string {
  const words = wordsOf(address);
  const isName = words.length > 0 && words.length <= 3 && words.every((word) => /^[a-z]{2,14}$/i.test(word));
  return isName ? words.map(named).join(' ') : address;
}
