import { companyFields } from '#book/companies/shared/company.ts';
import { contactFields } from '#book/contacts/shared/contact.ts';
import { opportunityFields } from '#book/deals/shared/opportunity.ts';
import { productFields } from '#book/deals/shared/product.ts';
import { leadFields } from '#book/leads/shared/lead.ts';
import { scheduledEmailFields } from '#outreach/sequences/shared/scheduled-email.ts';

/** Per list of records, the fields that its columns show by default. */
export const CANONICAL_FIELDS_BY_TYPE: { readonly [type: string]: readonly string[] } = {
  company: companyFields,
  contact: contactFields,
  opportunity: opportunityFields,
  lead: leadFields,
  product: productFields,
  scheduled_email: scheduledEmailFields,
  /** Companies joined with the audits of their pages. */
  audit_candidate: ['name', 'url', 'industry', 'revenue', 'employees', 'city', 'state', 'createdAt'],
};
