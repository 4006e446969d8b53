import type { Deliverability, LeadFunnel, PipelineAnalytics, Reason, SendAnalytics } from '../../shared/analysis.ts';

interface Page {
  /** The window in days; 3650 is all time. */
  days: number;
  seq: string;
  acct: string;
  sends?: SendAnalytics | undefined;
  mail?: Deliverability | undefined;
  leads?: LeadFunnel | undefined;
  pipeline?: PipelineAnalytics | undefined;
  reasons?: { won: Reason[]; lost: Reason[] } | undefined;
  /** Why the sends can't be shown. */
  trouble: string;
  isLoading: boolean;
  isChecking: boolean;
}
export const page: Page = { days: 90, seq: 'all', acct: 'all', trouble: '', isLoading: false, isChecking: false };

export const percent = (rate: number): string => `${Math.round(rate * 100)}%`;
export const fine = (rate: number): string => `${(rate * 100).toFixed(1)}%`;
export const money = (amount: number): string =>
  amount.toLocaleString('en-US', { style: 'currency', currency: 'USD', maximumFractionDigits: 0 });
export const count = (n: number): string => n.toLocaleString('en-US');
export const day = (at: string): string => {
  const date = new Date(at);
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleDateString('en-US', { month: 'short', day: 'numeric', timeZone: 'UTC' });
};
