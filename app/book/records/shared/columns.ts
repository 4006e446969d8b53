import { capital } from '#core/shared/capital.ts';

/** What the app keeps for itself: no list offers these, and nobody adds a field of such a name. */
export const FM_PROTECTED: ReadonlySet<string> = new Set([
  'id',
  'cardId',
  'companyCardId',
  'contactCardId',
  'createdByInstallId',
  'updatedByInstallId',
  'syncedFromInstall',
  'pageInstallId',
  'teamSyncOff',
  'shareWith',
  // The pack that brought the record.
  'vertical',
  'extra',
  'hiddenFields',
  'companyLogo',
  'companyLogoFrom',
  'companyLogoDomain',
  'companyLogoTriedAt',
  'companyLogoTriedDomain',
  // Where its mail stands in the inbox.
  'inboxGroup',
  'customerBucketAuto',
  // The accounts that a person was taken off.
  'takenOff',
  // What was tried with a closed deal, or let rest with a stale one.
  'dealReportAutoAt',
  'staleTaskDroppedAt',
  // Which group of a club a mail list is of.
  'clubGroup',
  'clubSeasonId',
  // Shown by the name of the parent company.
  'parentCompanyId',
  // By what an invitation is known again.
  'icsUid',
  'icsSequence',
  // The event has its day and place in the fields that all events share.
  'evBaked',
  // The shared account that it was copied from, and the item there.
  'sharedFromRoom',
  'sharedFromNode',
]);

export function isProtected(field: string): boolean {
  return field.startsWith('_') || FM_PROTECTED.has(field);
}

/** An id or a moment, as the app's own code names them. An "Amount paid" or a "VAT" is the user's. */
export function isIdOrMoment(field: string): boolean {
  return /^id$|[a-z\d](?:Id|At)$/.test(field);
}

export type FieldsByType = { readonly [type: string]: readonly string[] };

/** The type's own entry; a type may have any name, `constructor` too. */
export function fieldsOf(table: FieldsByType, type: string): readonly string[] | undefined {
  return Object.hasOwn(table, type) ? table[type] : undefined;
}

/** Counted or worked out when rows are read, and stored nowhere. */
export const DERIVED: FieldsByType = {
  company: ['contactsCount', 'accountType', 'emailsSent', 'repliesReceived', 'callsBooked', 'emailOpens', 'emailClicks'],
  contact: [
    'emailsSent',
    'repliesReceived',
    'callsBooked',
    'emailOpens',
    'emailClicks',
    'pastClientSince',
    'pastClientHome',
    'pastClientBy',
  ],
};

/** Counted by the app and stored on the record: nobody types them. */
export const COUNTED: FieldsByType = {
  lead: ['leadScore'],
  on_market: ['buyerFits', 'favorited', 'askedToSee'],
  competitor: ['dealsFaced', 'dealsWon', 'dealsLost', 'winRate'],
  club_member: ['duesStatus', 'duesPaid', 'duesPaidDate'],
};
export const isCounted = (type: string, field: string): boolean => fieldsOf(COUNTED, type)?.includes(field) === true;

/** The store writes these itself: one that was typed would not stay. */
export const STAMPS: readonly string[] = ['createdAt', 'createdBy', 'updatedAt'];

/** Older copies of fields that stand under their present name too. */
export const SUPERSEDED: FieldsByType = {
  company: [
    'name',
    'url',
    'phone',
    'street',
    'address',
    'state',
    'zip',
    'city',
    'country',
    'location',
    'industry',
    'revenue',
    'employees',
    'description',
    'website',
    'companyWebsite',
    'companyStreet',
    'linkedinUrl',
    'linkedin_url',
  ],
  contact: [
    'name',
    'first_name',
    'last_name',
    'title',
    'job_title',
    'linkedinProfile',
    'linkedinUrl',
    'linkedin_url',
    'person_city',
    'person_state',
    'companyName',
  ],
  opportunity: ['closedDay'],
  partner: ['companyName', 'companyUrl', 'companyPhone'],
};

