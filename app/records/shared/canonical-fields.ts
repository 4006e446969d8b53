import { companyFields } from '#companies/shared/company.ts';
import { contactFields } from '#contacts/shared/contact.ts';
import { opportunityFields } from '#deals/shared/opportunity.ts';
import { productFields } from '#deals/shared/product.ts';
import { leadFields } from '#leads/shared/lead.ts';
import { scheduledEmailFields } from '#sequences/shared/scheduled-email.ts';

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
