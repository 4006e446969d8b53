import { service, type Service } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';
import type { PushOutcome } from '../shared/heartbeat.ts';
import type { Signup } from '../shared/signup.ts';
import type { Customer, StoredReport, UsageReport } from '../shared/usage-report.ts';

/** What this install tells the maker of the app about its use. */
export interface UsageReports {
  /** Throws when the tables can't be counted. */
  computeUsage(config: Config): Promise<UsageReport>;
  /** Gives whether it went out; why it did not stands in `lastPush`. Never throws. */
  pushUsageReport(report: UsageReport | undefined, config: Config): Promise<boolean>;
  lastPush(): PushOutcome | undefined;
}
export const usageReports: Service<UsageReports> = service('usage reports');

/** Tells the maker of one event, unless the user switched that off. Never fails its caller. */
export const trackUsage: Service<(event: string, data?: object) => Promise<void>> = service('usage events');

/** The scorecard of the user's team room, which goes out with each heartbeat. */
export const teamStats: Service<{ pushTeamStats(): Promise<unknown> }> = service('team scorecards');

export interface LastCollected {
  ok: boolean;
  at: string;
  error?: string;
}
/** Who a report came from, as the relay saw it; `was` holds the addresses that they had before. */
export interface Sender {
  installId: string;
  email?: string;
  was?: string[];
}
/** On the install that all others report to. */
export interface OwnerReports {
  /** Takes in what waits on the hub. Never throws; a run that is asked for during another is that other. */
  collect(): Promise<LastCollected>;
  /** None where this is not the owner's install, or before the first time. */
  lastCollected(): LastCollected | undefined;
  /** Files one report as that install's own, whatever id it gives itself. */
  receive(report: unknown, sender: Sender): Promise<void>;
  _stampLastUsed(report: UsageReport): Promise<StoredReport>;
  _lastUsedFromHistory(installId: string, report: UsageReport): Promise<string>;
  _usageHistoryWrite(report: UsageReport): Promise<void>;
  _backfillLastUsed(byInstall?: Map<string, StoredReport>): Promise<void>;
  _upsertCustomers(): Promise<Customer[]>;
}
export const ownerReports: Service<OwnerReports> = service('reports of other installs');

export interface SignupLeads {
  ok: boolean;
  /** How many leads this run made. */
  created: number;
  signups: Signup[];
  error?: string;
}
/** On the owner's install: reads who signed up, and unless `onlyReads` makes a lead of each who is in no list yet. Never throws. */
export const syncSignupLeads: Service<(config: Config, ownerSecret: string, onlyReads?: boolean) => Promise<SignupLeads>> =
  service('leads from sign-ups');
