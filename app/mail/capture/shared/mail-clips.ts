import { route, type Route } from '#core/shared/route.ts';
import type { StreetAddress } from './street-address.ts';

export interface ContactMatch {
  id: string;
  name: string;
  /** The given address is the contact's own. */
  via?: 'email';
}
/** The contacts of an address, the best match first. */
export const contactLookup: Route<{ email: string }, { ok: true; matches: ContactMatch[] }> = route('GET', '/api/contact-lookup');

export interface PhoneToAdd {
  entityType: 'contact' | 'company';
  entityId: string;
  phone: string;
}
/** Adds a number beside those that a record has; `phone` is what its field says now. */
export const addPhone: Route<PhoneToAdd, { ok: true; already?: true; phone: string }> = route('POST', '/api/entity/phone-add');

/** The bytes of a picture on the web, in base64. */
export const fetchPicture: Route<{ url: string }, { ok: true; data: string; mime: string }> = route('POST', '/api/fetch-image-b64');

export interface LeadFields {
  name: string;
  email: string;
  company: string;
  title: string;
  phone: string;
  notes: string;
}
export interface LeadDraft extends LeadFields {
  ok: true;
  existingLead?: { id: string; name: string };
  existingContact?: { id: string; name: string };
}
/** What a message's envelope and a passage of it tell of its sender. */
export const leadFromMail: Route<{ text: string; fromEmail: string; fromName: string; subject: string; at: string }, LeadDraft> = route(
  'POST',
  '/api/lead/from-email',
);
export interface LeadFound extends Partial<Pick<LeadFields, 'name' | 'company' | 'title' | 'phone'>> {
  /** What the passage asks for or offers, in a few words. */
  intent?: string;
}
/** The same passage, read by an AI. */
export const readLead: Route<{ text: string }, { ok: true; found: LeadFound }> = route('POST', '/api/lead/extract');
/** Makes a lead, adds to one, or notes it all on a contact. */
export const saveLead: Route<
  LeadFields & { source: 'email'; appendToLeadId?: string; noteOnContactId?: string },
  { ok: true; id?: string; appended?: true; notedOnContact?: true }
> = route('POST', '/api/lead/save');

export interface PlaceMatch {
  type: string;
  id: string;
  name: string;
}
/** Reads a text as a street address, and finds the records of these types at it. */
export const resolvePlace: Route<{ text: string; types: string[] }, { ok: true; addr: StreetAddress; matches: PlaceMatch[] }> = route(
  'POST',
  '/api/places/resolve',
);
