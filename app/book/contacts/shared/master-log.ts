/** A row of the contact master log, by the headers of the spreadsheet that it once was. */
export type MasterLogRow = { readonly [column: string]: unknown };

/** Where each field of an answer is looked for; the first column that holds something counts. */
const sources = {
  contactId: ['contact_id', 'contactId'],
  companyId: ['company_id', 'companyId'],
  firstName: ['first_name', 'FirstName'],
  lastName: ['last_name', 'LastName'],
  email: ['email'],
  company: ['company'],
  url: ['url'],
  jobTitle: ['job_title', 'Job Title', 'jobTitle'],
  linkedIn: ['linkedin_url', 'LinkedIn Contact Profile URL', 'linkedIn'],
  personState: ['person_state', 'Person State', 'personState'],
  nam: ['nam', 'ZUD'],
  status: ['status'],
  sequence: ['Sequence', 'sequence'],
  event: ['Event', 'event'],
  callBooked: ['call_booked', 'callBooked'],
  oppCreated: ['opportunity_created', 'oppCreated'],
  emlType: ['eml_type'],
  emlSubject: ['eml_subject', 'emlSubject', 'subject'],
  lastEmailed: ['eml_generated_date'],
  emlRel: ['eml_rel'],
  rowType: ['row_type'],
} as const;
type Field = keyof typeof sources;

/** The fields, and whatever other column of the row holds something. */
export type MasterLogContact = { [Key in Field]: string } & { [column: string]: string };

/** Columns that are known, and so never come as further fields; `eml_subject` and its kin do. */
const standard = new Set([
  'row_type',
  'first_name',
  'last_name',
  'email',
  'company',
  'nam',
  'job_title',
  'linkedin_url',
  'person_state',
  'eml_generated_date',
  'eml_type',
  'status',
  'Sequence',
  'sequence',
  'url',
  'eml_rel',
  'call_booked',
  'opportunity_created',
  'Event',
  'event',
  'city',
  'City',
  'zip',
  'Zip',
  'postal_code',
  'contact_id',
  'contact_card_id',
  'company_id',
  'company_card_id',
  'contactId',
  'companyId',
  'contactCardId',
  'companyCardId',
  'rowType',
  'firstName',
  'lastName',
  'jobTitle',
  'linkedIn',
  'personState',
  'callBooked',
  'oppCreated',
  'emlType',
  'lastEmailed',
  'emlRel',
  'FirstName',
  'LastName',
  'Job Title',
  'LinkedIn Contact Profile URL',
  'Person State',
  'ZUD',
  'mobile_performance',
  'desktop_performance',
  'mobile_error',
  'desktop_error',
  'pdf_rel',
  'worker_error',
]);

const text = (value: unknown): string => (value === null || value === undefined ? '' : String(value));

export function rowToCamel(row: MasterLogRow | null | undefined): MasterLogContact {
  const fields = Object.entries(sources).map(([field, columns]) => [
    field,
    columns.map((column) => text(row?.[column])).find(Boolean) ?? '',
  ]);
  const known = Object.fromEntries(row ? fields : fields.filter(([field]) => field !== 'emlSubject'));
  return { ...known, ...(row && getExtraFields(row)) } as MasterLogContact;
}

function getExtraFields(row: MasterLogRow): { [column: string]: string } {
  return Object.fromEntries(
    Object.entries(row).flatMap(([column, value]) => (standard.has(column) || !text(value) ? [] : [[column, text(value)]])),
  );
}
