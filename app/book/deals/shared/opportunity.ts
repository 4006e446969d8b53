import type { BaseRecord } from '#core/shared/records.ts';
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
  businessType?: string;
  nextStep?: string;
  nextStepDate?: string;
  forecastCategory?: string;
  /** A list, or its JSON text on records from an import. */
  stageHistory?: StageChange[] | string;
  stageEnteredAt?: string;
  closedAt?: string;
  wonAt?: string;
  lostAt?: string;
  closeReason?: string;
  wonReason?: string;
  lostReason?: string;

  dealSummary?: DealSummary;
  /** What a quote for it needs answered, by the question; and who answered. */
  pricingValues?: { [metric: string]: string };
  pricingAnswers?: { [metric: string]: AnsweredBy };
  /** The contract runs for so many months; the amount is that of a year when absent. */
  termMonths?: number;
  /** The day on which the contract of a won deal was ended. */
  contractEndDate?: string;
  /** The won deal whose contract this one renews. */
  renewalOf?: string;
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
