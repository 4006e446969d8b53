import type { CardField } from '#book/records/shared/card-field.ts';

/** What the details card of a contact shows and edits by itself, in this order. */
export const CONTACT_CORE_FIELDS: readonly CardField[] = [
  { key: 'firstName', label: 'First name' },
  { key: 'lastName', label: 'Last name' },
  { key: 'email', label: 'Email' },
  { key: 'jobTitle', label: 'Job title', or: ['title'] },
  { key: 'company', label: 'Company' },
  { key: 'phone', label: 'Phone', format: 'phoneUS' },
  { key: 'mobile', label: 'Mobile', format: 'phoneUS' },
  { key: 'workPhone', label: 'Work phone', format: 'phoneUS' },
  { key: 'directPhone', label: 'Direct line', format: 'phoneUS' },
  { key: 'altEmail', label: 'Second email' },
  { key: 'linkedinProfile', label: 'LinkedIn', format: 'linkedinUrl', or: ['linkedIn', 'linkedin_url', 'linkedinUrl'] },
  { key: 'url', label: 'Website', format: 'url' },
  { key: 'personCity', label: 'City', or: ['city'] },
  { key: 'personState', label: 'State', or: ['state'] },
];
