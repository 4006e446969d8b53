import type { BaseRecord } from '#core/shared/records.ts';

/** A step of the page's start that threw. */
export interface BootError {
  step: string;
  error: string;
}

/** The counters that move while somebody works, in the order in which they are shown. Equal ones mean that nobody did. */
export const USAGE_METRICS = {
  ownedAccounts: 'Accounts',
  emailsSent: 'Emails sent',
  outboundShares: 'Accounts shared',
  sharedRoomCount: 'Shared accounts',
  zonesProspect: 'Prospect zones',
  zonesWork: 'Work Zones',
  zonesTeam: 'Team Zones',
  zonesHome: 'Rudi Zadus',
  events: 'Events',
  eventsPublished: 'Event pages live',
  listings: 'Listings',
  properties: 'Properties',
  showingDays: 'Showing days',
  showingsBooked: 'Showings booked',
  zevirChecksLive: 'Vozi Zevirs live',
  zevirChecksClosed: 'Vozi Zevirs closed',
  zevirAnswers: 'Vozi Zevir answers',
  clicks: 'Clicks',
  minutes: 'Active minutes',
  miles: 'Miles traveled',
} as const;
export type Metric = keyof typeof USAGE_METRICS;
export const metrics = Object.keys(USAGE_METRICS) as Metric[];

export interface PacksReport {
  /** The version that runs, by pack. */
  loaded: { [pack: string]: string };
  reads: { [month: string]: { [task: string]: number } };
  syncedAt?: string;
}

/** What the tables of an install come to. */
export interface UsageCounts extends Record<Exclude<Metric, 'clicks' | 'minutes' | 'miles'>, number> {
  /** These two move by themselves, as time passes. */
  eventsAhead: number;
  zonesLive: number;
  zonesDown: number;
  zonesByKind: { [kind: string]: { live: number; down: number } };
  zoneLastPublishedAt: string;
  zoneLastActivityAt: string;
  zoneActivity: { [what: string]: number };
  packs: PacksReport;
}

/** How an install describes itself to the maker. One that could not count sends the first fields and `computeError`. */
export interface UsageReport extends Partial<UsageCounts>, Partial<Record<Metric, number>> {
  installId: string;
  appVersion: string;
  /** When it was built: it moves whether or not anybody touched the app. */
  lastActive: string;
  email?: string;
  name?: string;
  company?: string;
  phone?: string;
  registeredAt?: string;
  referredBy?: string;
  retentionDays?: number;
  bootErrors?: BootError[];
  partial?: boolean;
  computeError?: string;
}

/** A report on the owner's install, with when its counters last moved and the whole days since. */
export interface StoredReport extends BaseRecord, UsageReport {
  lastUsedAt?: string;
  idleDays?: number;
}
/** The last numbers that an install sent on one day. */
export interface UsageDay extends BaseRecord, Record<Metric, number> {
  installId: string;
  /** `YYYY-MM-DD`. */
  day: string;
  email: string;
  name: string;
  company: string;
  appVersion: string;
  lastActive: string;
}
/** What the owner keeps of a customer, whatever their install tells. */
export interface OwnersNotes {
  tags: string[];
  note: string;
  unsubscribed: boolean;
  lastEmailedAt: string;
  emailCount: number;
  /** The hash of the last mail: the same one goes out once. */
  lastMail?: string;
}
/** An install as the owner's customer. */
export interface Customer extends BaseRecord, OwnersNotes {
  installId: string;
  name: string;
  company: string;
  email: string;
  phone: string;
  appVersion: string;
  registeredAt: string;
  lastActive: string;
  ownedAccounts: number;
  emailsSent: number;
  retentionDays: number;
}

export function notesOf({
  tags = [],
  note = '',
  unsubscribed = false,
  lastEmailedAt = '',
  emailCount = 0,
  lastMail,
}: Partial<Customer>): OwnersNotes {
  return { tags, note, unsubscribed, lastEmailedAt, emailCount, ...(lastMail && { lastMail }) };
}

/** An install that the owner took off the list. Its id is the install's, in lower case. */
export interface RemovedInstall extends BaseRecord {
  installId: string;
  name: string;
  company: string;
  email: string;
  /** Come back with the install. */
  notes?: OwnersNotes;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    usage_report: StoredReport;
    usage_history: UsageDay;
    customer: Customer;
    removed_install: RemovedInstall;
  }
}
