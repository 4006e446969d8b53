import type { CensusRead } from '#insight/maps/shared/census.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { ShownSource } from './county.ts';

/** The homes that make a neighbourhood; `county` is the whole of one. */
export interface Scope {
  kind: 'subdivision' | 'zip' | 'town' | 'county';
  value: string;
  zip: string;
  city: string;
  /** The subdivision that held too few homes, and how many; -1 when the county could not count them. */
  fellBack?: string;
  fellBackN?: number;
}

export interface Sale {
  address: string;
  /** The day. */
  at: string;
  price: number;
}

/** What the county's roll says of a neighbourhood. */
export interface Hood {
  /** When it was read. */
  at: string;
  /** The county's name, and the words for the scope. */
  county: string;
  label: string;
  scope: Scope;
  /** Homes that changed hands in the last 12 months, and in the last 90 days. */
  soldYear: number;
  soldQuarter: number;
  /** 0 where there are too few recorded prices. */
  medianSold: number;
  priced: number;
  medianPerSqft: number;
  perSqftN: number;
  medianPerSqft90: number;
  /** The newest first. */
  sales: Sale[];
  acs: CensusRead;
}

/** Figures as they were last read; the record's id is made of the county and the scope. */
export interface KeptHood extends BaseRecord {
  key: string;
  hood: Hood;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    neighbourhood: KeptHood;
  }
}

/** Fewer recorded prices than this make no median. */
export const fewestPrices = 5;
/** Smaller sums are what a deed between relatives names, or a month's rent. */
export const smallestPrice = 10_000;

type HoodAnswer = { ok: true; hood: Hood | null; cached: boolean; none: 'nocounty' | 'noscope' | ''; stale: string };
export const neighbourhoodOf: Route<{ propertyId: string }, HoodAnswer> = route('GET', '/api/neighborhood');
export const rereadNeighbourhood: Route<{ propertyId: string; refresh?: boolean }, HoodAnswer> = route('POST', '/api/neighborhood');

/** One area of the agent's patch. */
export interface MarketRow extends Pick<Scope, 'kind' | 'value'> {
  key: string;
  label: string;
  /** The county's id. */
  county: string;
  countyName: string;
  sourceId: string;
  /** Empty when it was never read. */
  at: string;
  stale: boolean;
  hood: Hood | null;
}
/** `min`: the fewest sales on which figures are shown without a word of caution. */
export const readMarket: Route<object, { ok: true; areas: MarketRow[]; sources: ShownSource[]; min: number }> = route('GET', '/api/market');
export const refreshMarket: Route<
  { key: string; all?: boolean; force?: boolean },
  { ok: true; areas: MarketRow[]; failed: { label: string; error: string }[] }
> = route('POST', '/api/market/refresh');
