import type { AnyRecord } from '#core/shared/records.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import type { FormField, PageBlock } from './page-design.ts';
import type { EventRoom } from './room.ts';

/** What the app knows of an event's record. Its day, time and length have several names: `event-clock.ts` reads them. */
export interface EventRecord extends AnyRecord {
  name?: string;
  description?: string;
  location?: string;
  locationUrl?: string;
  address?: string;
  capacity?: number | string;

  /** The token of its page: it alone tells whose page that is. */
  eventToken?: string;
  eventUrl?: string;
  registrationUrl?: string;

  eventFormat?: string;
  joinUrl?: string;
  brandKitId?: string;
  themeAccent?: string;
  pageBlocks?: PageBlock[];
  pageForm?: { fields?: FormField[] };
  /** The addresses of what the page of the event before wore, for the first page of this one. */
  _pictures?: Pick<EventRoom, 'headerImage' | 'background' | 'mailImage'>;
  /** People come by without registering. */
  walkIn?: boolean;
  /** The contacts who were asked by mail to come by. */
  _invited?: string[];
  /** Those of them who were written to before the page was up, and lack its link. */
  _withoutLink?: string[];
  /** Its status before it was called off because its home left the market. */
  _stoodAs?: string;
  /** Those on its team who were sent a link of their own. */
  _haveLink?: string[];
  inviteLook?: string;
  inviteTagline?: string;
  /** Whose name its mail bears, and where answers go. */
  fromName?: string;
  replyTo?: string;
  replyAlso?: string[];

  inviteSeqId?: string;
  registeredSeqId?: string;
  followupSeqId?: string;
  noShowSeqId?: string;
  remindWeekFuId?: string;
  remindBeforeFuId?: string;
  remindDayFuId?: string;
  waitlistFuId?: string;

  /** `host` or `support`, by the id of a linked person. */
  teamRoles?: { [personId: string]: string };
  /** The ids of its partners, as they were put on it. */
  partnerOrder?: string[];
  /** The ids of those whom it means to invite. */
  eventProspects?: string[];
  hostBriefSentAt?: string;
  /** When the user last followed up on it: an ISO time. */
  afterEventRanAt?: string;
}
declare module '#book/leads/shared/lead.ts' {
  /** A registration is a lead with an `eventId`. */
  interface Lead {
    /** Counts for the lead's score. */
    registered?: boolean;
    registeredAt?: string;
    /** What the guest answered to the page's questions, by their keys. */
    answers?: { [key: string]: string };
    /** The id of the person whose link brought them. */
    ref?: string;
  }
}

/** Compared without regard to case; every other status holds a seat. */
export function registrationState(status: string | undefined): 'registered' | 'waitlist' | 'unregistered' {
  const known = status?.trim().toLowerCase();
  return known === 'waitlist' || known === 'unregistered' ? known : 'registered';
}

/** Called off by its status, however that is written: nobody is reminded of it, briefed on it or asked to come. */
export const isCalledOff = (event: object): boolean => /cancel|call(?:ed)? off/i.test(firstText(event, 'status'));

/** Where people come to. An event that was moved online may still hold the place that it had. */
export function venueOf(event: object): { location: string; address: string } {
  const isOnline = firstText(event, 'eventFormat').toLowerCase() === 'online';
  return isOnline
    ? { location: '', address: '' }
    : { location: firstText(event, 'location', 'venue'), address: firstText(event, 'address') };
}

/** The same in one line. */
export const placeOf = (event: object): string => [...new Set(Object.values(venueOf(event)))].filter(Boolean).join(', ');

/** Seats are written as a number, at times among words: `40 seats`, `max. 1,200`. */
export function seatsIn(capacity: unknown): number {
  const [figure = ''] = /\d{1,3}(?:[,.’'\u00a0\u202f ]\d{3})+(?!\d)|\d+/.exec(text(capacity)) ?? [];
  return Number(figure.replace(/\D/g, ''));
}

/** Its own, those that it has. */
export function sequencesOf({ inviteSeqId, registeredSeqId, followupSeqId, noShowSeqId }: EventRecord): string[] {
  return [inviteSeqId, registeredSeqId, followupSeqId, noShowSeqId].flatMap((id) => id || []);
}
