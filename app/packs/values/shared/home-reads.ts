/** What the app works out of one home for an agent and their buyers, and keeps on its record. */
import { route, type Route } from '#core/shared/route.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { smallestPrice } from '#packs/market/shared/neighbourhood.ts';
import { BN_NUM } from '#packs/homes/shared/criteria.ts';
import { isOnMarket } from '#packs/homes/shared/listing.ts';

type Done<More = object> = { ok: true } & More;
interface About {
  type: string;
  id: string;
}
/** With `force` it is worked out anew though a fresh one is kept. */
interface Asked extends About {
  force: boolean;
}

/** A sale near a home. */
export interface Comparable {
  address: string;
  /** The day of the sale. */
  at: string;
  price: number;
  sqft: number;
  perSqft: number;
  /** Who says so: the county's records or the listing service. */
  source: 'county' | 'mls';
}
/** A home's price beside what sold around it. */
export interface PriceCheck {
  at: string;
  /** What it is offered for, or was last sold for; 0 when nobody says. */
  price: number;
  sqft: number;
  /** What such a home brings going by the sales, and how far the price is from it in percent. */
  expected: number;
  offBy: number;
  median: number;
  medianPerSqft: number;
  /** How many sales it rests on, where they lie, and since when. */
  n: number;
  where: string;
  since: string;
  sales: Comparable[];
}

/** What to offer for a home. Percents are against the list price. */
export interface OfferRead
  extends
    Record<'opening' | 'openingPct' | 'target' | 'targetPct' | 'walkAway' | 'walkAwayPct' | 'listPrice', number>,
    Record<'why' | 'leverage' | 'risks' | 'terms', string[]> {
  at: string;
  headline: string;
  /** Who has the upper hand. */
  stance: 'buyer' | 'even' | 'seller';
  confidence: 'low' | 'medium' | 'high';
}

export interface DealRating {
  key: string;
  label: string;
  icon: string;
  /** From 1 to 3. */
  level: number;
  word: string;
  why: string;
}
/** Whether a home is a good deal: for those who might buy it, and looking back once it has sold. */
export interface DealRead {
  at: string;
  /** What it was offered for then; reads of older releases don't say. */
  price?: number;
  mode: 'listing' | 'sold';
  headline: string;
  summary: string;
  ratings: DealRating[];
  good: string[];
  watch: string[];
}

declare module '#packs/homes/shared/home-records.ts' {
  interface Property {
    priceCheck?: PriceCheck;
  }
  interface Listing {
    offerRead?: OfferRead;
    dealRead?: DealRead;
  }
}

/** What a home is to be sold for; 0 where nobody says, or where it is let and the price a rent. */
export function askedPrice(listing: object): number {
  const price = BN_NUM(firstText(listing, 'listPrice', 'price'));
  return price >= smallestPrice ? price : 0;
}

/** What to offer on a home that is for sale at the price for which that was worked out. */
export function standingOffer(listing: { offerRead?: OfferRead }): OfferRead | undefined {
  const { offerRead: read } = listing;
  return read && isOnMarket(listing) && read.listPrice === askedPrice(listing) ? read : undefined;
}

export const offerRead: Route<Asked, Done<{ read: OfferRead }>> = route('POST', '/api/offer-read');
export const offerReadHtml: Route<About & { theme?: string }, Done<{ html: string; read: OfferRead | null }>> = route(
  'GET',
  '/api/offer-read/html',
);
export const dealRead: Route<Asked, Done<{ read: DealRead }>> = route('POST', '/api/deal-read');
export const dealReadHtml: Route<About & { theme?: string }, Done<{ html: string; read: DealRead | null }>> = route(
  'GET',
  '/api/deal-read/html',
);
/** `none` says why there is no check. */
export const priceCheck: Route<Asked, Done<{ check?: PriceCheck; none: string }>> = route('POST', '/api/price-check');
