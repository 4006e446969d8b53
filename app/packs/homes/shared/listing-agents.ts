import { route, type Route } from '#core/shared/route.ts';

/** The agent whose sign stands before a home; all empty when the listing names none. */
export type ListingAgent = Record<'id' | 'name' | 'email' | 'phone' | 'firm', string>;

/** An agent whose listings the user books as their own. */
export type ManagedAgent = Record<'id' | 'email' | 'name', string>;

/** Whether a listing is the user's to book, and why: nobody is named on it, they are, or somebody they manage is. */
export interface OwnListing {
  mine: boolean;
  why: 'you' | 'managed' | 'unassigned' | 'other';
  agent: ListingAgent;
  managedAs?: ManagedAgent;
}

/** With `on`, each listing that names this agent is booked from here under the agent's name. */
export const manageAgent: Route<{ contactId?: string; name?: string; email?: string; on: boolean }, { ok: true; managed: ManagedAgent[] }> =
  route('POST', '/api/listing/manage-agent');
