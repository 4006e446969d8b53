import { decodeEntities } from '#core/server/html-sanitize.ts';
import { inOrder } from '#core/shared/header-addresses.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { plainOf } from '#mail/mailbox/server/door.ts';
import type { Attendee } from '../../shared/meeting.ts';
import { type DateTime, parseDT, wallMs } from './date-time.ts';
import { type Block, blocksOf, type Line, lineOf, textIn, valueIn } from './lines.ts';
import { parseRule, type Rule } from './rule.ts';
import { joinUrlOf } from '../../shared/join-link.ts';
import type { ZonePart, Zones } from './zones.ts';

export interface EventFacts {
  uid: string;
  allDay: boolean;
  /** In upper case. */
  status: string;
  summary: string;
  location: string;
  description: string;
  attendees: Attendee[];
  organizer: Attendee | undefined;
  joinUrl: string;
  /** Its own page. */
  url: string;
  /** Which version of the invitation this is. Of two with one number the later one counts: when it was written stands behind the point. */
  sequence: number;
  /** It leaves its time free. */
  free: boolean;
  /** Who may see it: `PRIVATE` or `CONFIDENTIAL` for the user alone. */
  access: string;
}
export interface CalendarEvent extends EventFacts {
  /** The date of its series that it stands in for. */
  recurrenceId: DateTime | undefined;
  dtstart: DateTime | undefined;
  dtend: DateTime | undefined;
  /** Its length, where it names no end. */
  durationMs: number;
  rrule: Rule | undefined;
  /** Dates taken out of its series, and dates added. */
  exdates: DateTime[];
  rdates: DateTime[];
}
export interface Calendar {
  zones: Zones;
  events: CalendarEvent[];
}

function timesIn({ lines }: Block, wanted: string): DateTime[] {
  return lines
    .filter(({ name }) => name === wanted)
    .flatMap(({ value, params }) => value.split(',').flatMap((one) => parseDT(one.split('/')[0] ?? '', params) ?? []));
}

function ruleIn(block: Block): Rule | undefined {
  const written = valueIn(block, 'RRULE');
  return written ? parseRule(written) : undefined;
}

/** Rooms and devices that were booked stand among the guests. */
const isPerson = ({ name, params }: Line): boolean => name === 'ATTENDEE' && !/^(?:room|resource)$/i.test(params['CUTYPE'] ?? '');

/** Apple's calendars name a person by a path of their own, with the address beside it; Outlook's write "Lee, Ann", which no list of guests can hold. */
function personOf({ value, params }: Line): Attendee {
  const email = (/^mailto:(.*)/i.exec(value.trim())?.[1] ?? params['EMAIL'] ?? '').toLowerCase();
  return { email, name: inOrder(params['CN'] ?? '', email) };
}

/** Where Google and Outlook write the link by itself: the text that also held it may be gone. */
const joinFields = ['X-GOOGLE-CONFERENCE', 'X-MICROSOFT-SKYPETEAMSMEETINGURL', 'X-MICROSOFT-ONLINEMEETINGEXTERNALLINK'];

function lengthOf(duration: string): number {
  const found = /^\+?P(?:(\d+)W)?(?:(\d+)D)?(?:T(?:(\d+)H)?(?:(\d+)M)?(?:(\d+)S)?)?$/.exec(duration.trim());
  return [604_800, 86_400, 3600, 60, 1].reduce((sum, seconds, at) => sum + seconds * 1000 * Number(found?.[at + 1] ?? 0), 0);
}

function versionOf(block: Block): number {
  const written = parseDT(valueIn(block, 'DTSTAMP'));
  return (Number(valueIn(block, 'SEQUENCE')) || 0) + (written ? wallMs(written) / 1e13 : 0);
}

/** Exchange sends a whole day as one that runs from midnight to midnight. */
function dayOrTimes(block: Block, name: string): DateTime[] {
  const isDay = /^true/i.test(valueIn(block, 'X-MICROSOFT-CDO-ALLDAYEVENT'));
  return timesIn(block, name).map((time) => (isDay && !time.utc && time.h + time.mi === 0 ? { ...time, date: true, tzid: '' } : time));
}

/** Google and others write a text that was formatted as HTML. */
const isHtml = /<br\s*\/?>|<\/(?:p|b|i|u|a|ul|ol|li|div|span|strong|em|h\d)>/i;
export const plainDescription = (text: string): string =>
  isHtml.test(text) ? plainOf(text.replaceAll('\n', '<br>')) : text.replace(/&#?\w+;/g, decodeEntities);

function eventOf(block: Block): CalendarEvent {
  const [dtstart] = dayOrTimes(block, 'DTSTART');
  const [location, organizer] = [textIn(block, 'LOCATION'), lineOf(block, 'ORGANIZER')];
  const description = plainDescription(textIn(block, 'DESCRIPTION'));
  return {
    uid: valueIn(block, 'UID'),
    recurrenceId: dayOrTimes(block, 'RECURRENCE-ID')[0],
    dtstart,
    dtend: dayOrTimes(block, 'DTEND')[0],
    durationMs: lengthOf(valueIn(block, 'DURATION')),
    rrule: ruleIn(block),
    exdates: timesIn(block, 'EXDATE'),
    rdates: timesIn(block, 'RDATE'),
    allDay: dtstart?.date === true,
    status: valueIn(block, 'STATUS').trim().toUpperCase(),
    summary: textIn(block, 'SUMMARY'),
    location,
    description,
    attendees: block.lines.filter(isPerson).map((line) => ({ ...personOf(line), response: (line.params['PARTSTAT'] ?? '').toLowerCase() })),
    organizer: organizer && personOf(organizer),
    url: valueIn(block, 'URL'),
    sequence: versionOf(block),
    joinUrl: joinUrlOf(valueIn(block, 'URL'), location, description, ...joinFields.map((name) => valueIn(block, name))),
    free: /^transparent/i.test(valueIn(block, 'TRANSP')),
    access: valueIn(block, 'CLASS').trim(),
  };
}

function partOf(block: Block): ZonePart {
  const [, sign, hours = 0, minutes = 0] = /([+-])(\d\d)(\d\d)/.exec(valueIn(block, 'TZOFFSETTO')) ?? [];
  const offset = (sign === '-' ? -1 : 1) * (Number(hours) * 60 + Number(minutes));
  return { kind: block.kind, offset, rule: ruleIn(block), start: timesIn(block, 'DTSTART')[0], dates: timesIn(block, 'RDATE') };
}

function calendarOf(blocks: readonly Block[]): Calendar {
  const zones = new Map<string, ZonePart[]>();
  for (const [zone, parts] of Map.groupBy(blocks, ({ within }) => within))
    if (zone?.kind === 'VTIMEZONE') zones.set(textIn(zone, 'TZID'), parts.map(partOf));
  return { zones, events: blocks.filter(({ kind }) => kind === 'VEVENT').map(eventOf) };
}

export const parseCalendar = (text: string): Calendar => calendarOf([...blocksOf(text)]);

/** The same for a whole feed, without holding the server for long. */
export async function parseFeed(text: string): Promise<Calendar> {
  const [zoned, events]: [Block[], CalendarEvent[]] = [[], []];
  await eachInSteps(blocksOf(text), (block) => {
    if (block.kind === 'VEVENT') events.push(eventOf(block));
    else zoned.push(block);
  });
  return { zones: calendarOf(zoned).zones, events };
}
