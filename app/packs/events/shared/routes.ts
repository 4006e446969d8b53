import { route, type Route } from '#core/shared/route.ts';
import type { Sums } from '#book/documents/shared/receipt.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { registrationState } from './event.ts';
import type { EventBrand, PageView } from './page-design.ts';
import type { EventRoom } from './room.ts';

type ForEvent = { recordId: string };

/** The pages that were published, those taken down included. */
export const eventRooms: Route<object, { ok: true; rooms: EventRoom[] }> = route('GET', '/api/events/rooms');

export interface PublishEvent extends ForEvent {
  /** A new picture as a data address, or an address; empty takes the picture away, and absent leaves it. */
  headerImage?: string | undefined;
  background?: string | undefined;
  /** The header picture once more, small, for the mails. */
  mailImage?: { d: string; w: number; h: number } | undefined;
}
export interface PublishedEvent {
  ok: true;
  room: EventRoom;
  url: string;
  /** What did not follow. */
  warning?: string;
  /** How many were asked to come before there was a page, and lack its link. */
  withoutLink?: number;
}
/** Puts the event's page up, or brings it up to date. */
export const publishEvent: Route<PublishEvent, PublishedEvent> = route('POST', '/api/events/publish');
export interface LinkSent {
  ok: true;
  /** By name. */
  sent: string[];
  /** By name, each with the reason. */
  missed: string[];
}
/** Writes to those who lack the page's link. */
export const sendPageLink: Route<ForEvent, LinkSent> = route('POST', '/api/events/send-link');

export interface PulledRegistrations {
  ok: true;
  /** New registrations. */
  imported: number;
  /** Those that were withdrawn on the page. */
  unregistered: number;
  /** All that the service holds. */
  total: number;
}
export const pullRegistrations: Route<object, PulledRegistrations> = route('POST', '/api/events/pull');
export const unpublishEvent: Route<{ id: string }, { ok: true; pulled: number; warning?: string }> = route('POST', '/api/events/unpublish');
/** The event's record always stays; without `keepRecord` it also forgets that it had a page. */
export const deleteEventPage: Route<{ id: string; keepRecord?: boolean | undefined }, { ok: true; warning?: string }> = route(
  'POST',
  '/api/events/delete',
);
export interface Told {
  told: number;
  /** The names of guests who want no mail: somebody has to tell them another way. */
  untold?: string[];
}
/** Writes to the guests who registered before the event moved or was called off, with what changes their calendars; once for each change. */
export const tellGuests: Route<ForEvent, { ok: true } & Told> = route('POST', '/api/events/tell-guests');
export interface Expected {
  recordId: string;
  name: string;
  guests: number;
}
/** Those of the records that are events to which somebody still means to come. */
export const expectedEvents: Route<{ type: string; ids: string[] }, { ok: true; events: Expected[] }> = route(
  'POST',
  '/api/events/expected',
);
/** Writes to all guests of an event that is about to be deleted. */
export const tellOfEnd: Route<ForEvent, { ok: true } & Told> = route('POST', '/api/events/tell-of-end');
export const resetViews: Route<ForEvent, { ok: true; was: number }> = route('POST', '/api/events/views-reset');

export interface Registrants {
  ok: true;
  registrants: Lead[];
  /** The longest waiting first. */
  waitlist: Lead[];
  unregistered: Lead[];
  /** Asked to come by where nobody registers. */
  invited?: Lead[];
  /** Why the page can't be published here: where it is kept. */
  pageKept?: string;
}
export const eventRegistrants: Route<ForEvent, Registrants> = route('GET', '/api/events/registrants');

/** What the event cost, by its receipts. */
export const eventCosts: Route<ForEvent, { ok: true; sums: Sums }> = route('GET', '/api/events/costs');

export interface Seats {
  /** 0 for no limit. */
  cap: number;
  taken: number;
  full: boolean;
  waiting: number;
  /** The event has a page that is up. */
  live: boolean;
}
export type SeatsAnswer = { ok: true; invitesQueued: number } & Seats;
export const eventSeats: Route<ForEvent, SeatsAnswer> = route('GET', '/api/events/seats');

/** Who came and who didn't; `clear` takes the mark back. Each gets the mails that follow for them. */
export const markAttendance: Route<
  ForEvent & { leadIds: string[]; mode: 'attended' | 'noshow' | 'clear' },
  {
    ok: true;
    marked: number;
    enrolled: number;
    /** A colleague has the event's page, and their install writes to the guests. */ elsewhere?: true;
  }
> = route('POST', '/api/events/attended');

export const fromNameDefault: Route<object, { ok: true; fromName: string }> = route('GET', '/api/events/from-name-default');

