/** What became of an event's mails. */
import { route, type Route } from '#core/shared/route.ts';

export type MailOutcome = 'left' | 'bounced' | 'delayed' | 'ooo' | 'clicked' | 'opened' | 'sent';
/** The worst first. */
export const ORDER: readonly MailOutcome[] = ['left', 'bounced', 'delayed', 'ooo', 'clicked', 'opened', 'sent'];
export const isIssue = (status: MailOutcome): boolean => ORDER.indexOf(status) < ORDER.indexOf('clicked');

export interface LoggedSend {
  name: string;
  to: string;
  company: string;
  step: string;
  subject: string;
  /** By a person. */
  opens: number;
  at: string;
  status: MailOutcome;
  contactId: string;
}
/** What went wrong with the mail to one person. */
export interface IssueGroup {
  name: string;
  company: string;
  count: number;
  addresses: string[];
  why: string;
  code: string;
  step: string;
  latestAt: string;
  status: MailOutcome;
  contactId: string;
}
export interface MailCounts {
  sent: number;
  delivered: number;
  opened: number;
  clicked: number;
  /** Only a mail gateway opened their links. */
  scanned: number;
  bounced: number;
  left: number;
  ooo: number;
  delayed: number;
}
export interface EventMailLog {
  ok: true;
  /** The newest first, cut to the limit; the counts are of all. */
  sent: LoggedSend[];
  issues: LoggedSend[];
  issueGroups: IssueGroup[];
  /** The sends that were cancelled because an address came back. */
  cancelled: { name: string; contactId: string; reason: string }[];
  counts: MailCounts;
  queued: number;
  /** Of those who were written to, how many registered; and all who did. */
  registered: number;
  registeredTotal: number;
  recipients: number;
  /** Every day since the first send. */
  days: { day: string; sent: number; opened: number; issues: number }[];
}
export const mailLog: Route<{ type: string; id: string; limit?: number | undefined }, EventMailLog> = route('GET', '/api/events/mail-log');
