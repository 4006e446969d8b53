/** Whom the user wrote to, how often, and what came of it. */
import { route, type Route } from '#core/shared/route.ts';
import type { BrandKit } from './brand-kit.ts';
import type { ReportFilter } from './report-values.ts';

export type ContactOutcome = 'Call ✓' | 'Opp ✓' | 'Replied' | 'Active';
export interface ActivityContact {
  id: string;
  firstName?: string;
  lastName?: string;
  email?: string;
  jobTitle?: string;
  linkedIn?: string;
  company?: string;
  url?: string;
  status?: string;
  emailCount: number;
  /** The day of the newest mail; empty when unknown. */
  lastEmail: string;
  outcome: ContactOutcome;
}
export interface ActivityCompany {
  company: string;
  url: string;
  contacts: ActivityContact[];
  totalEmails: number;
}

/** Imported contacts bring the two under other names. */
interface Outreach {
  callBooked?: unknown;
  call_booked?: unknown;
  oppCreated?: unknown;
  opportunityCreated?: unknown;
  status?: unknown;
  [field: string]: unknown;
}
export function outcomeOf({ callBooked, call_booked, oppCreated, opportunityCreated, status }: Outreach): ContactOutcome {
  const isYes = (value: unknown): boolean => /^yes$/i.test(String(value ?? ''));
  const words = String(status ?? '');
  if (isYes(callBooked || call_booked) || /call.?booked/i.test(words)) return 'Call ✓';
  if (isYes(oppCreated || opportunityCreated) || /\bopp/i.test(words)) return 'Opp ✓';
  return /^replied$/i.test(words) ? 'Replied' : 'Active';
}

export interface ActivityReport {
  title: string;
  brand?: BrandKit;
  /** The last so many, where the report isn't about all time. */
  days?: number;
  companies: ActivityCompany[];
}
export const contactActivity: Route<
  {
    filters?: { [field: string]: ReportFilter } | undefined;
    days?: number | undefined;
    brandId?: string | undefined;
    title?: string | undefined;
  },
  { ok: true } & ActivityReport
> = route('POST', '/api/report/contact-activity');

/** The outreach of one account manager, or of another group of accounts. */
export interface AccountGroup {
  nam: string;
  companies: ActivityCompany[];
  contacts: number;
  emails: number;
}
/** What the account reports can be grouped by. */
export const accountGroupings = {
  nam: 'Account Manager',
  account_owner: 'Account owner',
  account_team: 'Account team',
  company: 'Company',
  status: 'Status',
  personState: 'State',
} as const;
export type AccountGrouping = keyof typeof accountGroupings;

export interface AccountReportAsk {
  days: number;
  groupBy?: AccountGrouping | undefined;
  /** Only this group. */
  filterValue?: string | undefined;
  /** Only the groups' names and counts. */
  namesOnly?: boolean | undefined;
}
export const accountReport: Route<AccountReportAsk, { ok: true; nams: AccountGroup[]; fields: AccountGrouping[] }> = route(
  'GET',
  '/api/nam-report-data',
);
export const accountPdf: Route<{ html: string; filename: string }, never> = route('POST', '/api/nam-report-pdf');

export interface ReportMail {
  nam: string;
  /** May be empty: the mail program asks then. */
  recipient: string;
  subject: string;
  htmlBody: string;
  textBody: string;
  attachPdf: boolean;
}
/** Writes a mail that nobody has sent yet into the data folder's `out`, and its PDF beside it. */
export const accountMail: Route<ReportMail, { ok: true; file: string; pdfSidecar?: string }> = route('POST', '/api/nam-report-eml');

/** Mail with one account of a team member. */
export interface MemberAccount {
  companyId: string;
  name: string;
  sent: number;
  received: number;
  lastAt: string;
}
/** The accounts whose team lists a person, with the mail that went to and came from each. */
export const memberMail: Route<{ member: string }, { ok: true; accounts: MemberAccount[]; totals: { sent: number; received: number } }> =
  route('GET', '/api/report/team-member-emails');