export interface TeamPerson {
  id: string;
  /** The record's type. */
  type: string;
  name: string;
  email: string;
  title: string;
  company: string;
  /** `host`, `support` or empty. */
  role: string;
}
export interface EventPartner {
  id: string;
  type: string;
  name: string;
  email: string;
  logo: string;
  url: string;
}
/** The people, partners and companies that are linked to a record; a showing day's people are read here too. */
export const eventAttendees: Route<
  ForEvent,
  { ok: true; attendees: TeamPerson[]; partners: EventPartner[]; companies: { id: string; name: string }[] }
> = route('GET', '/api/events/attendees');

/** Links somebody, or a partner, to an event. */
export const linkAttendee: Route<ForEvent & { id: string; kind: string; name: string; email?: string | undefined }, { ok: true }> = route(
  'POST',
  '/api/events/link-attendee',
);
/** A card with the event's facts, or an invitation that tells what its page tells. */
export type InviteLook = 'card' | 'invitation';
interface InviteLookAnswer {
  ok: true;
  look: InviteLook;
  /** A short line for the invitation; may be empty. */
  tagline: string;
}
export const inviteLook: Route<{ type: string; id: string }, InviteLookAnswer> = route('GET', '/api/events/invite-look');
export const setInviteLook: Route<{ type: string; id: string; look?: string | undefined; tagline?: string | undefined }, InviteLookAnswer> =
  route('POST', '/api/events/invite-look');

/** Whom the page names as hosts, and their sides. */
export type PageHosts = Pick<PageView, 'hosts'> & Pick<NonNullable<EventBrand['page']>, 'hostGroups' | 'hostLogos'>;
export const pageHosts: Route<ForEvent, { ok: true } & PageHosts> = route('GET', '/api/events/page-hosts');

/** Makes sure that an event has its four sequences and their mails. `rebuild` writes the mails anew, over changes made by hand. */
export const ensureSequences: Route<{ type: string; id: string; rebuild?: boolean | undefined }, { ok: true } & EventSequenceIds> = route(
  'POST',
  '/api/events/ensure-sequences',
);
export interface EventSequenceIds {
  inviteSeqId: string;
  registeredSeqId: string;
  followupSeqId: string;
  noShowSeqId: string;
  remindBeforeFuId: string;
  remindDayFuId: string;
}
/** The invite that goes out while an event is full, made when it is missing. */
export const waitlistTemplate: Route<ForEvent, { ok: true; id: string }> = route('POST', '/api/events/waitlist-template');

/** A refusal with `registered` is for somebody who has a seat. */
export const waitlistAdd: Route<
  ForEvent & { name: string; email: string; company: string; notify: boolean },
  { ok: true; already: boolean; /** From 1. */ position: number; mailed: boolean; invitesStopped: boolean }
> = route('POST', '/api/events/waitlist-add');
/** The event that a lead or a contact last registered for, and where they stand there; none for who never did, or once it was deleted. */
export const eventOfPerson: Route<
  { id: string },
  { ok: true; event?: { type: string; id: string; name: string; state: ReturnType<typeof registrationState> } }
> = route('GET', '/api/events/of-person');
export interface Promoted {
  /** The page has mailed them. */
  confirmed: boolean;
  over: boolean;
  /** Nothing tells them: the event has no mails for its guests. */
  untold?: true;
}
/** Gives somebody who waits a seat. Refused with `full` unless `over` agrees to seat them past the limit. */
export const promoteGuest: Route<{ leadId: string; over: boolean }, { ok: true } & Promoted> = route('POST', '/api/events/promote');

export interface CancelledHere {
  /** The page didn't know the registration, so it was cancelled here. */
  local?: boolean;
  email?: string;
  why?: string;
  mailed?: boolean;
  mailError?: string;
  cancelledSends?: number;
}
export const cancelRegistration: Route<{ leadId: string; quiet?: boolean | undefined }, { ok: true } & CancelledHere> = route(
  'POST',
  '/api/events/cancel-registration',
);

/** A mail that an event owns, with how often it went and waits. */
export interface EventEmail {
  id: string;
  name: string;
  subject: string;
  body: string;
  /** The sequence that sends it, by its last word, and when. */
  sequence: string;
  when: string;
  sent: number;
  queued: number;
}
export interface EventEmails {
  ok: true;
  /** Its sequences and mails were made. */
  minted: boolean;
  /** A colleague has the event's page, and their install writes to the guests. */
  elsewhere?: true;
  sent: number;
  queued: number;
  emails: EventEmail[];
  brand: { name: string; primary: string; accent: string };
  from: string;
  /** How the invitation looks. */
  look: InviteLook;
  tagline: string;
  /** It leaves by the event service, also while this computer is off; else from the user's own mailbox. */
  byRelay: boolean;
}
export const eventEmails: Route<{ type: string; id: string }, EventEmails> = route('GET', '/api/events/emails');
