import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

type Done<More = object> = { ok: true } & More;

/** A feed of listings, with the credential that its provider asks for. */
export interface ListingFeed {
  id: string;
  provider?: string;
  label?: string;
  baseUrl?: string;
  /** Stands for `{dataset}` in the address. */
  dataset?: string;
  clientId?: string;
  secret?: string;
  /** The listing service whose homes are asked for, where one address serves several. */
  originatingSystem?: string;
  /** By which the agent's own listings are known there. */
  agentMlsId?: string;
  auto?: boolean;
  /** Also the closings in the agent's patch. */
  pullSold?: boolean;
  lastPullAt?: string;
  /** The newest change that has arrived, by the service's own clock. */
  changedTo?: string;
  /** The numbers that were on offer at the latest pull, of a service that doesn't tell what has left the market. */
  onOffer?: string[];
  /** The zips whose closings have been read. */
  soldIn?: string[];
  /** When they were last read. */
  soldAt?: string;
  /** Why the latest pull came to nothing. */
  lastError?: string;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    mlsFeeds: ListingFeed[];
  }
}

/** What a source said of a listing or its home: what the user has changed since stays until the source says something else. */
export type Pulled = { [field: string]: string | number };
declare module '#packs/homes/shared/home-records.ts' {
  interface Property {
    pulled?: { mls?: Pulled; site?: Pulled };
  }
  interface Listing {
    pulled?: { mls?: Pulled; site?: Pulled };
    /** Under which numbers the listing service offers it now: the word of the last holds. */
    offeredAs?: string[];
    /** The names of the photos that were pulled once. */
    photosTaken?: string[];
  }
}

/** A sale in the agent's patch, whoever made it. */
export interface Closing
  extends
    BaseRecord,
    Pick<
      ListingCard,
      'address' | 'city' | 'state' | 'zip' | 'closePrice' | 'closeDate' | 'sqft' | 'beds' | 'baths' | 'yearBuilt' | 'propertyType' | 'mls'
    > {}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    mls_closing: Closing;
  }
}

/** How a service of listings is asked and read. */
export type FeedStyle = 'reso' | 'repliers' | 'simplyrets';
/** Where the credential goes: a bearer header, a token for client credentials, a header of its own, a sign-in or the query. */
export type FeedAuth = 'bearer' | 'oauth2cc' | 'apikey' | 'basic' | 'query';

/** What the settings form must know of a provider. */
export interface FeedProvider {
  id: string;
  label: string;
  style: FeedStyle;
  auth: FeedAuth;
  /** Where its service is reached, unless the feed says otherwise; empty where only the agent knows. */
  base: string;
}

/** One listing, whichever service or site it came from: texts are empty and numbers 0 where it says nothing. */
export interface ListingCard
  extends
    Record<
      | 'address'
      | 'city'
      | 'state'
      | 'zip'
      | 'beds'
      | 'baths'
      | 'lotSize'
      | 'yearBuilt'
      | 'propertyType'
      | 'status'
      | 'mls'
      | 'dom'
      | 'listedBy'
      | 'listedOffice'
      | 'url'
      | 'description'
      | 'closeDate'
      | 'listDate'
      | 'agentMlsId'
      | 'modified',
      string
    >,
    Record<'price' | 'sqft' | 'closePrice', number> {
  /** Their addresses, in the order of the service. */
  photos: string[];
}

/** What a pull did to the records. */
export interface PullTally {
  listings: number;
  created: number;
  updated: number;
  photosAdded: number;
}
/** The pull of a feed that runs, or the last one. */
export interface FeedPull extends PullTally {
  running: boolean;
  feedId: string;
  label: string;
  auto: boolean;
  startedAt: string;
  endedAt?: string;
  /** Closings in the agent's patch that were read. */
  sold: number;
  error?: string;
}

/** A feed as a window sees it: its credential masked. */
export interface ShownFeed
  extends
    Record<
      | 'id'
      | 'provider'
      | 'label'
      | 'baseUrl'
      | 'dataset'
      | 'clientId'
      | 'originatingSystem'
      | 'agentMlsId'
      | 'secret'
      | 'lastPullAt'
      | 'lastError',
      string
    >,
    Record<'auto' | 'pullSold', boolean> {}
/** Of a stored feed, what is not sent stays as it is. */
export type FeedToSave = Partial<Omit<ShownFeed, 'lastPullAt' | 'lastError'>>;

/** With `patch`, the zips whose sales are read. */
export const listFeeds: Route<
  object,
  Done<{ providers: FeedProvider[]; feeds: ShownFeed[]; job: FeedPull | null; patch: string[] }>
> = route('GET', '/api/mls/feeds');
export const saveFeed: Route<FeedToSave, Done<{ id: string }>> = route('POST', '/api/mls/feed/save');
export const removeFeed: Route<{ id: string }, Done> = route('POST', '/api/mls/feed/remove');
/** Asks the service for the agent's listings and writes nothing. */
export const testFeed: Route<{ id: string }, Done<{ n: number; sample: Pick<ListingCard, 'address' | 'city' | 'status'>[] }>> = route(
  'POST',
  '/api/mls/feed/test',
);
export const pullFeed: Route<{ id: string }, Done> = route('POST', '/api/mls/feed/pull');
export const feedPullStatus: Route<object, Done<{ job: FeedPull | null }>> = route('GET', '/api/mls/pull/status');

declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** A service of listings gave what it has, or takes the credential of the feed no more: then `refused` holds its words. */
    feed_answered: { id: string; label: string; refused: string };
  }
}
