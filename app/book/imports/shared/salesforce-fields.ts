import { route, type Route } from '#core/shared/route.ts';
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

export const salesforceObjects: readonly SalesforceObject[] = ['account', 'contact', 'opportunity'];
type ByObject<Value> = Partial<Record<SalesforceObject, Value>>;

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Which objects the card pulls. */
    sfObjects: ByObject<boolean>;
    /** When each object was last pulled without an error, and the newest change of Salesforce's that it had by then. */
    sfLastPull: ByObject<{ at: string; changedUpTo: string }>;
  }
}

export interface Pulled {
  created: number;
  updated: number;
  errors: string[];
}
export const salesforceStatus: Route<
  object,
  { ok: true; connected: boolean; username: string; hasClient: boolean; lastSync: ByObject<string> }
> = route('GET', '/api/sf/status');
/** Takes what changed there since each object's last pull; with `full`, everything. */
export const salesforcePull: Route<{ objects: SalesforceObject[]; full?: boolean }, { ok: true; objects: ByObject<Pulled> }> = route(
  'POST',
  '/api/sf/sync',
);
export const salesforceFields: Route<{ object: SalesforceObject }, { ok: true; fields: { name: string; label: string }[] }> = route(
  'GET',
  '/api/sf/fields',
);
