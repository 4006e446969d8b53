import { route, type Route } from '#core/shared/route.ts';
import type { Contact } from './contact.ts';

export interface ContactSearch {
  /** Parts of a name, an address or a company's name, or a phone number; empty for all. */
  q?: string;
  /** From 1. */
  page?: number;
  pageSize?: number;
  state?: string;
  sort?: string;
  /** 1 adds the people of partners. */
  includePartner?: number;
  /** 1 leaves out whoever has no email address. */
  withEmail?: number;
  /** Leaves out the people of the other side's accounts. */
  mode?: string;
  /** The company or partner whose people come before all others. */
  account?: string | undefined;
}

/** Those whose name answers best come first, equal ones in the order of their names. */
export const contactSearch: Route<ContactSearch, { contacts: Contact[] }> = route('GET', '/api/allcontacts');
