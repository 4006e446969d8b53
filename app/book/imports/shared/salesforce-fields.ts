import type { Config } from '#core/shared/config.ts';

export type SalesforceObject = 'account' | 'contact' | 'opportunity';
/** A Salesforce field, and the record's field that it lands in. */
export interface FieldPair {
  sf: string;
  zv: string;
}

const pairs = (fields: Record<string, string>): FieldPair[] => Object.entries(fields).map(([sf, zv]) => ({ sf, zv }));

export const SF_DEFAULT_MAP: Record<SalesforceObject, FieldPair[]> = {
  account: pairs({
    Name: 'companyName',
    Website: 'companyUrl',
    Phone: 'companyPhone',
    BillingStreet: 'companyAddress',
    BillingCity: 'companyCity',
    BillingState: 'companyState',
    BillingPostalCode: 'companyZip',
    BillingCountry: 'companyCountry',
    Industry: 'companyIndustry',
    AnnualRevenue: 'companyRevenue',
    NumberOfEmployees: 'companyEmployees',
    Description: 'companyDescription',
  }),
  contact: pairs({
    FirstName: 'firstName',
    LastName: 'lastName',
    Email: 'email',
    Title: 'jobTitle',
    Phone: 'phone',
    MobilePhone: 'mobile',
    MailingCity: 'personCity',
    MailingState: 'personState',
  }),
  opportunity: pairs({ Name: 'name', Amount: 'amount', StageName: 'stage', CloseDate: 'closeDate', NextStep: 'nextStep' }),
};

/** Where each field of a Salesforce object lands: as the user chose, else as it usually does. */
export function _sfMapFor({ sfFieldMap }: Config, key: SalesforceObject): FieldPair[] {
  const chosen = sfFieldMap?.[key];
  const list: readonly Partial<FieldPair>[] = chosen?.length ? chosen : SF_DEFAULT_MAP[key];
  return list.flatMap(({ sf, zv }) => (sf ? [{ sf, zv: zv || sf.charAt(0).toLowerCase() + sf.slice(1) }] : []));
}
