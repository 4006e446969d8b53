import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import type { AnyRecord, Table, TableName } from '#core/shared/records.ts';
import type { Config } from '#core/shared/config.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Document } from '#book/documents/shared/document.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import type { Placed } from '../shared/area-pick.ts';
import type { AgentCard } from '../shared/buyer-zone.ts';
import type { HomeCard } from '../shared/home-card.ts';
import type { Area, BuyerNeed, Listing, MatchRow, Property } from '../shared/home-records.ts';
import type { ListingAgent, ManagedAgent, OwnListing } from '../shared/listing-agents.ts';
import type { PlaceRow } from '../shared/places.ts';
import type { Buyer } from './buyers.ts';
import type { FoundListing, Listings } from './listings.ts';

export { openAddressBook, type AddressBook, type HomeFacts } from './address-book.ts';
export { _drRatingsFrom, _liEsc, _liIcon, _liRing, DR_RATINGS, LI_PAL_APP, LI_PAL_ZONE, type Palette } from './cards/pieces.ts';
export { _mqEsc, signedBy } from './mails/matches-mail.ts';
export { contactIndex, type ContactIndex } from './contact-index.ts';
export type { AboutInfo, CarriedType, FoundListing, Listings } from './listings.ts';

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** Adds to the card by which buyers know a home, from what the feature keeps on the listing and its property. */
    homeCard?(listing: FoundListing, property: Property | null, app: App): Partial<HomeCard> | Promise<Partial<HomeCard>>;
  }
}

export interface Buyers {
  /** The people on a search, a Rudi Zadu or a showing day. */
  _bzBuyers(recordId: string): Buyer[];
}
export const buyers: Service<Buyers> = service('the buyers on a record');

/** Which records are listings, and whose they are. */
export const listings: Service<Listings> = service('listings');

/** The user as an agent, made where no contact has their address. */
export const ownAgent: Service<() => Promise<Contact | undefined>> = service('the user as an agent');

export interface ListingAgents {
  /** Give the listing its type in `_type`, as `_bzFindListing` does; without one it is of `on_market`. */
  _lsListingAgent(listing: object): ListingAgent;
  /** Whether a listing is the user's to book. */
  _lsMine(config: Config, listing: object): Promise<OwnListing>;
  _lsManaged(config: Partial<Config>): readonly ManagedAgent[];
  /** Whom somebody who visits a listing has to do with: its own agent where that is another whom the user books for. */
  _lsAgentCardFor(config: Config, listing: object): Promise<AgentCard>;
}
export const listingAgents: Service<ListingAgents> = service('the agents of listings');

export interface HomeAreas {
  _areaAll(): Area[];
  /** The area in which a home lies; of these, or of all. */
  _areaForProp(home: Placed & { id?: string }, areas?: readonly Area[]): Area | undefined;
  /** The same for a listing or a home. */
  _areaForHome(record: object & { id: string }, areas?: readonly Area[]): Area | undefined;
  /** An area's pictures with the credit that they must carry; never fails. */
  _areaCoverOpts(area: Area): Promise<AreaCover>;
}
export interface AreaCover {
  /** As a data address; empty where there is none. */
  photo: string;
  credit: string;
  /** Up to three further ones. */
  more?: { src: string; credit: string }[];
}
export const homeAreas: Service<HomeAreas> = service('the areas of homes');

export interface Places {
  /** The few whose address is most like what was typed. */
  like(typed: string): Promise<PlaceRow[]>;
  /** The first of those that hold every word, by name, and how many do. */
  named(words: string, most: number, kind?: PlaceRow['kind']): Promise<{ places: PlaceRow[]; total: number }>;
  /** The home at an address, in any town where none is named, or a new property with a listing on it; two who ask at once get the same. */
  at(address: string, town?: string): Promise<{ place: Pick<PlaceRow, 'id' | 'type' | 'label'>; created: boolean }>;
}
export const places: Service<Places> = service('homes by address');

export interface PersonKeys {
  /** The key in somebody's own links, under which their answers come back: of a contact's id, or of `agent|` and an address. */
  _zevirPersonKey(id: string): string;
}
export const personKeys: Service<PersonKeys> = service('the keys of people in links');

