// A reader who asks what it costs, and the seller's answer on the reader's page.
import { route, type Route } from '#core/shared/route.ts';

export interface PricingRequest {
  roomId: string;
  /** The time of the act, which is also its id. */
  at: string;
  name: string;
  email: string;
  ref: string;
  account: string;
  /** The zone's. */
  title: string;
  entityType: string;
  entityId: string;
  url: string;
  /** The deal that the zone's pricing came from. */
  oppId: string;
  hasPricing: boolean;
  /** The numbers that they entered, by label. */
  fields: Record<string, string>;
}
export interface RequestDeal {
  id: string;
  name: string;
  open: boolean;
  /** The newest version of its proposal; 0 without one. */
  version: number;
  /** What that version would show in the zone. */
  rows: { item: string; price: string; note: string }[];
}
export interface ListedRequest extends PricingRequest {
  /** How long it waits, in words. */
  ago: string;
  opps: RequestDeal[];
}
export const pricingRequests: Route<object, { ok: true; list: ListedRequest[] }> = route('GET', '/api/room/quote-requests');

type OfRequest = { roomId: string; at: string };
/** The document with the earlier prices, where it still stands among the zone's documents. */
type LetGo = { oldQuote?: string | undefined };
/** Puts the newest version of the deal's proposal on the zone, and closes the request. */
export const postQuote: Route<OfRequest & { oppId: string; email: boolean }, { ok: true; v: number; mailError?: string } & LetGo> = route(
  'POST',
  '/api/room/quote-post',
);
export const closeRequest: Route<OfRequest, { ok: true }> = route('POST', '/api/room/quote-handled');

/** A live zone that a deal's pricing can go on. */
export interface QuoteZone {
  id: string;
  title: string;
  account: string;
  url: string;
  hasPricing: boolean;
  rows: number;
  /** Its pricing came from this deal, or from another one. */
  tied: boolean;
  otherDeal: boolean;
  updatedAt: string;
}
export const quoteZones: Route<{ oppId: string }, { ok: true; zones: QuoteZone[] }> = route('GET', '/api/room/quote-zones');
/** Nobody is mailed; with `notify` those who follow the zone get its own notice. */
export const updateQuote: Route<
  { oppId: string; roomId: string; version?: number | string; notify?: boolean },
  { ok: true; v: number; rows: number; title: string; notified: number } & LetGo
> = route('POST', '/api/room/quote-update');

export const stillThere = (oldQuote: string): string =>
  `“${oldQuote}” with the earlier prices still stands under Documents. Remove it in the zone builder if you want it gone.`;
