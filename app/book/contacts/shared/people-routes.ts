import { route, type Route } from '#core/shared/route.ts';
import type { LinkEntry } from '#book/records/shared/link-routes.ts';
import type { Contact } from './contact.ts';

/** A person of an account. */
export interface Member extends Omit<LinkEntry, 'record'> {
  record: Contact;
}
export interface Account {
  companyId?: string;
  /** Finds people who name the account and carry no id of one. */
  name?: string;
  url?: string;
}
/** The people of an account; `contacts` is the same list. */
export const companyContacts: Route<Account, { ok: true; links: Member[]; contacts: Member[] }> = route('GET', '/api/company-contacts');

export interface Moved {
  ok: true;
  company: { id: string; name: string };
  notesMoved: number;
}
/** Files a person, and the notes about them, under another account. */
export const moveContact: Route<{ contactId: string; toCompanyId: string }, Moved> = route('POST', '/api/contact-move');
/** An empty `contactId` leaves the account without a primary contact. */
export const primaryContact: Route<{ companyId: string; contactId: string }, { ok: true }> = route('POST', '/api/company-primary-contact');
