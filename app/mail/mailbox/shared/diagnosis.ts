import { route, type Route } from '#core/shared/route.ts';
import type { MailTable } from './message.ts';

// Why does a mail show where it does? These routes tell, for whoever helps a user; they change nothing.

export interface StampedRow {
  table: MailTable;
  id: string;
  companyId: string;
  company: string;
  subject: string;
}
export interface AccountCounts {
  received: number;
  sent: number;
  lastAt: string;
}
/** The mails that are stamped with an account and mention an address, and how much mail each of those accounts has in all. */
export const stampedFor: Route<{ address: string }, { ok: true; rows: StampedRow[]; accounts: Record<string, AccountCounts> }> = route(
  'GET',
  '/api/mail/diagnosis/address',
);

type Tally<Key extends string = string> = Record<Key, number>;
export type LeftOut = 'account' | 'foldered' | 'hidden' | 'archived' | 'done';
export type HiddenCause = 'deleted' | 'bounce' | 'discarded' | 'other';

export interface SentDiagnosis {
  bySource: Tally;
  byKind: Tally;
  byAccount: Tally;
  /** Each row under the first reason that leaves it out. */
  excluded: Tally<LeftOut>;
  hiddenBreakdown: Tally<HiddenCause>;
  samplesExcluded: Record<string, string | boolean>[];
  /** Of the rows that no reason leaves out. The tab shows all but the drafts. */
  byClass: Tally;
  draftsFiltered: number;
  shown: number;
  sampleNotSent: Record<string, string>[];
}
/** What the Sent tab shows of the app's own mail under an account query, and why it leaves the rest out. */
export const sentDiagnosis: Route<{ acct?: string | undefined }, { ok: true } & SentDiagnosis> = route('GET', '/api/mail/diagnosis/sent');

export interface Trace {
  companyId: string;
  via: 'companyId stamp on row' | 'contact stamp' | 'learned rule' | 'company URL domain' | 'name/subject match' | 'unmatched';
  field?: string;
  address?: string;
  contactId?: string;
  domain?: string;
  addr?: string;
}
/**
 * The first step that gives a mail an account. `filedUnder` is what the app settles on, which also weighs everybody else
 * on the mail, and `contactCompanyId` the account of the contact that the mail is stamped with.
 */
export const traceMail: Route<{ id: string }, { ok: true; filedUnder: string; contactCompanyId: string } & Trace> = route(
  'GET',
  '/api/mail/diagnosis/trace',
);
