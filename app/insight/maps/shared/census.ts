import { route, type Route } from '#core/shared/route.ts';

/** An estimate with its margin of error; `wide` where the margin is more than a quarter of it. */
export interface Estimate {
  v: number;
  moe: number | undefined;
  wide: boolean;
}

/** Who lives in a ZIP code, by the five-year estimates of the American Community Survey. Shares go from 0 to 1. */
export interface CensusFigures {
  zip: string;
  /** The release that answered. */
  year: number;
  at: string;
  people: number | undefined;
  /** So few people live there that every figure has a wide margin. */
  thin: boolean;
  medianAge: number | undefined;
  income: Estimate | undefined;
  homeValue: Estimate | undefined;
  rent: Estimate | undefined;
  ownShare: number | undefined;
  emptyShare: number | undefined;
  degreeShare: number | undefined;
  commuteMin: number | undefined;
  medianYearBuilt: number | undefined;
}

/** Why there are none: no ZIP code, no key, a failed read, an area that the Census doesn't know, no release. */
export interface NoCensusFigures {
  none: 'nozip' | 'nokey' | 'error' | 'nozcta' | 'noyear';
  /** What failed, in a sentence. */
  why?: string;
  year?: number;
}
export type CensusRead = CensusFigures | NoCensusFigures;

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The year of the release that answered last, and since when it is asked first. */
    censusVintage: number;
    censusVintageAt: string;
  }
}
/** Reads one area with a key that was typed; an empty one stands for the saved key. */
export const testCensusKey: Route<{ key: string }, { ok: true; year: number }> = route('POST', '/api/census/test');
