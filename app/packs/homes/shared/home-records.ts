import type { BaseRecord } from '#core/shared/records.ts';
import type { SellerFields } from './seller-page.ts';

// The records of the real-estate pack. Its types are the user's own to change, and imports write them too: a number may
// stand there as text, and any field may be missing.

type Text<Key extends string> = Partial<Record<Key, string>>;
type Amount<Key extends string> = Partial<Record<Key, number | string>>;

/** One question about a home; `public` ones show on buyers' pages. */
export interface HomeQuestion extends Text<'q' | 'a' | 'key' | 'source' | 'at' | 'lastAskedAt' | 'updatedAt'> {
  public?: boolean;
  /** What the seller answered, on their page. */
  sellerSaid?: string;
  /** How often it was asked. */
  asked?: number;
}

/** The large picture of a home or an area, kept with the document it was made from. */
export interface Hero {
  key: string;
  /** As a data address. */
  url: string;
  at: string;
}

/** What all who saw a home said of it, without names. */
export interface PooledFeedback {
  structured?: {
    n?: number;
    byField?: {
      [question: string]: {
        label?: string;
        kind?: string;
        options?: { v: string; l?: string }[];
        counts?: { [value: string]: number };
        avg?: number;
        max?: number;
      };
    };
  };
  narrative?: { text?: string }[];
}

/** What public services say of a home's surroundings, by section. */
export interface LocalInsights {
  at: string;
  where?: object;
  /** The address for which it was read. */
  of?: { address: string; city: string; zip: string };
  /** By section: why its latest read failed, and the time of the older answer that is shown for it. */
  errors?: { [section: string]: string };
  stale?: { [section: string]: string };
}

/** One home. */
export interface Property
  extends
    BaseRecord,
    Text<
      | 'name'
      | 'address'
      | 'city'
      | 'state'
      | 'zip'
      | 'county'
      | 'subdivision'
      | 'countySource'
      | 'parcel'
      | 'countyOwner'
      | 'ownerAbsentee'
      | 'ownerMail'
      | 'owner'
      | 'ownerRef'
      | 'purchaseDate'
      | 'propertyType'
      | 'garage'
      | 'schoolDistrict'
      | 'status'
      | 'lastSaleDate'
      | 'saleSource'
    >,
    Amount<
      | 'lat'
      | 'latitude'
      | 'lon'
      | 'lng'
      | 'longitude'
      | 'beds'
      | 'baths'
      | 'sqft'
      | 'lotSize'
      | 'yearBuilt'
      | 'hoaFee'
      | 'annualTax'
      | 'purchasePrice'
      | 'lastSalePrice'
    > {
  /** Document ids, the cover first. */
  photoOrder?: string[];
  inspections?: object[];
  localInsights?: LocalInsights;
}

/** The parts of an area's page, in their order. */
export const areaSections = [
  ['overview', 'What it is like'],
  ['gettingAround', 'Getting around'],
  ['outdoors', 'Outdoors'],
  ['foodAndShops', 'Food and shops'],
  ['schoolsAndFamilies', 'Schools and families'],
  ['goodToKnow', 'Good to know'],
] as const;
export type AreaSection = (typeof areaSections)[number][0];

/** A town, a neighbourhood, a county or a zip in which the agent works. */
export interface Area extends BaseRecord, Text<AreaSection | 'name' | 'areaKind' | 'city' | 'state' | 'county' | 'zips' | 'serve'> {
  photoOrder?: string[];
  zoneHero?: Hero;
}

/** A home on offer. Types that users made may be listings too; see `carriedTypes`. */
export interface Listing
  extends
    BaseRecord,
    Text<
      | 'name'
      | 'address'
      | 'property'
      | 'propertyRef'
      | 'listingStatus'
      | 'status'
      | 'listDate'
      | 'listingAgent'
      | 'listingAgentRef'
      | 'seller'
      | 'sellerRef'
      | 'mlsNumber'
      | 'siteUrl'
      | 'description'
      | 'closeDate'
      | 'saleSource'
      | 'buyerFitsAt'
      | 'showingInstructions'
      | 'lockboxCode'
    >,
    Amount<'listPrice' | 'price' | 'originalPrice' | 'daysOnMarket' | 'soldPrice'>,
    SellerFields {
  mlsAlso?: string[];
  siteUrlAlso?: string[];
  faq?: HomeQuestion[];
  inspections?: object[];
  sdFeedback?: PooledFeedback;
  photoOrder?: string[];
  zoneHero?: Hero;
  /** How many searches it fits, how many of them well, and how many people starred it and asked to see it. */
  buyerFits?: number;
  buyerFitsHigh?: number;
  favorited?: number;
  askedToSee?: number;
}

