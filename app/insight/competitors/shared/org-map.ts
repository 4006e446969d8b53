import { route, type Route } from '#core/shared/route.ts';

/** The roles in a purchase. */
export const seats = ['Economic buyer', 'Decision maker', 'Champion', 'Technical evaluator', 'User', 'Procurement', 'Legal'] as const;

/** Somebody whom a research found, and who is no contact yet. */
export interface FoundPerson {
  name: string;
  title: string;
  role: string;
  /** Set while the people search has not revealed them. */
  apolloId?: string;
}

/** What research found. It is kept on the account, so that it is there for the next deal. */
export interface Findings {
  at: string;
  /** The seat of each contact, by id. */
  roles: { [contactId: string]: string };
  people: FoundPerson[];
  /** Whom the people search's findings turned out to be: contacts by its ids. Its lists go on hiding their surnames. */
  revealed?: { [apolloId: string]: string };
  /** The seats that this kind of purchase needs. */
  needed: string[];
}
declare module '#book/companies/shared/company.ts' {
  interface Company {
    orgMap?: Findings;
  }
}
declare module '#book/deals/shared/opportunity.ts' {
  interface Opportunity {
    /** Only on a deal whose account is not on file. */
    orgMap?: Findings;
  }
}

export interface MappedContact {
  id: string;
  name: string;
  title: string;
  photo: string;
  role: string;
  onDeal: boolean;
}
export interface OrgMap {
  ok: true;
  companyName: string;
  contacts: MappedContact[];
  found: FoundPerson[];
  needed: string[];
  researchedAt: string;
}
/** An account, or a deal as a view of its account. */
export interface MapOf {
  type: string;
  id: string;
}
export const orgMap: Route<MapOf, OrgMap> = route('GET', '/api/org/map');

export interface Mapped {
  ok: true;
  webStatus: 'off' | 'used' | 'failed' | 'unavailable';
  note?: string;
  /** Of the people search: `off` where there is no account to search at, `missing` where it could not be asked. */
  enrichStatus: 'ran' | 'off' | 'missing';
  enrichNote?: string;
  enrichFound: number;
  enrichLabel: string;
  /** How many contacts got a seat, how many new people were named, and how many seats nobody holds. */
  filled: number;
  named: number;
  seats: number;
}
export const researchOrg: Route<MapOf & { web: boolean }, Mapped> = route('POST', '/api/org/research');

export interface NewMember {
  name: string;
  jobTitle?: string;
  role?: string;
  apolloId?: string;
}
/** Makes a found person a contact of the account; on a deal's map, one of the deal's people too. */
export const addToOrg: Route<MapOf & NewMember, { ok: true; name: string; existed: boolean; revealed: boolean; email: string }> = route(
  'POST',
  '/api/org/add',
);
export const setDealMember: Route<{ oppId: string; contactId: string; on: boolean }, { ok: true }> = route('POST', '/api/org/deal-member');
