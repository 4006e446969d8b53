import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { PageView } from '../shared/account-engagement.ts';
import type { AccountReading, Accounts, NamedReading, Returns, Tracking } from '../shared/account-routes.ts';
import type { Baselines } from '../shared/baseline.ts';
import type { CommunicationMetrics } from '../shared/ratings.ts';
import type { TradeRule } from '../shared/trade.ts';

export interface Communications {
  /** What went back and forth with these people of an account, added up. */
  with(companyId: string, people: readonly Contact[]): Promise<CommunicationMetrics & { each: ReadonlyMap<string, CommunicationMetrics> }>;
  /** When the two were last in touch, either way; empty for never. */
  lastWith(person: Contact): Promise<string>;
}
export const communications: Service<Communications> = service('communication with people');

/** What the companies and the jobs of the user's own trade are called. */
export interface OwnTrade {
  companies: RegExp;
  titles: RegExp;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** Tells who works in the user's own trade and so is no customer; null while the user is not in it. */
    ownTrade?(app: App): OwnTrade | null;
  }
}
export const _tradeIds: Service<() => Promise<TradeRule>> = service('who is of the trade');

/** How engaged each account is. A run over all of them is reused for ten minutes, unless it is forced. */
export interface AccountEngagement {
  all(options?: { force?: boolean }): Promise<NamedReading[]>;
  /** The highest scores that the run before left on file, while a new one is under way, which this begins; null once it is done. */
  earlier(top: number): Promise<Accounts | null>;
  /** What a zone shows of the account; null for one without a deal or a score. */
  forZone(companyId: string): Promise<PageView | null>;
  setBaselines(baselines: Baselines): Promise<Baselines>;
  /** Scores a closed account again, stops that, or puts the alert of its return aside. */
  track(companyId: string, tracking: Tracking): Promise<{ ok: true; engagement: AccountReading | null } | Refused>;
  returns(options?: { force?: boolean }): Promise<Returns>;
  /** Takes a company that is gone out of the last run; the one that it was merged into is scored anew. */
  leave(id: string, into?: string): Promise<void>;
  /** Lets go of the last run once it is this old. */
  release(ageMs: number): void;
}
export const _acctEng: Service<AccountEngagement> = service('the engagement of accounts');
