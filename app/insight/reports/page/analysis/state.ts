import type { Deliverability, LeadFunnel, PipelineAnalytics, Reason, SendAnalytics } from '../../shared/analysis.ts';

interface Page {
  /** The window in days; 3650 is all time. */
  _epDays: number;
  /** `all`, `__seq__`, `__none__` or the name of a sequence. */
  _epSeq: string;
  /** `all`, or the address of a mailbox. */
  _epAcct: string;
  _epData?: SendAnalytics | undefined;
  _dlvData?: Deliverability | undefined;
  _lfData?: LeadFunnel | undefined;
  pipeline?: PipelineAnalytics | undefined;
  _retroData?: { won: Reason[]; lost: Reason[] } | undefined;
  /** Why the sends can't be shown. */
  trouble: string;
  isLoading: boolean;
  /** The long tables and the sequences that the user opened: the page is drawn anew as answers come. */
  opened: Set<string>;
  /** The health of the inbox is being checked. */
  _dlvBusy: boolean;
}
export const page: Page = { _epDays: 90, _epSeq: 'all', _epAcct: 'all', trouble: '', isLoading: false, opened: new Set(), _dlvBusy: false };

export const percent = (rate: number): string => `${Math.round(rate * 100)}%`;
export const fine = (rate: number): string => `${(rate * 100).toFixed(1)}%`;
export const money = (amount: number): string =>
  amount.toLocaleString('en-US', { style: 'currency', currency: 'USD', maximumFractionDigits: 0 });
export const count = (n: number): string => n.toLocaleString('en-US');
