import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { Store } from '#core/server/store.ts';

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
