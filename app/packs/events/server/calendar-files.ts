/** The calendar entries of guests. An invitation and its cancellation bear one id, so the second takes the first one off. */
import { createHash } from 'node:crypto';
import { contentLines, escapeText } from '#book/records/server/door.ts';
import type { Days } from '#day/calendar/shared/event-clock.ts';

export interface CalendarGuest {
  startMs: number;
  /** For an event that takes whole days. */
  days?: Days | undefined;
  to: string;
  /** How long the event runs; an hour where nobody says. */
  meetMins?: number | undefined;
  /** The event page's. */
  token?: string | undefined;
  /** The end of the entry's id. */
  domain?: string | undefined;
  title?: string | undefined;
  /** Whose name and address invite. */
  fromName?: string | undefined;
  from: string;
  /** The guest's. */
  name?: string | undefined;
  /** Of the invitation; 0 until the event has moved. */
  sequence?: number | undefined;
  nowMs?: number;
}
export interface InvitedGuest extends CalendarGuest {
  joinUrl?: string | undefined;
  location?: string | undefined;
  address?: string | undefined;
  pageUrl?: string | undefined;
}

export const usualDomain = 'events.zovira.app';
const minuteMs = 60_000;
const isAddress = (text: string): boolean => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);
const stamp = (ms: number): string => new Date(ms).toISOString().replace(/[-:]|\.\d+/g, '');
const dayStamp = (day: string, more = 0): string => stamp(Date.parse(day) + more * 1440 * minuteMs).slice(0, 8);
/** Within quotation marks a name may hold any other mark. */
const quoted = (name: string): string =>
  `"${Array.from(name.replace(/["\r\n]/g, ''))
    .slice(0, 80)
    .join('')}"`;

function calendar(
  method: string,
  guest: CalendarGuest,
  parts: { sequence: number; place?: string[]; answer: string; status: string },
): string {
  const { startMs, days, meetMins = 0, token, domain, title, fromName, from, name, nowMs = Date.now() } = guest;
  const to = guest.to.trim().toLowerCase();
  if (!startMs || !isAddress(to)) return '';
  const minutes = Math.min(1440, Math.max(15, meetMins > 0 ? meetMins : 60));
  const person = createHash('sha1').update(to).digest('hex').slice(0, 16);
  return contentLines([
    'BEGIN:VCALENDAR',
    'PRODID:-//zovira//Events//EN',
    'VERSION:2.0',
    'CALSCALE:GREGORIAN',
    `METHOD:${method}`,
    'BEGIN:VEVENT',
    `UID:${token || 'event'}-${person}@${domain || usualDomain}`,
    `DTSTAMP:${stamp(nowMs)}`,
    `SEQUENCE:${parts.sequence}`,
    ...(days
      ? [`DTSTART;VALUE=DATE:${dayStamp(days.first)}`, `DTEND;VALUE=DATE:${dayStamp(days.last, 1)}`]
      : [`DTSTART:${stamp(startMs)}`, `DTEND:${stamp(startMs + minutes * minuteMs)}`]),
    `SUMMARY:${escapeText(title || 'Event')}`,
    ...(parts.place ?? []),
    `ORGANIZER;CN=${quoted(fromName || 'Events')}:mailto:${from}`,
    `ATTENDEE;CN=${quoted(name || to)};ROLE=REQ-PARTICIPANT;PARTSTAT=${parts.answer};RSVP=FALSE:mailto:${to}`,
    `STATUS:${parts.status}`,
    'END:VEVENT',
    'END:VCALENDAR',
  ]);
}

/** Takes the event off a guest's calendar; empty without a start or an address. */
export function cancelIcs(guest: CalendarGuest): string {
  return calendar('CANCEL', guest, { sequence: (guest.sequence ?? 0) + 1, answer: 'DECLINED', status: 'CANCELLED' });
}

/** Puts the event on a guest's calendar; empty in the same cases. */
export function localIcs(guest: InvitedGuest): string {
  const { joinUrl, location = '', address = '', pageUrl } = guest;
  const venue = [...new Set([location.trim(), address.trim()])].filter(Boolean).join(', ');
  const place = joinUrl || venue;
  // Where some join and others come, these must find the way.
  const words = [joinUrl && `Join: ${joinUrl}`, pageUrl && `Details: ${pageUrl}`, joinUrl && venue && `In person: ${venue}`];
  const lines = [
    ...(place ? [`LOCATION:${escapeText(place)}`] : []),
    ...(words.some(Boolean) ? [`DESCRIPTION:${escapeText(words.filter(Boolean).join('\n'))}`] : []),
    ...(pageUrl ? [`URL:${pageUrl.replace(/\s/g, '')}`] : []),
  ];
  return calendar('REQUEST', guest, { sequence: guest.sequence ?? 0, place: lines, answer: 'ACCEPTED', status: 'CONFIRMED' });
}
