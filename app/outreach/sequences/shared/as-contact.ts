import type { Contact } from '#book/contacts/shared/contact.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import type { Lead } from '#book/leads/shared/lead.ts';

/** A lead as the mails of a sequence know them. */
export function asContact(lead: Lead): Contact {
  const { id, name = '', email = '', company = '', companyId = '', jobTitle = '', status = '' } = lead;
  return {
    id,
    name,
    firstName: lead.firstName || firstNameOf(name),
    lastName: lead.lastName || splitName(name).last,
    email,
    company,
    companyId,
    jobTitle,
    status,
  };
}
