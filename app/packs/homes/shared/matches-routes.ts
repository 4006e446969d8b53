import { route, type Route } from '#core/shared/route.ts';
import type { BakedMatches, BuyerNeed, Fit, FitCounts } from './home-records.ts';

type Done<More = object> = { ok: true } & More;
type Bands = Omit<FitCounts, 'out'>;

/** A home with the number of buyers that it fits, by band. */
export interface BoardRow extends Bands {
  id: string;
  type: string;
  address: string;
  town: string;
  price: string;
  status: string;
  /** How many people have had it in a matches mail, held or sent. */
  emailed: number;
  /** How many of those mails still wait. */
  held: number;
  /** `high` and `mid` together. */
  buyers: number;
}
export interface BoardTotals extends Pick<FitCounts, 'high' | 'mid' | 'low'> {
  homes: number;
  homesWithFits: number;
  searches: number;
  peopleSent: number;
  peopleHeld: number;
}
/** Every home on the market beside every saved search; with `force` scored anew. */
export const matchesBoard: Route<{ force?: string }, Done<{ at: string; searches: number; rows: BoardRow[]; totals: BoardTotals }>> = route(
  'GET',
  '/api/matches/board',
);

/** A search with the number of homes that fit it. */
export interface BuyerRow extends Pick<FitCounts, 'high' | 'mid'> {
  id: string;
  name: string;
  email: string;
  searchStatus: string;
  searchedAt: string;
  createdAt: string;
  emailed: number;
  /** Empty when the search belongs to nobody. */
  contactId: string;
}
export const matchesBuyers: Route<{ force?: string }, Done<{ rows: BuyerRow[] }>> = route('GET', '/api/matches/buyers');

/** A buyer whose search a home fits. */
export interface MatchedBuyer {
  contactId: string;
  needId: string;
  name: string;
  email: string;
  fit: Fit;
  score: number;
  why: string[];
  starred: boolean;
  /** When they asked to see it; empty when they didn't. */
  requestedAt: string;
  /** The mail that brought them this home. */
  sent?: { status: string; at: string };
  /** How their search stands while they want to hear of no new home, such as "Under contract". */
  resting?: string;
}
/** Why a home that nobody can buy has no buyers. */
export const offMarket = 'This home is not on the market.';
export const listingBuyers: Route<
  { id?: string; property?: string },
  Done<{
    listingId: string;
    type: string;
    address: string;
    price: string;
    searches: number;
    counts: Pick<FitCounts, 'high' | 'mid' | 'low'>;
    rows: MatchedBuyer[];
  }>
> = route('GET', '/api/listing/buyers');

export interface QueueMatches {
  listingIds: string[];
  /** The lowest band that counts. */
  minFit?: Fit;
  /** These buyers alone. */
  contactIds?: string[];
  /** Each of them gets every home, whatever its band. */
  anyFit?: boolean;
  /** Homes that a buyer has had go again. */
  resend?: boolean;
}
export interface QueuedMatches {
  queued: { name: string; email: string; listings: number; zone: boolean }[];
  /** Who had every home already; `held` where that mail still waits for the user's review. */
  already: { name: string; email: string; held?: true }[];
  skipped: { name: string; why: string }[];
  /** The template holds no place for the homes, so the usual mail was written. */
  note?: string;
}
/** Writes one held mail for each buyer with the homes that fit them; nothing is sent. */
export const queueMatches: Route<QueueMatches, Done<QueuedMatches>> = route('POST', '/api/matches/queue');

export const createNeed: Route<{ contactId: string }, Done<{ id: string }>> = route('POST', '/api/buyer-need/create');
/** The searches of a contact, the latest changed first; or the one of that id, with whose it is. */
export const buyerNeeds: Route<{ contactId?: string; id?: string }, Done<{ needs: BuyerNeed[]; contactId: string; name: string }>> = route(
  'GET',
  '/api/buyer-need/for',
);
/** Runs a search and keeps its result. */
export const runNeed: Route<{ id: string }, Done<BakedMatches>> = route('POST', '/api/buyer-need/matches');
