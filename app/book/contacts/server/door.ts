import { service, type Service } from '#core/server/feature.ts';
import type { LargeMap } from '#core/server/large-map.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Contact, EmailCandidate } from '../shared/contact.ts';
import type { MasterLogRow } from '../shared/master-log.ts';
import type { Account, Member } from '../shared/people-routes.ts';

export { contactAt } from './at-address.ts';

export interface MasterLog {
  /** The contacts as rows of the master log, from the store or, for a book never imported into it, from the spreadsheet. */
  readMasterlog(): Promise<MasterLogRow[]>;
}
export const masterLog: Service<MasterLog> = service('contact master log');

export interface People {
  /** The people of an account, in the order in which they were added. */
  of(account: Account): Promise<Member[]>;
  /** Brings along what goes with a person who was filed under another account, or none; gives the number of their notes. */
  follow(contactId: string, from: string, to: string): Promise<number>;
  /** The people of any record: an account's and a partner's own, a contact alone, and of all others whom they name or are linked to. */
  around(type: string, record: AnyRecord): Promise<Contact[]>;
}
export const people: Service<People> = service('the people of accounts');

export interface AccountDomain {
  /** Empty when nothing tells it. */
  domain: string;
  source: 'hint' | 'url' | 'siblings' | '';
}

/** What address a person probably has, told by their name and their account. */
export interface AddressGuesses {
  /** One address for each way of writing them at the domain; the way named by `orderFirst` comes first. */
  _buildEmailCandidates(first: string | undefined, last: string | undefined, domain: string, orderFirst?: string): EmailCandidate[];
  /** The domain and the way of writing addresses that most of these people share. */
  _inferAccountEmailProfile(contacts: readonly Partial<Contact>[]): { domain: string; convention: string };
  _resolveAcctDomain(given: {
    hint?: string;
    urlHint?: string;
    companyId?: string | undefined;
    contacts?: readonly Partial<Contact>[];
  }): Promise<AccountDomain>;
}
export const addressGuesses: Service<AddressGuesses> = service('address guesses');

/** Contacts and accounts, whole or as light rows. */
export interface Book {
  contacts: readonly { readonly id: string }[];
  companies: readonly { readonly id: string }[];
}
interface Orphan {
  contactId: string;
  name: string;
  email: string;
}
export interface Match extends Orphan {
  companyId: string;
  companyName: string;
  how: 'name' | 'name+domain' | 'domain';
}
export interface OrphanRun {
  /** How many contacts are on no account. */
  orphans: number;
  matches: Match[];
  unmatched: (Orphan & { company: string; why: string })[];
  /** How many contacts each account would get, by its name. */
  byCompany: Map<string, number>;
}

/** Contacts that are on no account. Without a `book`, the one on file is read; all of it goes in steps. */
export interface Orphans {
  /** Finds the account of each and writes nothing. */
  matchOrphans(book?: Book): Promise<OrphanRun>;
  /** A run in words, with at most `limit` people in each list. */
  describe(run: OrphanRun, limit?: number): string;
  /** Gives the number of contacts that were linked. */
  applyMatches(matches: readonly Match[], options?: { by?: string }): Promise<number>;
  /** How many people each account has, by its id; those who only name it count too. */
  contactCounts(book?: Book): Promise<LargeMap<number>>;
}
export const orphans: Service<Orphans> = service('contacts without an account');
