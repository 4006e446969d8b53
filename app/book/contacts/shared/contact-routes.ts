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

interface Whose {
  email: string;
  contactId?: string;
}
/**
 * Sets where outreach to a person stands, and has the effects of that: queued mails are held or cancelled. Who opted
 * out stays so unless `liftOptOut` says that the user meant just that.
 */
export const updateStatus: Route<
  Whose & { status: string; liftOptOut?: boolean },
  { ok: true; updated: number; cancelled: number; staysOptedOut?: true }
> = route('POST', '/api/update-status');
/** A booked call ends the sequences of everybody at the account. */
export const updateCallBooked: Route<Whose & { callBooked: 'yes' | '' }, { ok: true }> = route('POST', '/api/update-call-booked');
/** Writes onto each contact the sequence whose mails are waiting for them. */
export const migrateSequences: Route<object, { ok: true; contacts: number; updated: number }> = route('POST', '/api/migrate-sequences');
