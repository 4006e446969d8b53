import { service, type Service } from '#core/server/feature.ts';
import type { AccountPartner } from '../shared/account-partners.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import type { Company } from '../shared/company.ts';
import type { EnrichProvider } from '../shared/enrich-provider.ts';
import type { PartnersAsked } from './account-partners.ts';
import type { Joined } from '../shared/joined.ts';

export {
  type Account,
  accountIdOf,
  accountWith,
  dealsAt,
  isLeftBehind,
  isLostNote,
  meantType,
  offPartner,
  peopleAt,
  worksAt,
} from './account.ts';
export { type PartnerIndex, partnerIndex } from './partner-index.ts';

/** Per table, how many of its rows name a company. */
export type Evidence = { readonly [table: string]: ReadonlyMap<string, number> };

/** A company's mail goes to its twin on the other side of the wall between work and life. */
export interface Split {
  /** Every id that the company is known by. */
  from: ReadonlySet<string>;
  /** The side whose mail moves. */
  side: 'work' | 'life';
  sideOf(account: string): 'work' | 'life' | '';
  /** The mailbox of a message that does not say; empty when it can't be known. */
  accountOf(message: AnyRecord, direction: 'in' | 'out'): string;
}

export interface Hierarchy {
  /** The company with this id, or the one that was known by it before. */
  _hierFind(companyId: string): Company | null;
  /** Whether a company is another or stands anywhere below it. */
  isDescendant(maybeChildId: string, ancestorId: string): boolean;
  /** The parent of a company once another was merged into it, such that no company stands above itself. */
  parentAfterMerge(keeper: Company, merged: Company): string | undefined;
}

/** Finds accounts by their name, whatever its legal form, and by the domain of their website. The first one on file counts. */
export interface CompanyIndex {
  named(name: string): string | undefined;
  /** Nothing where two accounts go by the name. */
  onlyNamed(name: string): string | undefined;
  /** By a website or a mail domain. */
  at(domain: string): string | undefined;
  /** All that go by a name, or have a website, as they are on file. */
  allNamed(name: string): string[];
  allAt(domain: string): string[];
  /** Makes `named` and `at` find an account that was made since. */
  add(company: Fields & { id: string }): void;
  /** Every name and every website, in the form in which they are compared. */
  names(): readonly string[];
  sites(): readonly string[];
}

export interface Companies extends Hierarchy {
  /** The accounts that are on file now. */
  index(): Promise<CompanyIndex>;
  /** Joins those that only name an account to it, where one alone goes by that name; all of them, or some. Gives their number. */
  joinNamed(type: Joined, ids?: readonly string[]): Promise<number>;
  /** Joins all people and deals that go by one of these names of accounts. */
  joinNaming(names: readonly string[]): Promise<void>;
  /** Moves those whose company was typed anew to the account of that name; an emptied name takes them off theirs. */
  moveToNamed(type: Joined, ids: readonly string[]): Promise<void>;
  /** What hangs off each company; counted at most every 15 seconds. */
  _sigMaps(): Promise<Evidence>;
  /** Gives a function that tells the company of any contact, for a pass over many. */
  contactCompany(): (contact: Contact) => string | null;
}
export const companies: Service<Companies> = service('companies');

export interface CompanyPages {
  /** A web page as plain text of at most `cap` characters, its title and description first; empty when it can't be read. */
  grab(pageUrl: string, cap: number): Promise<string>;
}
export const companyPages: Service<CompanyPages> = service('the pages of companies');

export interface Enrichment {
  /** The database that the user has a key for. */
  enrichProvider(): EnrichProvider | undefined;
  /** A company by its id, or by another id that it has or had. */
  _apolloCo(reference: string): Promise<Company | null>;
}
export const enrichment: Service<Enrichment> = service('enrichment from outside');

export const _acctPartners: Service<{ forAccount(cid: string, options?: PartnersAsked): Promise<AccountPartner[]> }> =
  service('the partners on accounts');
