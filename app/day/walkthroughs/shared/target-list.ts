import { route, type Route } from '#core/shared/route.ts';
import type { FoundPerson } from '#book/companies/shared/enrich-provider.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { countryNamed } from '#insight/maps/shared/countries.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import type { OfferedSequence } from './make-list.ts';

/** What the user last looked for, kept for the next time. */
export interface LastSearch {
  keywords: string;
  locations: string;
  /** The keys of the ticked sizes. */
  sizes: string[];
  revMin: string;
  revMax: string;
  titles: string;
  perCompany: number;
  want: number;
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    targetListIcp?: LastSearch;
  }
}

/** How much may be asked of the data provider at once; 0 is no limit, as with a key of one's own. */
export interface Limits {
  own: boolean;
  wizCompanies: number;
  wizPerCompany: number;
  wizPeopleCompanies: number;
}
export interface TargetSetup {
  provider: { ok: boolean; label: string };
  /** An AI can be asked. */
  ai: boolean;
  icp: { targetCustomer: string; industry: string; contacts: string; valueProp: string };
  last: LastSearch | null;
  sequences: OfferedSequence[];
  limits: Limits;
}

export interface TargetCompany {
  name: string;
  domain: string;
  industry: string;
  employees: number | null;
  revenue: number | null;
  city: string;
  state: string;
  country: string;
  linkedin: string;
  /** The company on file; empty for a new one. */
  existingId: string;
  existingName: string;
  /** Why an AI named it. */
  why?: string;
  /** The data provider that gave it. */
  from?: string;
}
export interface TargetPerson extends FoundPerson {
  /** On file already. */
  inCrm: boolean;
}
export interface PeopleGroup {
  company: string;
  domain: string;
  existingId: string;
  people: TargetPerson[];
  /** Why nobody was looked up; else empty. */
  error: string;
}

interface Criteria {
  /** Lists, or texts with commas. */
  keywords?: string | string[] | undefined;
  locations?: string | string[] | undefined;
  want?: number | undefined;
}
export interface CompanySearch extends Criteria {
  minEmployees?: number | undefined;
  maxEmployees?: number | undefined;
  minRevenue?: number | undefined;
  maxRevenue?: number | undefined;
  name?: string | undefined;
}
export interface FoundCompanies {
  ok: true;
  companies: TargetCompany[];
  /** How many pages were asked for, and whether the web was searched. */
  pages: number;
  searched?: boolean;
  provider: string;
  /** Why a later page did not come; else empty. */
  error: string;
}
const path = '/api/start/target-list';
export const targetSetup: Route<object, { ok: true } & TargetSetup> = route('GET', path);
export const searchTargets: Route<CompanySearch, FoundCompanies> = route('POST', `${path}/companies`);
/** `size` and `revenue` are in words. */
export const askForTargets: Route<Criteria & { size?: string | undefined; revenue?: string | undefined }, FoundCompanies> = route(
  'POST',
  `${path}/ai-companies`,
);
export const searchPeople: Route<
  {
    companies: Pick<TargetCompany, 'name' | 'domain' | 'existingId'>[];
    titles?: string | string[] | undefined;
    perCompany?: number | undefined;
  },
  { ok: true; groups: PeopleGroup[]; titles: string[]; perCompany: number; provider: string }
> = route('POST', `${path}/people`);

/** Somebody who was picked, with their company. */
export type PickedPerson = Pick<TargetPerson, 'apolloId' | 'first_name' | 'last_name' | 'title' | 'linkedin_url' | 'city' | 'state'> & {
  domain: string;
  company: string;
};
export interface TargetRun {
  listName?: string | undefined;
  description?: string | undefined;
  companies?: (Partial<TargetCompany> & { name: string })[] | undefined;
  people?: PickedPerson[] | undefined;
  /** Each person is revealed in full, which costs a credit. */
  reveal?: boolean | undefined;
  sequenceId?: string | undefined;
  remember?: LastSearch | null | undefined;
}
export type TargetPart = Part & { key: 'companies' | 'people' | 'list' | 'sequence' };
export interface TargetsSaved {
  ok: true;
  parts: TargetPart[];
  listId: string;
  companyIds: string[];
  contactIds: string[];
  newCompanyIds: string[];
}
export const saveTargetList: Route<TargetRun, TargetsSaved> = route('POST', `${path}/run`);

/** What people type with commas, semicolons or line breaks between, each once. */
export function cleanList(given: unknown, max = 10): string[] {
  const all = Array.isArray(given) ? given.map(String) : String(given ?? '').split(/[,;\n]/);
  return [...new Set(all.map((one) => one.trim()).filter(Boolean))].slice(0, max);
}

/** Whether a part names what the place before it lies in. */
function surrounds(part: string, before: string): boolean {
  const last = before.split(', ').at(-1)!;
  const [country, state, stateBefore] = [countryNamed(part), stateName(part), stateName(last)];
  if (countryNamed(last)) return false;
  if (country) return !stateBefore || country === 'US';
  const isTown = !stateBefore || stateBefore === state || `${last}, ${state}` === 'Washington, District of Columbia';
  return isTown && last === before && (state !== undefined || /^[a-z]{2}$/i.test(part));
}

/**
 * Places, typed in the same way. What a town lies in belongs to it: "Austin, TX" is not all of Texas, nor "Munich, Germany" all of
 * Germany. A semicolon or a line break always parts two places.
 */
export function placesIn(given: unknown): string[] {
  if (Array.isArray(given)) return cleanList(given);
  return cleanList(
    String(given ?? '')
      .split(/[;\n]/)
      .flatMap(placesInRow),
  );
}

function placesInRow(row: string): string[] {
  const places: string[] = [];
  for (const part of row.split(',').flatMap((one) => one.trim() || [])) {
    const before = places.at(-1);
    if (before && surrounds(part, before)) places[places.length - 1] = `${before}, ${stateName(part) ?? part}`;
    else places.push(part);
  }
  return places;
}
