import { US_STATES } from '#insight/maps/shared/us-states.ts';
import type { CardField } from '#book/records/shared/card-field.ts';

/** What the details card of a company shows and edits by itself, in this order. */
export const COMPANY_CORE_FIELDS: readonly CardField[] = [
  { key: 'companyName', label: 'Name', or: ['name'] },
  { key: 'companyUrl', label: 'Website', format: 'url', or: ['url', 'website'] },
  { key: 'companyPhone', label: 'Phone', format: 'phoneUS', or: ['phone'] },
  { key: 'companyEmployees', label: 'Employees', format: 'integer', or: ['employees'] },
  { key: 'companyIndustry', label: 'Industry', or: ['industry'] },
  { key: 'companyRevenue', label: 'Revenue', format: 'currency', or: ['revenue'] },
  { key: 'companyLinkedinUrl', label: 'LinkedIn', format: 'linkedinUrl', or: ['linkedinUrl', 'linkedIn'] },
  { key: 'companyAddress', label: 'Address', or: ['address', 'street'] },
  { key: 'companyCity', label: 'City', or: ['city'] },
  { key: 'companyState', label: 'State', type: 'select', options: Object.values(US_STATES), or: ['state'] },
  { key: 'companyZip', label: 'ZIP', or: ['zip', 'postalCode'] },
  { key: 'companyCountry', label: 'Country', or: ['country'] },
  { key: 'companyDescription', label: 'Description', type: 'textarea', or: ['description'] },
];

/** Fields that the card shows under another name, or that the app keeps for itself. */
const skipped: ReadonlySet<string> = new Set([
  'id',
  'cardId',
  'companyId',
  'companyCardId',
  'company_id',
  'company_card_id',
  'cardName',
  'name',
  'nam',
  'url',
  'domain',
  'website',
  'description',
  'createdAt',
  'updatedAt',
  'lastEmailed',
  'lastActivityAt',
  'lastInAt',
  'count',
  'emailed',
  'source',
  'rowType',
  'row_type',
  'revenue',
  'employees',
  'industry',
  'phone',
  'address',
  'city',
  'state',
  'zip',
  'country',
  'location',
  'tech_stack',
  'techStack',
  'linkedin',
  'linkedinUrl',
  'linkedIn',
  'icpGrade',
  'icpScore',
  'icpAnalysis',
  'icpAnalyzedAt',
  'ownerInstallId',
  'sharedFrom',
  'sharedAt',
  'parentCompanyId',
  'type',
  'entityType',
  'sourceUrl',
]);

/** Whether a key names a field that an import or a user added to companies; the user's own may be a `company_number`. */
export function isExtraKey(key: string, isRegistered = false): boolean {
  return key !== '' && !key.startsWith('_') && (isRegistered || !key.startsWith('company')) && !skipped.has(key);
}
