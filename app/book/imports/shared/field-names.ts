type Spellings = ReadonlyMap<string, string>;

function spellings(table: { readonly [field: string]: string }): Spellings {
  return new Map(Object.entries(table).flatMap(([field, names]) => names.split(', ').map((name) => [name, field])));
}

/** How people and models write the fields of any record, in lower case. */
export const AI_FIELD_MAP: Spellings = spellings({
  firstName: 'firstname, first name, first_name, first name (upload)',
  lastName: 'lastname, last name, last_name, last name (upload)',
  jobTitle: 'jobtitle, job title, job_title, title, job title (upload)',
  linkedIn: 'linkedin, linkedin url, linkedin_url, linkedinurl, linkedin contact profile url',
  personState: 'personstate, person state, person_state, state',
  currentSequence: 'currentsequence, sequence, current sequence',
  phone: 'phone, mobile, cell',
  email: 'email',
  company: 'company',
  url: 'url, website',
  status: 'status',
  nam: 'nam, account manager, accountmanager, ae, territory, owner, sales rep, salesrep, account executive, accountexecutive, assigned to',
  industry: 'industry',
  revenue: 'revenue',
  employees: 'employees, headcount, employee count',
  tech_stack: 'techstack, tech stack, tech, technology',
  location: 'location, city',
  name: 'name',
  stage: 'stage',
  amount: 'amount',
  value: 'value',
  closeDate: 'closedate, close date, close_date',
  priority: 'priority',
  description: 'description',
});

/** Companies have fields of their own, which come first. */
export const AI_FIELD_MAP_COMPANY: Spellings = spellings({
  accountType:
    'accounttype, account type, account_type, accounttypes, customer type, customer or prospect, relationship, customerstatus, customer status',
  companyState: 'state, personstate, person state, province, region',
  companyCity: 'city, town, location',
  companyCountry: 'country',
  companyZip: 'zip, postal code, postcode',
  companyStreet: 'street, address',
  companyIndustry: 'industry, sector, vertical',
  companyUrl: 'url, website, domain, web',
  companyDescription: 'description, about, summary',
  companyLinkedinUrl: 'linkedin, linkedin url',
  companyRevenue: 'revenue, annual revenue',
  companyEmployees: 'employees, headcount, employee count, size',
  companyPhone: 'phone',
  companyName: 'name, company, company name',
});

/** The stored name of a field, whatever people call it; a name that nobody knows stays as it is. */
export function normalizeFieldName(field: string, entityType?: string): string {
  if (!field) return field;
  const spelling = field.trim().toLowerCase();
  return (entityType === 'company' && AI_FIELD_MAP_COMPANY.get(spelling)) || AI_FIELD_MAP.get(spelling) || field.trim();
}
