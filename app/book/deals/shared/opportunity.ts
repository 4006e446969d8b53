import type { BaseRecord } from '#core/shared/records.ts';
import type { DealReport } from './report.ts';
import type { AnsweredBy } from './pricing-routes.ts';
import type { DealSummary } from './summary-fields.ts';

export interface StageChange {
  stage: string;
  at: string;
  from?: string;
  by?: string;
}

/** A deal. */
export interface Opportunity extends BaseRecord {
  name?: string;
  title?: string;
  amount?: string | number;
  stage?: string;
  status?: string;
  /** A day, `YYYY-MM-DD`. */
  closeDate?: string;
  /** The names of its products, separated by commas or semicolons. */
  product?: string;
  products?: string[];
  productIds?: string[];
  companyId?: string;
  /** The account's name, as text. */
  company?: string;
  partnerId?: string;
  partnerName?: string;
  url?: string;
  contactId?: string;
  contactEmail?: string;
  contactName?: string;
  dealGrade?: string;
  dealScore?: string | number;

  owner?: string;
  source?: string;
  /** New business, a renewal or an add-on; `businessTypeOf` reads it. */
  businessType?: string;
  nextStep?: string;
  nextStepDate?: string;
  forecastCategory?: string;
  /** A list, or its JSON text on records from an import. */
  stageHistory?: StageChange[] | string;
  stageEnteredAt?: string;
  /** The day on which it was closed in the app, by the clock of whoever closed it: wherever it is read, it is of that month. */
  closedDay?: string;
  closedAt?: string;
  wonAt?: string;
  lostAt?: string;
  /** When the deal really began; the record's creation counts when it is empty. */
  startedAt?: string;
  /** The day of its creation in the system that it was imported from. */
  oppCreated?: string;
  /** One of the close reasons; the seller's own words stand in `wonReason` or `lostReason`. */
  closeReason?: string;
  closeReasonAt?: string;
  wonReason?: string;
  lostReason?: string;

  notes?: string;
  /** The ids of linked records, on deals from an import. */
  links?: string[];
  /** The ids of the contacts who take part; the main one is `contactId`. */
  people?: string[];
  competition?: string;
  competitor?: string;
  dealReport?: Partial<DealReport>;
  /** When the review of closed deals last tried to write the report by itself. */
  dealReportAutoAt?: string;

  dealSummary?: DealSummary;
  /** What a quote for it needs answered, by the question; and who answered. */
  pricingValues?: { [metric: string]: string };
  pricingAnswers?: { [metric: string]: AnsweredBy };
  /** The contract runs for so many months; the amount is that of a year when absent. */
  termMonths?: number;
  /** The day on which the contract of a won deal was ended. */
  contractEndDate?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    opportunity: Opportunity;
  }
}

/** The fields a column list shows by default and a bulk update may change, in this order. */
export const opportunityFields: readonly (keyof Opportunity)[] = [
  'name',
  'amount',
  'stage',
  'closeDate',
  'product',
  'companyId',
  'company',
  'url',
  'contactId',
  'contactEmail',
  'contactName',
  'dealGrade',
  'dealScore',
];

/** The company or the partner that buys: notes, calls and people name either as their company. */
export const accountOf = ({ companyId, partnerId }: Pick<Opportunity, 'companyId' | 'partnerId'>): string => companyId || partnerId || '';
