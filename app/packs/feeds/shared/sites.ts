import { route, type Route } from '#core/shared/route.ts';
import type { PullTally } from './feeds.ts';

type Done<More = object> = { ok: true } & More;

/** A website from which listings are pulled. */
export interface ListingSource {
  id: string;
  url: string;
  addedAt: string;
  /** Whose the pulled listings are: `me`, `none`, `page` (whom each listing names), `name:` and a name, `contact:` and an id. */
  agent: string;
  /** The name that goes with `name:` and `contact:`. */
  agentLabel?: string;
  /** Pulled every day. */
  auto?: boolean;
  lastRunAt?: string;
  /** What the latest pull brought. */
  last?: PullTally;
  lastError?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    listingSources: ListingSource[];
  }
}

export interface SitePullStatus {
  running: boolean;
  /** The site that is being read. */
  url: string;
  /** The site that was read last, and when. */
  siteUrl: string;
  pulledAt: string;
  sources: ListingSource[];
  last: PullTally | null;
  log: string[];
  /** Why the latest pull came to nothing. */
  failed: string;
}
/** Some listings of one home that are all on the market. */
export interface DoubledListings {
  /** The home's address. */
  property: string;
  /** Empty when it is not on file. */
  propertyId: string;
  rows: { id: string; name: string; price: string; mls: string; url: string }[];
}
/** Some properties at what looks like one address. */
export interface DoubledProperties {
  key: string;
  rows: { id: string; address: string; city: string }[];
}
export interface Doubles {
  listings: DoubledListings[];
  properties: DoubledProperties[];
}

export const sitePullStatus: Route<object, Done<SitePullStatus>> = route('GET', '/api/listings/pull-site/status');
export const pullSite: Route<{ url: string; agent?: string; agentLabel?: string; auto?: boolean }, Done> = route(
  'POST',
  '/api/listings/pull-site',
);
export const updateSource: Route<{ id: string; agent?: string; agentLabel?: string; auto?: boolean; remove?: boolean }, Done> = route(
  'POST',
  '/api/listings/sources/update',
);
export const runSource: Route<{ id: string }, Done> = route('POST', '/api/listings/sources/run');
/** What looks like the same home twice; nothing is changed. */
export const findDoubles: Route<object, Done<{ count: number } & Doubles>> = route('GET', '/api/listings/dedupe');
/** Merges each group onto its oldest record; gives how many groups were merged. */
export const mergeDoubles: Route<{ apply: true }, Done<{ count: number; listings: number; properties: number }>> = route(
  'POST',
  '/api/listings/dedupe',
);
