import { route, type Route } from '#core/shared/route.ts';
import type { TestSummary } from '#outreach/sequences/shared/ab-test.ts';

/** Shares are fractions from 0 to 1. */
export interface Rates {
  n: number;
  opens: number;
  clicks: number;
  replies: number;
  openRate: number;
  clickRate: number;
  replyRate: number;
}
export interface Group extends Rates {
  key: string;
  label: string;
  /** By which groups are ranked: the reply rate, and the click rate, as far as their size lets one believe them. */
  score: number;
  clickScore: number;
}
/** How many days a bucket holds, in a window of so many. */
export const bucketDays = (days: number): 1 | 7 | 30 => (days <= 60 ? 1 : days <= 400 ? 7 : 30);
export interface Bucket {
  at: string;
  n: number;
  replies: number;
  opens: number;
  clicks: number;
  replyRate: number;
}
export interface StepRow extends Rates {
  step: string | number;
  sends: number;
  tplName: string;
  lastAt: string;
  /** Those that went out more than three days ago, whose opens have come in. */
  matureN: number;
}
export interface SequenceRow extends Group {
  seqId: string;
  sends: number;
  tracked: number;
  steps: StepRow[];
}
export interface Factor {
  key: string;
  label: string;
  withN: number;
  withoutN: number;
  withReply: number;
  withoutReply: number;
  replyLift: number;
  significant: boolean;
  p: number;
  withClick: number;
  withoutClick: number;
  clickLift: number;
  clickSignificant: boolean;
}
export interface SendAnalytics {
  ok: true;
  window: { days: number; sends: number; from: string };
  totals: Rates & { suspectOpens: number };
  series: Bucket[];
  hours: (Rates & { hour: number })[];
  dows: (Rates & { dow: number })[];
  subjects: Group[];
  openings: Group[];
  templatePerformance: Group[];
  factors: Factor[];
  sequences: SequenceRow[];
  seqNames: string[];
  acctNames: string[];
  abTests: TestSummary[];
}
export interface Scope {
  days?: number;
  /** `all`, `__seq__`, `__none__` or the name of a sequence. */
  seq?: string;
  /** `all` or the address that it was sent from. */
  acct?: string;
}
export const sendAnalytics: Route<Scope, SendAnalytics> = route('GET', '/api/email/analytics');

/** `ok` false with `unknown` is no absence: it could not be looked up. */
export interface DnsCheck {
  ok: boolean;
  unknown: boolean;
}
export interface DnsBlock {
  domain: string;
  account: string;
  /** The domain is a free-mail provider's, which looks after it. */
  freebie: boolean;
  mx: (DnsCheck & { hosts: string[] }) | null;
  spf: (DnsCheck & { record: string; viaGoogle: boolean }) | null;
  dmarc: (DnsCheck & { policy: string; record: string }) | null;
  dkim: (DnsCheck & { found: string[]; probed: string[] }) | null;
  checkedAt: string;
}
export interface Finding {
  where: string;
  level: 'warn' | 'info';
  issue: string;
  detail: string;
}
export interface Deliverability {
  ok: true;
  /** Null where no account to send from is set up. */
  dns: DnsBlock | null;
  sending: {
    sends: number;
    opened: number;
    replied: number;
    bounced: number;
    bounceRate: number;
    undeliverableContacts: number;
    neverEngaged: number;
    neverEngagedShare: number;
    byDay: { [day: string]: number };
    domains: { domain: string; sends: number; opens: number; replies: number }[];
  };
  findings: Finding[];
}
export const deliverability: Route<{ days?: number }, Deliverability> = route('GET', '/api/deliverability');

interface Results {
  deals: number;
  won: number;
  lost: number;
  /** In percent, as everywhere in this answer. */
  winRate: number;
}
export interface PipelineAnalytics {
  ok: true;
  totals: {
    open: number;
    openValue: number;
    won: number;
    wonValue: number;
    lost: number;
    winRate: number;
    avgCycleDays: number | null;
    medianCycleDays: number | null;
  };
  funnel: { stage: string; reached: number }[];
  velocity: { stage: string; n: number; avgDays: number; medianDays: number }[];
  competition: { contested: Results; uncontested: Results; byCompetitor: (Results & { name: string; wonValue: number })[] };
  byPartner: { partner: string; deals: number; wonValue: number }[];
  sources: SourceRow[];
}
export interface SourceRow extends Results {
  source: string;
  open: number;
  wonValue: number;
  avgCycleDays: number;
}
export const pipelineAnalytics: Route<{ days?: number }, PipelineAnalytics> = route('GET', '/api/pipeline/analytics');

export interface Reason {
  reason: string;
  deal: string;
  company: string;
  amount: number;
  date: string;
}
/** In the sellers' own words, why deals were won and lost. */
export const dealsRetrospective: Route<{ days?: number }, { ok: true; won: Reason[]; lost: Reason[] }> = route(
  'GET',
  '/api/deals/retrospective',
);

export interface LeadFunnel {
  ok: true;
  totals: { leads: number; converted: number; opp: number; closed: number; won: number; lost: number };
  stages: { label: string; count: number }[];
  /** In percent; null where nothing came so far. */
  rates: { convert: number | null; toOpp: number | null; toClose: number | null };
  avgDays: { leadToConvert: number | null; convertToOpp: number | null; oppToClose: number | null };
  bySource: { source: string; lead: number; converted: number; opp: number; closed: number; won: number }[];
  converted: {
    id: string;
    name: string;
    email: string;
    company: string;
    source: string;
    createdAt: string;
    convertedAt: string;
    days: number | null;
    contactId: string;
    contactName: string;
  }[];
}
export const leadFunnel: Route<object, LeadFunnel> = route('GET', '/api/lead-funnel');
