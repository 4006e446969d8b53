/** The showings of a home. */
import { route, type Route } from '#core/shared/route.ts';
import type { OwnListing } from '#packs/homes/shared/listing-agents.ts';
import type { Hosted } from './showing-day.ts';

type Done<More = object> = { ok: true } & More;

/** One day on which a home was shown, with what was said. */
export interface DayRow {
  id: string;
  date: string;
  time: string;
  when: string;
  hosted: Hosted & { driven?: true };
  /** Empty on a listing's own card. */
  listing: string;
  listingId: string;
  listingType: string;
  /** The user drove. */
  driven?: true;
  /** It is called off. */
  off?: true;
  /** Booked through the service that mails of it, and how that has it stand; `id` is its `showing`. */
  notice?: string;
  agentUrl?: string;
  zevirToken: string;
  answers: number;
  /** Those of them that are not the host's. */
  buyers: number;
  feedback: { who: string; interest: string; price: string; note: string }[];
}
/** Of a listing, or those that an agent or an agency brought. */
export interface ShowingsOf {
  listingId?: string;
  agentContactId?: string;
  companyId?: string;
}
/** Of a listing, `own` tells whether it is the user's to book. */
export const listingShowings: Route<ShowingsOf, Done<{ showings: DayRow[]; own?: OwnListing }>> = route('GET', '/api/listing/showings');

/** What another agent asks for when they book a home of the user's. */
export type Booking = Record<
  'listingId' | 'listingType' | 'date' | 'time' | 'agentName' | 'agentEmail' | 'agentPhone' | 'brokerage' | 'notes' | 'source',
  string
>;
/** Books a showing, publishes the page of the agent who brings the buyers, and mails them the link. */
export const bookShowing: Route<
  Booking,
  Done<{
    id: string;
    /** That agent has the slot already. */
    duplicate?: true;
    mail: { ok: boolean; error?: string };
    published: boolean;
    publishError?: string;
  }>
> = route('POST', '/api/listing/showing');
/** `resend` mails the link again; `delete` closes the page and takes the showing off. */
export const changeShowing: Route<{ id: string; action: 'resend' | 'delete' }, Done> = route('POST', '/api/listing/showing/update');
