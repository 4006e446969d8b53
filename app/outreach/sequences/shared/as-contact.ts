import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Lead } from '#book/leads/shared/lead.ts';

/** A lead as the mails of a sequence know them. */
export function asContact(lead: Lead): Contact {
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