/** How well a home fits a search. */
export type Fit = 'high' | 'mid' | 'low' | 'out';
export type FitCounts = { [Band in Fit]: number };

/** One home judged for one search. */
export interface MatchRow {
  id: string;
  type: string;
  fit: Fit;
  /** From 0 to 100. */
  score: number;
  why: string[];
  address: string;
  town: string;
  price: number;
  beds: string;
  baths: string;
  sqft: number;
  propertyType: string;
  status: string;
  /** The user carries it. */
  mine: boolean;
  mls: string;
}
export interface BakedMatches {
  at: string;
  counts: FitCounts;
  considered: number;
  rows: MatchRow[];
}

/** What one buyer looks for. */
export interface BuyerNeed
  extends
    BaseRecord,
    Text<
      | 'name'
      | 'buyer'
      | 'buyerRef'
      | 'searchStatus'
      | 'status'
      | 'startedAt'
      | 'closedAt'
      | 'areas'
      | 'propertyTypes'
      | 'mustHaves'
      | 'dealBreakers'
      | 'financingType'
      | 'preApproved'
      | 'timeline'
      | 'motivation'
      | 'notes'
      | 'matchesAt'
      | 'findRowId'
      | 'findSource'
    >,
    Amount<'priceMin' | 'priceMax' | 'bedsMin' | 'bathsMin' | 'sqftMin' | 'preApprovalAmount'> {
  findVals?: { [field: string]: unknown };
  matches?: BakedMatches;
  /** When each good match was first shown, by listing. */
  matchSeen?: { [listingId: string]: string };
  newMatches?: (MatchRow & { at: string })[];
  /** When the buyer's page was last told of new matches. */
  newMatchesZone?: { at: string };
}

/** Lists of homes by the key of the person whose they are. */
export interface HomesByPerson {
  [personKey: string]: (string | { id?: string; at?: string })[];
}

/** The page that one household reads; the people on it are the contacts linked to the record. */
export interface BuyerZone
  extends
    BaseRecord,
    Text<'name' | 'stage' | 'status' | 'source' | 'agentNote' | 'roomToken' | 'zoneUrl' | 'publishedAt' | 'unpublishedAt'> {
  /** Each person's own link, by contact. */
  zoneLinks?: { [contactId: string]: string };
  /** As it stood at the latest publish. */
  zoneTeam?: { email?: string; name?: string }[];
  starredHomes?: HomesByPerson;
  requestedHomes?: HomesByPerson;
  wantHomes?: HomesByPerson;
  /** Homes that somebody put aside. */
  hiddenHomes?: HomesByPerson;
  signIn?: boolean;
}

/** What one person said of one home. */
export interface Showing
  extends
    BaseRecord,
    Text<
      | 'name'
      | 'listing'
      | 'listingRef'
      | 'listingId'
      | 'property'
      | 'propertyRef'
      | 'showingDayId'
      | 'stopId'
      | 'showingDate'
      | 'showingTime'
      | 'showingStatus'
      | 'buyerAgent'
      | 'buyerAgentRef'
      | 'buyerAgentPhone'
      | 'noticeAt'
      | 'buyer'
      | 'buyerRef'
      | 'buyerKey'
      | 'interestLevel'
      | 'priceReaction'
      | 'feedback'
      | 'status'
      | 'ratedAt'
    > {
  /** The agent may rate a home too, which counts nowhere. */
  role?: 'buyer' | 'agent';
  /** By the question's key. */
  answers?: { [question: string]: string | number };
}

export interface Offer
  extends
    BaseRecord,
    Text<
      | 'name'
      | 'listing'
      | 'listingRef'
      | 'property'
      | 'propertyRef'
      | 'buyer'
      | 'buyerRef'
      | 'buyerAgent'
      | 'buyerAgentRef'
      | 'offerDate'
      | 'offerStatus'
      | 'financingType'
      | 'closingDateRequested'
      | 'inspectionContingency'
      | 'appraisalContingency'
      | 'financingContingency'
      | 'terms'
      | 'notes'
    >,
    Amount<'offerAmount' | 'downPayment' | 'earnestMoney' | 'sellerCredits'> {}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    property: Property;
    area: Area;
    on_market: Listing;
    buyer_need: BuyerNeed;
    buyer_zone: BuyerZone;
    showing: Showing;
    offer: Offer;
  }
}
