/** The showings of a home, and the homes from which a day's stops are picked. */
import { route, type Route } from '#core/shared/route.ts';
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
  /** The user drove. */
  driven?: true;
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
export const listingShowings: Route<ShowingsOf, Done<{ showings: DayRow[] }>> = route('GET', '/api/listing/showings');

export interface PlaceRow {
  id: string;
  type: string;
  kind: 'listing' | 'property';
  label: string;
  sub: string;
  /** It can be bought now. */
  live: boolean;
  price: string;
}
/** The homes on file that `q` names; with `create`, the one at `address`, or a new listing of it. */
export const dayPlace: Route<
  { q?: string; address?: string; create?: boolean },
  Done<{ matches?: PlaceRow[]; place?: { id: string; type: string; label: string }; created?: boolean }>
> = route('POST', '/api/showing-day/place');