export interface ForDays {
  /** The listings on the market that hold every word, by id. */
  search(text: string, most: number): Promise<string[]>;
  /** The homes that fit a search well and are new to each of these people, the best first, by id. */
  fits(need: BuyerNeed, contactIds: readonly string[]): Promise<string[]>;
  /** A small picture of a home as a data address; empty where it has none that can be read. */
  cover(type: Table, id: string): Promise<string>;
  /** The photos of a home, the cover first. */
  photos(type: Table, id: string): Promise<Document[]>;
  /** Where somebody's live Rudi Zadu opens. */
  zoneLink(contactId: string): { url: string; name: string } | undefined;
  agentCard(): Promise<AgentCard>;
  /** Asks the service behind the pages on which buyers rate homes; throws its sentence when it refuses. */
  askService(path: string, body: object): Promise<AnyRecord>;
}
export const forDays: Service<ForDays> = service('what the days of showings take of the homes');

/** One buyer's searches gained these homes. */
export interface FreshMatches {
  contact: Pick<Contact, 'id' | 'firstName'>;
  fresh: MatchRow[];
}

/** A search with new matches today. */
export interface BriefRow {
  needId: string;
  contactId: string;
  name: string;
  email: string;
  count: number;
  top: MatchRow[];
  at: string;
  zone: { live: true; id: string; notified: boolean } | null;
}

export interface BuyerPages {
  _bpOnWrite(write: Write): void;
  /** Has the live pages made anew soon; wakes that come close together are one run. */
  _bzSoon(reason: string): void;
  /** Has the saved searches look for new homes soon. */
  _bpSoon(reason: string): void;
  /** Does now what was woken, and waits for it. */
  settle(): Promise<void>;
  /** The pages that are up, with the people on each. */
  _mqRooms(): LiveZone[];
  _bpZoneRefresh(config: Config, room: Zone, entries: readonly FreshMatches[]): Promise<number>;
  _bpBriefRows(): Promise<BriefRow[]>;
}
export const buyerPages: Service<BuyerPages> = service('the pages of buyers');

export interface LiveZone {
  /** The zone's own record among the published pages. */
  roomId: string;
  token: string;
  zoneId: string;
  linked: readonly string[];
}

/** A home on the market. The same object as long as nothing that a search reads has changed. */
export interface Home {
  id: string;
  type: TableName;
  listing: Fields;
  property: Fields | null;
  address: string;
  town: string;
  price: number;
  /** The agent who carries it, as `contact:` and their id. */
  agentRef: string;
  /** The reading of the market in which it came or changed. */
  since: number;
  /** Its place in lists that hold something for each home, which it keeps. */
  slot: number;
}
export interface Market {
  homes: readonly Home[];
  byId: ReadonlyMap<string, Home>;
  /** Counts the readings. */
  reading: number;
  /** One more than the last slot. */
  slots: number;
}
/** Every home on the market, read anew only where a listing or a property has changed. */
export const market: Service<() => Promise<Market>> = service('homes on the market');

/** What somebody tells of a sale. */
export interface Sale {
  /** Who says so: `agent`, when absent, `mls`, `county` or `site`. */
  source?: string;
  price?: unknown;
  closeDate?: unknown;
}
/** The one place where sales land: a better source's word replaces a lesser one's. */
export interface Sales {
  /** Notes it on a listing and on its home; gives which of the two it changed. */
  _listingSold(type: TableName, listing: Listing, sale: Sale): Promise<{ listing: boolean; property: boolean }>;
  /** For a home that no listing offers; gives whether it changed anything. */
  propertySold(property: Property, sale: Sale): Promise<boolean>;
}
export const sales: Service<Sales> = service('sales of homes');

export interface Surroundings {
  /** Has a home's surroundings read soon, and then its price and the buyer's read of the listing. */
  _liEnqueue(propertyId: string, listingType?: string, listingId?: string): void;
}
export const surroundings: Service<Surroundings> = service('the surroundings of homes');
