import type { EmailCandidate } from '#contacts/shared/contact.ts';
import { route, type Route } from '#core/shared/route.ts';

/** The addresses that a contact may have at its account, the likeliest first; with `store` they are kept on the contact. */
export const suggestEmails: Route<{ contactId: string; store?: boolean }, { ok: true; candidates: EmailCandidate[] }> = route('POST', '/api/contact-suggest-emails');
