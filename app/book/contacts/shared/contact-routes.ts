import { route, type Route } from '#core/shared/route.ts';
import type { Contact } from './contact.ts';

export interface ContactChange {
  contactId?: string;
  /** Finds the person for callers that have no id. */
  email?: string;
  /** Fields with their new values; others stay as they are. */
  updates: { readonly [field: string]: unknown };
}
export const updateContact: Route<ContactChange, { ok: true }> = route('POST', '/api/update-contact');
export const contactById: Route<{ contactId: string }, { ok: true; contact?: Contact }> = route('GET', '/api/contact-by-id');
/** Sets where outreach to a person stands, and has the effects of that: queued mails are held or cancelled. */
export const updateStatus: Route<{ email: string; status: string; contactId?: string }, { ok: true; updated: number; cancelled: number }> =
  route('POST', '/api/update-status');
