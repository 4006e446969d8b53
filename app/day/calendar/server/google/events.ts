import { createHash } from 'node:crypto';
import { rawLines } from '#core/shared/raw-lines.ts';
import type { Attendee, Meeting } from '../../shared/meeting.ts';
import { agendaOf } from '../../shared/agenda.ts';
import { joinUrlOf } from '../../shared/join-link.ts';
import { plainDescription } from '../ics/calendar.ts';
import { type Asker, call, type Failed } from './api.ts';

/** A day or a time, as Google writes them. */
interface Moment {
  dateTime?: string;
  date?: string;
}
export interface GoogleGuest {
  email?: string;
  displayName?: string;
  responseStatus?: string;
  self?: boolean;
  organizer?: boolean;
  /** A room or a device that was booked. */
  resource?: boolean;
}
export interface GoogleEvent {
  id?: string;
  iCalUID?: string;
  status?: string;
  eventType?: string;
  summary?: string;
  description?: string;
  location?: string;
  htmlLink?: string;
  hangoutLink?: string;
  conferenceData?: { entryPoints?: { entryPointType?: string; uri?: string }[] };
  start?: Moment;
  end?: Moment;
  transparency?: string;
  visibility?: string;
  attendees?: GoogleGuest[];
  organizer?: GoogleGuest;
  recurringEventId?: string;
  /** A series has it, and none of its dates. */
  recurrence?: string[];
}
export interface Guest extends Required<Attendee> {
  /** The user. */
  self: boolean;
  organizer: boolean;
}

/** Titles of time that somebody keeps free of meetings. */
export const BLOCK_RE: RegExp = new RegExp(
  rawLines`
    ^\W*(?:
      (?:
        focus|deep work|no meetings?|do not (?:book|schedule)|dnb|blocked?|busy|hold|private|personal|lunch|break|gym|
        commut(?:e|ing)|travel|pick ?up|out of office|ooo|pto|vacation|holiday|tentative|away
      )(?: (?:time|block|day|out))?|
      beschäftigt|gebucht|abwesend|außer haus|mit vorbehalt|geblockt|blocker|fokuszeit|mittag(?:spause|essen)?|pause|urlaub|feiertag|privat|
      (?:heure de )?déjeuner|occupée?|absente?|provisoire|congés?|vacances|ocupad[oa]|ausente|almuerzo|vacaciones|occupato|pranzo|ferie|
      bezet|afwezig|vakantie|opptatt|optaget|upptagen|lunsj|frokost
    )\W*$
  `,
  'i',
);

export const isPrivate = (word = ''): boolean => /^(?:private|confidential)$/i.test(word);

/** The same for the same meeting at the same start; the dates of a series differ. */
export function keyOf(uid: string, startsAt: string): string {
  return `cal_${createHash('sha256').update(`${uid}|${startsAt}`).digest('hex').slice(0, 24)}`;
}

export function linkOf({ hangoutLink, conferenceData, location = '', description = '' }: GoogleEvent): string {
  const video = conferenceData?.entryPoints?.find(({ entryPointType, uri }) => entryPointType === 'video' && uri);
  return hangoutLink || video?.uri || joinUrlOf(location, plainDescription(description));
}

export function guestsOf({ attendees = [] }: GoogleEvent): Guest[] {
  const people = attendees.filter(({ resource }) => !resource);
  return people.map(({ email = '', displayName = '', responseStatus = '', self = false, organizer = false }) => ({
    email: email.toLowerCase(),
    name: displayName,
    response: /^(?:accepted|declined|tentative)$/.test(responseStatus) ? responseStatus : 'waiting',
    self,
    organizer,
  }));
}

const mostPages = 6;

/** What stands on the user's main calendar in a window, each date of a series by itself; all of it or nothing. */
export async function listDetailed(
  app: Asker,
  token: string,
  timeMin: string,
  timeMax: string,
): Promise<{ ok: true; items: GoogleEvent[] } | (Failed & { items: [] })> {
  const items: GoogleEvent[] = [];
  let pageToken = '';
  for (let page = 0; page < mostPages; page++) {
    const query = new URLSearchParams({
      singleEvents: 'true',
      // A meeting that was cancelled is told of, too.
      showDeleted: 'true',
      orderBy: 'startTime',
      maxResults: '250',
      conferenceDataVersion: '1',
      timeMin,
      timeMax,
      ...(pageToken && { pageToken }),
    });
    const answer = await call<{ items?: GoogleEvent[]; nextPageToken?: string }>(app, token, 'GET', `/calendars/primary/events?${query}`);
    if (!answer.ok) return { ...answer, items: [] };
    items.push(...(answer.json.items ?? []));
    pageToken = answer.json.nextPageToken ?? '';
    if (!pageToken) break;
  }
  return { ok: true, items };
}