/** What a grid shows until somebody chooses; other types show their first six fields. */
export const SHOWN_AT_FIRST: FieldsByType = {
  company: [
    'companyName',
    'companyIndustry',
    'companyCity',
    'companyRevenue',
    'companyEmployees',
    'icpScore',
    'contactsCount',
    'accountTeam',
  ],
  contact: ['firstName', 'lastName', 'email', 'jobTitle', 'company', 'phone', 'status'],
  opportunity: ['name', 'company', 'stage', 'amount', 'closeDate', 'product'],
  lead: ['name', 'email', 'company', 'source', 'status'],
  product: ['name', 'sku', 'category', 'price'],
  list: ['name', 'description', 'createdBy', 'createdAt'],
};

/** Whether a field is one by which a record names others, by their ids and their type: nobody reads those. */
export const holdsIds = (field: string): boolean => /[a-z]Ids?$|^entityType$/.test(field);

/** Words that are written in their own way. */
export const _EDT_WORDS: { readonly [word: string]: string } = {
  hq: 'HQ',
  id: 'ID',
  url: 'URL',
  arr: 'ARR',
  mrr: 'MRR',
  acv: 'ACV',
  icp: 'ICP',
  sku: 'SKU',
  vat: 'VAT',
  zip: 'ZIP',
  zips: 'ZIPs',
  mls: 'MLS',
  hoa: 'HOA',
  ai: 'AI',
  crm: 'CRM',
  seo: 'SEO',
  api: 'API',
  faq: 'FAQ',
  roi: 'ROI',
  ceo: 'CEO',
  cfo: 'CFO',
  cto: 'CTO',
  linkedin: 'LinkedIn',
  youtube: 'YouTube',
  whatsapp: 'WhatsApp',
  sqft: 'Sq Ft',
};

const labels: { readonly [field: string]: string } = {
  companyName: 'Company',
  companyId: 'Company ID',
  companyUrl: 'Website',
  companyLinkedinUrl: 'LinkedIn',
  linkedIn: 'LinkedIn',
  url: 'Website',
  nam: 'Account manager',
  altEmail: 'Second email',
  accountOwner: 'Owner',
  icpScore: 'Fit score',
  contactsCount: 'Contacts',
  openOpp: 'Open deal',
  sku: 'SKU',
  companyZip: 'ZIP',
  ownerAbsentee: 'Owner’s post',
  personState: 'State',
  personCity: 'City',
  listItems: 'Items',
  insertCount: 'Times used',
  termMonths: 'Term in months',
};

/** A column's heading, made from its field: `companyRevenue` is "Revenue", `tech_stack` is "Tech stack". */
export function labelOf(field: string): string {
  if (Object.hasOwn(labels, field)) return labels[field] ?? field;
  const whole = field.toLowerCase();
  if (Object.hasOwn(_EDT_WORDS, whole)) return _EDT_WORDS[whole] ?? field;
  // A name that somebody typed, such as E-Mail, keeps its own capitals, and so does a short one of capitals alone, such as DOB or B2B.
  if (/[^\p{L}\p{M}\p{N}_]/u.test(field.trim()) || /^[\p{Lu}\d]{2,4}$/u.test(field)) return capital(field);
  const words = field
    // What a sheet's own columns are kept under begins with `x_`.
    .replace(/^company(?=[A-Z])|^x_(?=\p{L})/u, '')
    .replace('linkedIn', 'linkedin')
    .replace(/^eMail/, 'email')
    .replace(/([\p{Ll}\d])(\p{Lu})/gu, '$1 $2')
    .trim()
    .toLowerCase()
    .split(/[_\s]+/);
  return capital(words.map((word) => (Object.hasOwn(_EDT_WORDS, word) ? _EDT_WORDS[word] : word)).join(' ')) || field;
}

export interface Column {
  key: string;
  /** At most 80 characters. */
  label: string;
  visible: boolean;
  /** Pixels, from 40 to 800. */
  width: number;
  /** 0, 1, 2, … without gaps. */
  order: number;
}

/** The columns of a type's grid, as stored and as answered. */
export interface ColumnConfig {
  id: string;
  entityType: string;
  columns: Column[];
  /** 2 on a configuration in the present shape. */
  colSchemaV?: number;
  /** 1 once the fields that the user added were shown: from then on only the user shows and hides them. */
  customColsV?: number;
  updatedAt?: string;
}
