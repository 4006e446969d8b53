import type { Opportunity } from './opportunity.ts';

export interface ClosingDeal extends Required<Pick<Opportunity, 'id' | 'name' | 'company' | 'companyId' | 'stage' | 'closeDate'>> {
  amount: number;
  /** Whole days from today; below zero for one that should have closed. */
  days: number;
  /** The colleague whose it is; empty for the user's own. */
  owner?: string;
}
