// Whether an event is online, and where.
import { firstText, text } from '#book/records/shared/first-text.ts';
import { daysOf } from '#day/calendar/shared/event-clock.ts';
import { timeWithZone, _evFieldKeysOf } from '#day/calendar/shared/event-time.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { placeOf, type EventRecord } from './event.ts';
import type { Virtual } from './page-design.ts';
import { whenLine } from './when-line.ts';

const webAddress = /^https?:\/\/[a-z0-9-]+(?:\.[a-z0-9-]+)+(?::\d+)?(?:[/?#][^\s"'<>]*)?$/i;

const platforms: readonly [domains: RegExp, name: string][] = [
  [/(?:^|\.)zoom\.(?:us|com)$/, 'Zoom'],
  [/(?:^|\.)teams\.(?:microsoft|live)\.com$/, 'Microsoft Teams'],
  [/(?:^|\.)meet\.google\.com$/, 'Google Meet'],
  [/(?:^|\.)webex\.com$/, 'Webex'],
  [/(?:^|\.)(?:gotomeeting|gotowebinar|goto)\.com$/, 'GoTo'],
  [/(?:^|\.)(?:youtube\.com|youtu\.be)$/, 'YouTube'],
  [/(?:^|\.)linkedin\.com$/, 'LinkedIn Live'],
  [/(?:^|\.)streamyard\.com$/, 'StreamYard'],
  [/(?:^|\.)vimeo\.com$/, 'Vimeo'],
];

/** What a meeting's address leads to; empty without one. */
export function _epPlatformOf(address: string): string {
  const given = address.trim();
  const host = URL.parse(wholeAddress(given))?.hostname.toLowerCase() ?? '';
  return given && (platforms.find(([domains]) => domains.test(host))?.[1] ?? 'Online');
}

/** For its page, its mail and calendars alike. */
export function _evVirtualOf(event: EventRecord): Virtual {
  const given = wholeAddress(firstText(event, 'joinUrl', 'meetingUrl', 'meeting_link').slice(0, 500));
  const found = webAddress.test(given) ? given : '';
  const own = text(event.eventFormat).toLowerCase();
  const format = own === 'online' || own === 'hybrid' || own === 'in_person' ? own : found ? 'online' : 'in_person';
  const joinUrl = format === 'in_person' ? '' : found;
  const platform = _epPlatformOf(joinUrl);
  return {
    online: format !== 'in_person',
    format,
    joinUrl,
    platform,
    label: platform && platform !== 'Online' ? `Online · ${platform}` : 'Online',
  };
}

/** Where it takes place, as its mails tell it in one line. */
export function whereOf(event: EventRecord): string {
  const { online, label } = _evVirtualOf(event);
  return placeOf(event) || (online ? label : '');
}

/** What its mails add to the place of an event that can be joined from anywhere too. */
export function alsoOnline(event: EventRecord): string {
  const { format, platform } = _evVirtualOf(event);
  if (format !== 'hybrid' || !placeOf(event)) return '';
  return platform && platform !== 'Online' ? `And online on ${platform}` : 'And online';
}

/** The time as guests read it: those who join online may be in any zone. */
export function guestTime(event: EventRecord): string {
  return _evVirtualOf(event).online ? timeWithZone(event) : firstText(event, _evFieldKeysOf(event).time);
}

/** The day that an event's record holds, followed by its last one where it takes several. */
export function throughLast(event: object, day: string): string {
  const { first = '', last = '' } = (/^\s*\d{4}-\d\d-\d\d/.test(day) && daysOf(event)) || {};
  return last > first ? `${day} – ${whenLine(last)}` : day;
}

/** The day and time that its page tells. */
export function pageWhen(event: EventRecord): string {
  const day = firstText(event, _evFieldKeysOf(event).date, 'date', 'when');
  return [throughLast(event, day), guestTime(event)].filter(Boolean).join(' · ');
}
