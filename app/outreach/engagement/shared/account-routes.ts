import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Comparison, Reading } from './account-engagement.ts';
import type { Baselines, Preset } from './baseline.ts';
import type { Return } from './engagement-return.ts';

/** An account's reading; its id is the company's. */
export interface AccountReading extends Reading, BaseRecord {
  hasOpenDeal: boolean;
  compare?: Comparison;
  back?: Return | null;
  /** It is scored again without a deal, from this day. */
  tracking?: { from: string };
  /** The deal whose close stopped the scoring. */
  closedDeal?: { id: string; name: string; won: boolean; day: string } | null;
}
export type NamedReading = AccountReading & { name: string };

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    account_engagement: AccountReading;
  }
}
declare module '#book/companies/shared/company.ts' {
  interface Company {
    engagementTrackFrom?: string | undefined;
    /** The day on which the user put the alert of its return aside. */
    engagementBackDismissed?: string;
  }
}

export interface BaselineData {
  ok: true;
  baselines: Baselines;
  presets: { readonly [key: string]: Preset };
  products: { id: string; name: string }[];
}
export const readBaselines: Route<object, BaselineData> = route('GET', '/api/account-engagement/baseline');
export const saveBaselines: Route<Baselines, { ok: true }> = route('POST', '/api/account-engagement/baseline');

export const isScored = ({ score, hasOpenDeal, tracking }: NamedReading): boolean => score !== null && (hasOpenDeal || Boolean(tracking));

export interface Accounts {
  ok: true;
  accounts: NamedReading[];
  /** How many are being scored. */
  scored: number;
  /** How many are active again after their deal closed; null while a run is under way, whose scores are to replace these. */
  back: number | null;
}
/**
 * Every account that has a deal, or with `top` so many of those that are being scored, the most engaged first; as of up to ten
 * minutes ago, unless `fresh` is `1`. All are scored anew then, which takes a while on a large book: `soon` gives the scores on file meanwhile.
 */
export const allAccounts: Route<{ fresh?: string; top?: number; soon?: boolean }, Accounts> = route('GET', '/api/account-engagement/all');

export interface Tracking {
  /** Scores it again from this day; from today when empty. */
  from?: string | undefined;
  off?: boolean | undefined;
  /** Puts the alert aside. */
  dismiss?: boolean | undefined;
}
export const trackAccount: Route<{ companyId: string } & Tracking, { ok: true; engagement: AccountReading | null }> = route(
  'POST',
  '/api/account-engagement/track',
);

export interface ReturnRow extends Pick<NamedReading, 'id' | 'name' | 'score' | 'back' | 'tracking'> {
  closed: AccountReading['closedDeal'];
}
export interface Returns {
  /** The newest return first. */
  back: ReturnRow[];
  tracked: ReturnRow[];
}
export const accountReturns: Route<object, { ok: true } & Returns> = route('GET', '/api/account-engagement/returns');
