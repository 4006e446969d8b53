import type { Refused } from '#core/shared/route.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Company } from './company.ts';
import type { Filled } from './enrich.ts';

export type Match =
  | { ok: true; matched: false; fields: Filled }
  | { ok: true; matched: true; fields: Filled; orgName: string; raw: { [fact: string]: string | number } };
export type PersonMatch =
  | { ok: true; matched: false; fields: Partial<Contact> }
  | { ok: true; matched: true; fields: Partial<Contact>; personName: string; raw: { [fact: string]: string } };

export interface FoundPerson {
  apolloId: string;
  first_name: string;
  last_name: string;
  name: string;
  /** The surname is hidden until the person is revealed, which costs a credit: the first name is no full name. */
  partial: boolean;
  title: string;
  linkedin_url: string;
  city: string;
  state: string;
  email_status: string;
}
export interface FoundCompany {
  name: string;
  domain: string;
  employees: number | null;
  annual_revenue: number | null;
  industry: string;
  city: string;
  state: string;
  country: string;
  linkedin_url: string;
  website_url: string;
}
export interface Pagination {
  page?: number;
  per_page?: number;
  total_entries?: number;
  total_pages?: number;
}

export interface PeopleOptions {
  /** Empty for people anywhere; without it they are searched in the company's country. */
  locations?: readonly string[];
  seniorities?: readonly string[];
}
export interface CompanyCriteria {
  name?: string;
  keywords?: readonly string[];
  locations?: readonly string[];
  minEmployees?: number;
  maxEmployees?: number;
  minRevenue?: number;
  maxRevenue?: number;
  page?: number;
  perPage?: number;
}
export type Revealed =
  | { ok: true; matched: false }
  | ({ ok: true; matched: true } & Record<
      'firstName' | 'lastName' | 'name' | 'title' | 'email' | 'linkedin' | 'city' | 'state' | 'orgName',
      string
    >);

/** An outside database of companies and people, asked with the user's own key. */
export interface EnrichProvider {
  key: string;
  /** What screens call it. */
  label: string;
  enrichCompany(company: Partial<Company>): Promise<Match | Refused>;
  enrichContact(contact: Partial<Contact>, company?: Partial<Company> | null): Promise<PersonMatch | Refused>;
  findPeople(
    company: Partial<Company>,
    titles?: readonly string[],
    page?: number,
    perPage?: number,
    options?: PeopleOptions,
  ): Promise<{ ok: true; people: FoundPerson[]; locations: string[]; pagination: Pagination } | Refused>;
  /** Costs a credit. */
  revealPerson(apolloId: string): Promise<Revealed | Refused>;
  searchCompanies(criteria: CompanyCriteria): Promise<{ ok: true; companies: FoundCompany[]; pagination: Pagination } | Refused>;
}
