import type { BaseRecord } from '#core/shared/records.ts';
import type { Audit } from './analysis.ts';
import type { NewsFields } from './news.ts';

/** A product that an account has bought; the entry stays when that ends. */
export interface OwnedProduct {
  id: string;
  productId: string;
  name: string;
  /** The won deal that brought it. */
  oppId?: string;
  oppName?: string;
  since?: string;
  canceledAt?: string;
}

/** An account. What begins with `company` is what the app shows; the plain names are older copies that imports still send. */
export interface Company extends BaseRecord, NewsFields {
  companyName?: string;
  /** It was made from an address, and called after its website. */
  _namedBySite?: boolean;
  companyUrl?: string;
  companyPhone?: string;
  companyAddress?: string;
  companyCity?: string;
  companyState?: string;
  companyZip?: string;
  companyCountry?: string;
  companyLinkedinUrl?: string;
  companyRevenue?: string | number;
  companyEmployees?: string | number;
  companyIndustry?: string;
  companyDescription?: string;
  rating?: string | number;
  icpScore?: string | number;
  name?: string;
  url?: string;
  phone?: string;
  street?: string;
  state?: string;
  zip?: string;
  industry?: string;
  revenue?: string | number;
  employees?: string | number;
  tech_stack?: string | string[];
  /** The account's manager on the user's side. */
  nam?: string;
  location?: string;
  address?: string;
  city?: string;
  description?: string;

  /** What it uses, by category; older copies hold one text. */
  companyTechStack?: string | { [category: string]: string };
  companyLogo?: string;
  /** Where the logo came from: `site`, `mail`, or `user` when it was set by hand. */
  companyLogoFrom?: string;
  companyLogoDomain?: string;
  companyLogoTriedAt?: string;
  companyLogoTriedDomain?: string;
  accountOwner?: string;
  accountTeam?: { id?: string; name: string; email?: string; role?: string; isOwner?: boolean }[];
  customerOverride?: string;
  ownedProducts?: OwnedProduct[];
  icpGrade?: string;
  /** Why it fits the customer whom the user looks for, or doesn't: one finding a line. */
  icpAnalysis?: string;
  icpAnalyzedAt?: string;
  /** The latest audit of its website. */
  lighthouse?: Audit;
  parentCompanyId?: string;
  _mergedNames?: string[];
  primaryContactId?: string;
  source?: string;
  /** The side of the wall between work and life, set by hand. */
  space?: 'work' | 'life' | 'both' | '';
  isPartner?: boolean;
  /** What kind of place it is in the user's life, and whether the user said so or the app guessed it. */
  placeKind?: string;
  placeKindSet?: boolean;
  /** The inbox group that its mail shows under. */
  inboxGroup?: string;
  /** It came into the Customers group by being a customer, and leaves it when it is none. */
  customerBucketAuto?: boolean;
  /** What an import brought along that has no field of its own. */
  extra?: Record<string, unknown>;
}

/** A firm the user sells with; it has the fields of an account. */
export interface Partner extends Company {
  partnerType?: string;
  logo?: string;
}
export interface Vendor extends Company {}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    company: Company;
    partner: Partner;
    vendor: Vendor;
  }
}

/** The fields a column list shows by default and a bulk update may change, in this order. */
export const companyFields: readonly (keyof Company)[] = [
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
  'rating',
  'icpScore',
  'name',
  'url',
  'phone',
  'street',
  'state',
  'zip',
  'industry',
  'revenue',
  'employees',
  'tech_stack',
  'nam',
  'location',
  'address',
  'city',
  'description',
  'createdAt',
  'updatedAt',
];
