import { type EventRoom as NamedRoom } from '#zones/links/shared/named.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { type EventRecord, venueOf } from './event.ts';
import type { FormField } from './page-design.ts';
import { pageWhen } from './virtual.ts';

/** What the service counted, as it stood at the last pull. */
export interface RoomCounters {
  /** Since the last reset. */
  views?: number;
  views7?: number;
  viewsToday?: number;
  viewsYday?: number;
  /** The service's own counts, which a reset doesn't change. */
  viewsRaw?: number;
  viewsTodayRaw?: number;
  /** By the id of the person whose link brought them. */
  viewsByRef?: { [personId: string]: number };
  viewsByRefRaw?: { [personId: string]: number };
  /** The raw counts from which the views start again. */
  viewsReset?: { at: string; raw: number; byRef: { [personId: string]: number } };
  /** The seats taken. */
  regCount?: number;
  statsAt?: string;
  /** Of the guests' calendar entries: it rises with each change of day, hour or place, so that the later one holds. */
  calendarSequence?: number;
  /** Since then the guests hold another day or place than the page tells, or don't know that it is called off. */
  guestsBehindAt?: string | undefined;
  /** The day and hour for which those guests registered. */
  guestsKnow?: string | undefined;
  /** What they heard last is that it was called off. */
  guestsToldOff?: boolean | undefined;
}
export const ROOM_COUNTER_KEYS: readonly (keyof RoomCounters)[] = [
  'views',
  'views7',
  'viewsToday',
  'viewsYday',
  'viewsRaw',
  'viewsTodayRaw',
  'viewsByRef',
  'viewsByRefRaw',
  'viewsReset',
  'regCount',
  'statsAt',
  'eveningCursor',
  'calendarSequence',
  'guestsBehindAt',
  'guestsKnow',
  'guestsToldOff',
];

declare module '#zones/links/shared/named.ts' {
  interface EventRoom extends RoomCounters {
    /** A pointer only: the record's own `eventToken` decides whose page it is. */
    eventId?: string;
    eventType?: string;
    /** What its guests read since the last publish. */
    title?: string;
    when?: string;
    location?: string;
    /** The header picture's address; the picture itself lies with the service. */
    headerImage?: string;
    background?: string;
    /** The header picture in the size of a mail. */
    mailImage?: { url: string; w: number; h: number };
    capacity?: number;
    formFields?: FormField[];
    /** How far its registrations were pulled. */
    regsCursor?: number;
    createdAt?: string;
    unpublishedAt?: string;
    closed?: boolean;
  }
}
export type EventRoom = NamedRoom;

export function isLive({ token, unpublishedAt, closed }: EventRoom): boolean {
  return Boolean(token && !unpublishedAt && !closed);
}

/** Its page is up, and only the computer that published it has the key: guests come from there. */
export function isPublishedElsewhere({ eventUrl = '', eventToken, unpublishedAt }: EventRecord): boolean {
  return !eventToken && !unpublishedAt && /^https?:\/\//.test(eventUrl);
}

/** Whether guests still read another name, day or place than the record holds. */
export function isBehind({ title, when, location }: EventRoom, event: EventRecord): boolean {
  return when !== undefined && (when !== pageWhen(event) || title !== pageTitle(event) || location !== venueOf(event).location);
}
export const pageTitle = (event: object): string => firstText(event, 'name', 'title').slice(0, 300);

/** The entry of an event's page: the token on the record decides, and only without one what the entry points at. */
export function roomOf(rooms: readonly EventRoom[], event: { id: string; eventToken?: unknown }): EventRoom | undefined {
  const byToken = event.eventToken ? rooms.find(({ token }) => token === event.eventToken) : undefined;
  return byToken ?? rooms.find(({ eventId }) => eventId === event.id);
}

/** Keeps what was counted over a publish, for else the next pull would take the service's whole count for new. */
export function carryRoomCounters(
  room: EventRoom,
  existing: EventRoom | null | undefined,
  now: string = new Date().toISOString(),
): EventRoom {
  const isSamePage = Boolean(existing?.token) && existing?.token === room.token;
  const carried = Object.fromEntries(
    ROOM_COUNTER_KEYS.map((key) => [key, room[key] ?? existing?.[key]]).filter(([, value]) => value !== undefined && value !== null),
  );
  return { ...room, ...(isSamePage && carried), createdAt: room.createdAt || existing?.createdAt || now };
}
