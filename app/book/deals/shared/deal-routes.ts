import { route, type Route } from '#core/shared/route.ts';
import type { Opportunity } from './opportunity.ts';

const path = '/api/opportunities';

/** What a list of deals shows, for every deal of a `mode`; `all` sends them whole, and so does `contactId` for one person's. */
export const dealList: Route<{ all?: string; contactId?: string; mode?: string }, { ok: true; opps: Opportunity[] }> = route('GET', path);

export type DealFields = Partial<Omit<Opportunity, 'id'>>;

/** What the offer of products after a win needs to know. */
export interface Win {
  companyId: string;
  companyName: string;
  oppId: string;
  oppName: string;
}
/** Where a deal stood, since when and how it came there: sent as its changes, they take it back as if it had never left. */
export type Standing = Pick<Opportunity, 'stage' | 'stageEnteredAt' | 'stageHistory'>;
/** `was` comes with a move that can be taken back, and `locked` with the refusal to move a closed deal. */
export type Updated =
  | ({ ok: true; opp: Opportunity; was?: Standing; closedWon?: true } & Partial<Win>)
  | { ok: false; error: string; locked?: true };

// One address takes these; `action` tells them apart.
export const createDeal: Route<{ action: 'create'; opp: DealFields }, { ok: true; id: string; opp: Opportunity }> = route('POST', path);
/** Changes only the fields sent. Whoever takes back a move names the stage it led to in `from`: a deal that was moved on since stays. */
export const updateDeal: Route<{ action: 'update'; oppId: string; updates: DealFields; from?: string | undefined }, Updated> = route(
  'POST',
  path,
);
export const deleteDeal: Route<{ action: 'delete'; oppId: string }, { ok: true }> = route('POST', path);
/** The deal stays won; its yearly revenue counts no more from `endDate`, a day, and its renewal is closed. */
export const endContract: Route<{ action: 'cancel-contract'; oppId: string; endDate: string }, { ok: true; renewalClosed: boolean }> =
  route('POST', path);

/** Gives the product of that name, which is added to the catalog when it is new. */
export const addProduct: Route<{ name: string }, { ok: true; product: { id: string; name: string } }> = route('POST', '/api/products');
export interface Bought {
  productId: string;
  name: string;
}
/** Records that an account owns products, which makes it a customer. */
export const addOwnership: Route<Win & { add: Bought[] }, { ok: true }> = route('POST', '/api/ownership');
/** `cancel` is the id of an entry of the account's `ownedProducts`. */
export const cancelOwnership: Route<{ companyId: string; cancel: string }, { ok: true }> = route('POST', '/api/ownership');

export interface DealPerson {
  contactId: string;
  name: string;
  title: string;
  company: string;
  email: string;
  photo?: string;
  main?: boolean;
  /** Has left, or asked for no mail. */
  noMail?: true;
  /** Is on file at another account than the deal. */
  elsewhere?: true;
}
export interface DealPeople {
  ok: true;
  people: DealPerson[];
  /** Whom the deal names as its contact, with their address, while they are not on file. */
  named?: Pick<DealPerson, 'name' | 'email'>;
  /** The deal's engagement score counts these people, and not everyone on the account. */
  set: boolean;
}
export const dealPeople: Route<{ id: string }, DealPeople> = route('GET', '/api/deal-people');
/** Contacts who could be added to the deal, those of its account first. */
export const findDealPeople: Route<{ id: string; q: string }, { ok: true; found: DealPerson[] }> = route('GET', '/api/deal-people');
export type PeopleFields = Required<Pick<Opportunity, 'people' | 'contactId' | 'contactName' | 'contactEmail'>>;
/** Takes the whole new list. Without a `main` among them, the first is the main person, unless the deal names another. */
export const saveDealPeople: Route<{ id: string; people: Pick<DealPerson, 'contactId' | 'main'>[] }, DealPeople & { deal: PeopleFields }> =
  route('POST', '/api/deal-people');
