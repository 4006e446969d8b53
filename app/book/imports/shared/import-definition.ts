import { heldUnder, type TypeDefinition } from '#book/records/shared/type-definition.ts';
import { leadDefinition } from '#book/records/shared/lead-definition.ts';

export interface ImportDefinition {
  /** The field that tells whether a row is on file already. */
  matchKey: string;
  fields: readonly string[];
}

export type BuiltIn = 'contact' | 'company' | 'lead' | 'opportunity' | 'product';

/** What a sheet can bring of the built-in types. */
export const UPLOAD_ENTITY_FIELDS: { readonly [Type in BuiltIn]: ImportDefinition } = {
  contact: {
    matchKey: 'email',
    fields: [
      'firstName',
      'lastName',
      'name',
      'email',
      'company',
      'jobTitle',
      'phone',
      'mobile',
      'altEmail',
      'linkedIn',
      'personCity',
      'personState',
      'url',
      'status',
      'nam',
      'source',
    ],
  },
  company: {
    matchKey: 'companyName',
    fields: [
      'companyName',
      'companyUrl',
      'companyPhone',
      'companyAddress',
      'companyCity',
      'companyState',
      'companyZip',
      'companyCountry',
      'companyLinkedinUrl',
      'companyRevenue',
      'companyEmployees',
      'companyIndustry',
      'companyDescription',
      'accountOwner',
      'source',
    ],
  },
  lead: leadDefinition,
  opportunity: {
    matchKey: 'name',
    fields: [
      'name',
      'company',
      'amount',
      'stage',
      'closeDate',
      'product',
      'contactName',
      'contactEmail',
      'businessType',
      'owner',
      'nextStep',
      'source',
      'startedAt',
      'lostReason',
    ],
  },
  product: { matchKey: 'name', fields: ['name', 'sku', 'price', 'category', 'description'] },
};

export function isBuiltIn(type: string): type is BuiltIn {
  return Object.hasOwn(UPLOAD_ENTITY_FIELDS, type);
}

/** What a type that nobody described takes is what a contact takes. */
export function importDefinition(type: string, own: TypeDefinition | undefined): ImportDefinition {
  if (isBuiltIn(type)) return UPLOAD_ENTITY_FIELDS[type];
  return own
    ? { matchKey: heldUnder(own.matchKey || 'name'), fields: (own.fields ?? ['name']).map(heldUnder) }
    : UPLOAD_ENTITY_FIELDS.contact;
}
