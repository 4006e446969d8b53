import { route, type Route } from '#core/shared/route.ts';
import type { EmailCandidate } from './contact.ts';

export type Deliverable = 'unknown' | 'bounced';

/** One of the three is given. */
export interface AddressChange {
  contactId: string;
  address: string;
  add?: boolean;
  /** The address becomes the person's `email`; the one before stays on file. */
  makePrimary?: boolean;
  /** An `email` that bounced gives way to the next address that didn't. */
  deliverable?: Deliverable;
}
export const contactAddress: Route<AddressChange, { ok: true }> = route('POST', '/api/contact-email-status');

export interface Suggested {
  ok: true;
  /** The likeliest first. */
  candidates: EmailCandidate[];
  domain: string;
}
/** The addresses a person would have by the way their account writes them; `store` puts them on file. */
export const suggestAddresses: Route<{ contactId: string; store?: boolean }, Suggested> = route('POST', '/api/contact-suggest-emails');
