import { route, type Refused, type Route } from '#core/shared/route.ts';
import type { LastPull, SignupRoster } from './rosters.ts';
import type { Change, Window } from '#team/usage/shared/trend-like.ts';
import type { Customer, Metric, StoredReport } from '#team/usage/shared/usage-report.ts';
import type { MessageTemplate, MessageTemplates, SystemMessage } from './config.ts';
import type { DripAction, MailKey, OnboardingMail, OnboardingMails, Verified } from './onboarding.ts';
import type { InstallRow, NetworkNode, Pending } from './rosters.ts';
import type { SeriesPoint } from './usage-series.ts';

type Ok = { ok: true };

export interface OwnerStatus {
  ok: true;
  /** This install was set up as the owner's. */
  ownerCapable: boolean;
  /** Owner mode was claimed on it. */
  ownerMode: boolean;
  /** A secret was chosen. */
  configured: boolean;
}
export const ownerStatus: Route<object, OwnerStatus> = route('GET', '/api/owner/status');
/** The empty text forgets it. */
export const keepOwnerSecret: Route<{ secret: string }, Ok> = route('POST', '/api/owner/secret');
export const setUpOwner: Route<{ newSecret: string }, Ok> = route('POST', '/api/owner/setup');

export interface OwnerUsage {
  ok: true;
  reports: StoredReport[];
  installs: InstallRow[];
  windows: { wow: Window<Metric>; mom: Window<Metric> };
  labels: Record<Metric, string>;
  usagePull?: LastPull | undefined;
  signupRoster: SignupRoster;
  pendingSignups: Pending[];
  tombstoned: Pending[];
}
export const ownerUsage: Route<object, OwnerUsage> = route('GET', '/api/owner/usage');
export const ownerNetwork: Route<object, Ok & { roots: NetworkNode[] }> = route('GET', '/api/owner/network');
export const ownerInstall: Route<{ installId: string }, Ok & StoredReport & { changes: Partial<Record<Metric, Change>> }> = route(
  'GET',
  '/api/owner/install',
);
export const usageTrend: Route<object, Ok & { series: SeriesPoint<Metric>[]; metrics: Metric[]; labels: Record<Metric, string> }> = route(
  'GET',
  '/api/owner/usage-trend',
);

export interface Removed {
  usageReports: number;
  customers: number;
  transportRecords: number;
  errors: string[];
  cloud: { ok: boolean; error?: string };
}
export const removeInstall: Route<{ installId: string; emailKey?: string }, Ok & { removed: Removed }> = route(
  'POST',
  '/api/owner/install/delete',
);
export const restoreInstall: Route<{ installId: string }, Ok & { untombstoned: boolean; synced: number }> = route(
  'POST',
  '/api/owner/install/restore',
);

export const systemMessage: Route<object, Ok & { message: SystemMessage | null; owner: boolean }> = route('GET', '/api/system-message');
export const setSystemMessage: Route<SystemMessage, Ok> = route('POST', '/api/owner/system-message');

/** With a category its list, else all of them. */
export const messageTemplates: Route<{ category?: string }, Ok & { templates: MessageTemplate[] | MessageTemplates }> = route(
  'GET',
  '/api/message-templates',
);
export const ownerTemplates: Route<object, Ok & { defaults: MessageTemplates; categories: string[]; merged: MessageTemplates }> = route(
  'GET',
  '/api/owner/templates',
);
export const saveTemplates: Route<{ store: MessageTemplates }, Ok> = route('POST', '/api/owner/templates');

export interface CompanyChannel {
  connected: boolean;
  address: string;
  fromName: string;
}
export const ownerCustomers: Route<object, Ok & { customers: Customer[]; channel: CompanyChannel }> = route('GET', '/api/owner/customers');
export const connectCompanyEmail: Route<{ address: string; fromName: string; appPassword: string }, Ok & { connected: boolean }> = route(
  'POST',
  '/api/owner/company-email',
);
export interface CustomerMail {
  subject: string;
  category: string;
  html?: string;
  text?: string;
  /** Everybody when absent. */
  installIds?: string[];
}
/** Somebody who got no mail, and why. */
export interface NotMailed {
  email: string;
  why: string;
}
export interface MailedCustomers extends Ok {
  sent: number;
  failed: NotMailed[];
  skipped: NotMailed[];
}
export const mailCustomers: Route<CustomerMail, MailedCustomers> = route('POST', '/api/owner/customer/email');
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** How far a mail to customers has come, in people. */
    customers_mailed: { done: number; of: number };
  }
}
/** Who asked for no more mail gets none from then on, whoever is written to. */
export const unsubscribeCustomer: Route<{ id: string; unsubscribed: boolean }, Ok> = route('POST', '/api/owner/customer/unsubscribed');

export interface Onboarding {
  ok: true;
  signups: Verified[];
  leadsCreated: number;
  signupSyncError: string;
  notifyEmail: string;
  emails: OnboardingMails;
  defaults: OnboardingMails;
}
export const ownerOnboard: Route<object, Onboarding> = route('GET', '/api/owner/onboard');
export const setDrip: Route<{ key: string; action: DripAction }, Ok> = route('POST', '/api/owner/onboard/drip');
export const setNotifyEmail: Route<{ email: string }, Ok> = route('POST', '/api/owner/onboard/notify-email');
interface Tried {
  which: MailKey;
  tpl: OnboardingMail;
  sampleName: string;
}
export const previewOnboarding: Route<Tried, Ok & { html: string }> = route('POST', '/api/owner/onboard/preview');
export const saveOnboarding: Route<{ emails: OnboardingMails }, Ok & { emails: OnboardingMails }> = route(
  'POST',
  '/api/owner/onboard/templates',
);
export const tryOnboarding: Route<Tried & { to: string; test: true }, Ok> = route('POST', '/api/owner/onboard/send');

export interface PlatformConfig {
  aiProxyUrl: string;
  systemEmailUrl: string;
  transportProxyUrl: string;
  transportProxyUrlAlt: string;
  ownerReportId: string;
}
export const platformConfig: Route<object, Ok & PlatformConfig> = route('GET', '/api/owner/platform-config');
export const savePlatformConfig: Route<PlatformConfig, Ok> = route('POST', '/api/owner/platform-config');

export type KeyKind = 'openai' | 'lighthouse';
export interface KeyRequest {
  installId: string;
  kind: KeyKind;
  email: string;
  name: string;
  at: string;
}
export const requestKey: Route<{ kind: KeyKind }, Ok | Refused> = route('POST', '/api/request-key');
export const keyRequests: Route<object, Ok & { requests: KeyRequest[] }> = route('GET', '/api/owner/key-requests');
export const resolveKeyRequest: Route<{ installId: string }, Ok> = route('POST', '/api/owner/key-request/resolve');
