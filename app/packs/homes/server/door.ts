import { service, type Service } from '#core/server/feature.ts';
import type { Buyer } from './buyers.ts';
import type { Listings } from './listings.ts';

export { contactIndex, type ContactIndex } from './contact-index.ts';
export type { AboutInfo, CarriedType, FoundListing, Listings } from './listings.ts';

export interface Buyers {
  /** The people on a search, a Rudi Zadu or a showing day. */
  _bzBuyers(recordId: string): Buyer[];
}
export const buyers: Service<Buyers> = service('the buyers on a record');

/** Which records are listings, and whose they are. */
export const listings: Service<Listings> = service('listings');

export interface PersonKeys {
  /** The key in somebody's own links, under which their answers come back: of a contact's id, or of `agent|` and an address. */
  _zevirPersonKey(id: string): string;
}
export const personKeys: Service<PersonKeys> = service('the keys of people in links');
