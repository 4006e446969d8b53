import { hasOptedOut } from '#book/contacts/shared/contact-status.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { nameIndex } from '#book/search/server/door.ts';
import type { App } from '#core/server/app.ts';
import type { Store } from '#core/server/store.ts';
import { _doNotContact } from '../shared/do-not-contact.ts';

/** Whom a queued message goes to: a contact, or somebody who registered for an event and is no contact yet. */
export function personOf({ get }: Pick<Store, 'get'>, id: string): Contact | null {
  return get('contact', id) ?? asContact(get('lead', id));
}

function asContact(lead: Lead | null): Contact | null {
  if (!lead) return null;
  const { id, name = '', email = '', company = '', companyId = '', jobTitle = '', status = '' } = lead;
  const [first = '', ...rest] = name.trim().split(/\s+/);
  return {
    id,
    name,
    firstName: lead.firstName || first,
    lastName: lead.lastName || rest.join(' '),
    email,
    company,
    companyId,
    jobTitle,
    status,
  };
}

/** The other people on file with a person's address: often the same person once more. */
export async function sharingAddress({ store, use }: App, { id, email = '' }: Contact): Promise<(Contact | Lead)[]> {
  const known = email.trim() ? (await use(nameIndex)()).withAddress(email) : [];
  return known.flatMap((one) => (one.type !== 'company' && one.id !== id && store.get(one.type, one.id)) || []);
}

/**
 * Why nothing may go to an address by itself; empty when it may. Somebody who is not on file as a person can have unsubscribed
 * from a mail too, and an address is dead while the last mail to it came back.
 */
export async function whyNoMail({ store, use }: App, email: string): Promise<string> {
  const [known, sends] = [(await use(nameIndex)()).withAddress(email), await store.find('email_track', { toKey: email })];
  if (known.some(({ type, id }) => _doNotContact(store.get(type, id))) || sends.some(({ unsubscribedAt }) => unsubscribedAt))
    return 'opted out of email';
  const last = sends.toSorted((a, b) => String(b.sentAt ?? '').localeCompare(String(a.sentAt ?? '')))[0];
  return last?.bounced ? 'their email came back' : '';
}

/** Whether a person must never be mailed, by their own record or by another with their address. */
export async function isBarred(app: App, person: Contact): Promise<boolean> {
  return _doNotContact(person) || (await sharingAddress(app, person)).some(hasOptedOut);
}
