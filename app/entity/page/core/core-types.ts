import { _recKey, _rowVal } from '#records/shared/cell-value.ts';
import type { Fields } from '#records/shared/first-text.ts';

/** A field that a built-in type's card shows by itself. */
export interface CoreField {
  key: string;
  label: string;
  type?: string;
  /** Other keys under which older records hold it. */
  or?: readonly string[];
}

const CORE: { readonly [type: string]: { readonly label: string; readonly fields: readonly CoreField[] } } = {
  company: {
    label: 'Company',
    fields: [
      { key: 'companyUrl', label: 'Website', type: 'url', or: ['url', 'website'] },
      { key: 'companyPhone', label: 'Phone', type: 'phone', or: ['phone'] },
      { key: 'companyIndustry', label: 'Industry', or: ['industry'] },
      { key: 'companyEmployees', label: 'Employees', type: 'number', or: ['employees'] },
      { key: 'companyRevenue', label: 'Revenue', type: 'currency', or: ['revenue'] },
      { key: 'accountTeam', label: 'Account team' },
      { key: 'accountOwner', label: 'Owner' },
      { key: 'companyLinkedinUrl', label: 'LinkedIn', type: 'url', or: ['linkedinUrl', 'linkedIn'] },
      { key: 'companyAddress', label: 'Address', or: ['address', 'street'] },
      { key: 'companyCity', label: 'City', or: ['city'] },
      { key: 'companyState', label: 'State', or: ['state'] },
      { key: 'companyZip', label: 'ZIP', or: ['zip'] },
      { key: 'companyCountry', label: 'Country', or: ['country'] },
      { key: 'source', label: 'Source' },
      { key: 'companyDescription', label: 'About', or: ['description'] },
    ],
  },
  contact: {
    label: 'Contact',
    fields: [
      { key: 'email', label: 'Email', type: 'email' },
      { key: 'altEmail', label: 'Second email', type: 'email' },
      { key: 'phone', label: 'Phone', type: 'phone' },
      { key: 'mobile', label: 'Mobile', type: 'phone' },
      { key: 'workPhone', label: 'Work phone', type: 'phone' },
      { key: 'directPhone', label: 'Direct line', type: 'phone' },
      { key: 'jobTitle', label: 'Job title', or: ['title'] },
      { key: 'company', label: 'Company' },
      { key: 'linkedIn', label: 'LinkedIn', type: 'url' },
      { key: 'personCity', label: 'City', or: ['city'] },
      { key: 'personState', label: 'State', or: ['state'] },
      { key: 'source', label: 'Source' },
    ],
  },
  opportunity: {
    label: 'Opportunity',
    fields: [
      { key: 'company', label: 'Company' },
      { key: 'contactName', label: 'Contact' },
      { key: 'contactEmail', label: 'Email', type: 'email' },
      { key: 'amount', label: 'Amount', type: 'currency' },
      { key: 'stage', label: 'Stage' },
      { key: 'closeDate', label: 'Close date', type: 'date' },
      { key: 'nextStep', label: 'Next step' },
      { key: 'nextStepDate', label: 'Next step due', type: 'date' },
      { key: 'product', label: 'Product' },
      { key: 'owner', label: 'Owner' },
      { key: 'businessType', label: 'Business' },
      { key: 'source', label: 'Source' },
    ],
  },
};

export function isCoreType(type: string): boolean {
  return Object.hasOwn(CORE, type);
}

export function coreLabel(type: string): string {
  return isCoreType(type) ? CORE[type]!.label : '';
}

export function coreFields(type: string): readonly CoreField[] {
  return isCoreType(type) ? CORE[type]!.fields : [];
}

/** Every key that a core field may stand under, in lower case. */
export function coreKeys(type: string): ReadonlySet<string> {
  return new Set(coreFields(type).flatMap(({ key, or = [] }) => [key, ...or]).map((key) => key.toLowerCase()));
}

/** A core field's value, wherever the record holds it. */
export function coreValue(record: Fields, { key, or = [] }: CoreField): unknown {
  const found = [key, ...or].map((one) => _rowVal(record, _recKey(record, one) ?? one));
  return found.find((value) => value !== undefined && value !== null && value !== '');
}