/** An event of the user's calendar, as the Activities calendar shows it. */
export interface GoogleShown {
  /** A time as Google writes it; an all-day event has the midnight of its day, without a zone. */
  start: string;
  end: string;
  allDay: boolean;
  summary: string;
  free: boolean;
  gid: string;
  /** By which other calendars know it too. */
  uid: string;
  meetUrl: string;
  htmlLink: string;
  location: string;
  description: string;
  guests: Guest[];
}

const momentOf = ({ dateTime, date }: Moment = {}): string => dateTime ?? (date ? `${date}T00:00:00` : '');
const mostGuests = 60;

export function calendarEvents(items: readonly GoogleEvent[]): GoogleShown[] {
  return items
    .filter(({ status, start }) => status !== 'cancelled' && momentOf(start))
    .map((event) => ({
      start: momentOf(event.start),
      end: momentOf(event.end),
      allDay: !event.start?.dateTime,
      summary: (event.summary || '(busy)').slice(0, 120),
      free: event.transparency === 'transparent',
      gid: (event.id ?? '').slice(0, 300),
      uid: (event.iCalUID || event.id || '').slice(0, 300),
      meetUrl: linkOf(event).slice(0, 600),
      htmlLink: (event.htmlLink ?? '').slice(0, 600),
      location: (event.location ?? '').slice(0, 200),
      description: agendaOf(plainDescription(event.description ?? '')).slice(0, 1200),
      guests: guestsOf(event).slice(0, mostGuests),
    }));
}

const isoOf = (time = ''): string => (Number.isNaN(Date.parse(time)) ? '' : new Date(time).toISOString());

function rowOf(event: GoogleEvent, startsAt: string, guests: readonly Guest[], calendar: string): Meeting {
  const { id = '', iCalUID, organizer, location = '', htmlLink = '' } = event;
  const uid = (iCalUID || id).slice(0, 300);
  return {
    id: keyOf(uid, startsAt),
    source: 'outlook',
    via: 'google',
    uid,
    gcalId: id.slice(0, 300),
    gcalLink: htmlLink.slice(0, 600),
    calendar: calendar.slice(0, 120),
    kind: 'Meeting',
    subject: (event.summary || 'Meeting').slice(0, 200),
    startsAt,
    endsAt: isoOf(event.end?.dateTime) || startsAt,
    url: linkOf(event),
    location: location.slice(0, 200),
    organizer: organizer?.email ? { email: organizer.email.toLowerCase(), name: (organizer.displayName ?? '').slice(0, 120) } : null,
    mine: organizer?.self === true,
    attendees: guests.slice(0, mostGuests).map(({ email, name, response }) => ({ email, name, response })),
    attendeeCount: guests.length,
    agenda: agendaOf(plainDescription(event.description ?? '')),
    recurring: Boolean(event.recurringEventId),
    isPrivate: isPrivate(event.visibility),
    isFree: event.transparency === 'transparent',
  };
}

export interface Rows {
  ok: true;
  others: 0;
  /** How many events are no meetings. */
  left: number;
  rows: Meeting[];
}

const byStart = (a: Meeting, b: Meeting): number => (a.startsAt ?? '').localeCompare(b.startsAt ?? '');
export const sameMeeting = ({ subject = '', startsAt = '' }: Meeting): string => `${subject.trim().toLowerCase()}|${startsAt}`;
export const inOrder = (rows: Iterable<Meeting>): Meeting[] => [...rows].toSorted(byStart);

/** The meetings among the events. Time that the user keeps free, or declined to give, is none. */
export function rowsFromEvents(items: readonly GoogleEvent[], fromMs: number, toMs: number, label: string): Rows {
  const rows = new Map<string, Meeting>();
  let left = 0;
  for (const event of items) {
    if (event.status === 'cancelled') continue;
    if (event.eventType && event.eventType !== 'default' && event.eventType !== 'fromGmail') {
      left++;
      continue;
    }
    const startsAt = isoOf(event.start?.dateTime);
    if (!startsAt || Date.parse(startsAt) < fromMs || Date.parse(startsAt) > toMs) continue;
    const guests = guestsOf(event);
    const isAlone = guests.every(({ self }) => self);
    const isDeclined = guests.some(({ self, response }) => self && response === 'declined');
    if (isDeclined || (isAlone && (!linkOf(event) || BLOCK_RE.test(event.summary ?? '')))) {
      left++;
      continue;
    }
    const row = rowOf(event, startsAt, guests, label);
    if (!rows.has(sameMeeting(row))) rows.set(sameMeeting(row), row);
  }
  return { ok: true, others: 0, left, rows: inOrder(rows.values()) };
}
