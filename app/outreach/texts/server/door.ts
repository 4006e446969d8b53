import { service, type Service } from '#core/server/feature.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import type { RecentText, ThreadRow } from '../shared/routes.ts';

export interface TextStep {
  sch: ScheduledEmail;
  contact: Contact;
  company: Company | null;
  /** The message with its merge variables filled, as plain text. */
  fillVars(message: string): string | Promise<string>;
}
export type TextOutcome =
  | { status: 'sent' }
  | { status: 'deferred'; reason: string; dueAt: string }
  | { status: 'skipped' | 'error'; reason: string };

export interface InboundOutcome {
  contactId: string;
  optOut: boolean;
  consentAt: string;
}

export interface TextSteps {
  /** Sends a text step that is due, if it may go now. The worker has claimed the row, and settles it by the answer. */
  runTextStep(step: TextStep): Promise<TextOutcome>;
  /** A STOP ends the sender's texts; any other text is their agreement. `from` is a number, or the address of an Apple ID. Null where no contact has it. */
  onInboundText(from: string, text: string): Promise<InboundOutcome | null>;
}
export const textSteps: Service<TextSteps> = service('text steps of sequences');

export type ThreadRead = { ok: true; rows: ThreadRow[]; handles: number } | { ok: false; reason: 'no number' | 'no-access' };

/** The Messages app of the user's Mac. Elsewhere every read is empty and every send false; nothing throws. */
export interface Messages {
  _smsThread(number: string, limit?: number): Promise<ThreadRead>;
  _smsRecent(): Promise<RecentText[]>;
  /** Reads the Messages database; null where that can't be done. */
  _smsSql<Row>(statement: string): Promise<Row[] | null>;
  /** `service` is `imessage`, `sms` or `rcs`; any other takes that of the last conversation. */
  _imsgSendText(number: string, text: string, service?: string): Promise<boolean>;
  _imsgSendFile(number: string, path: string, service?: string): Promise<boolean>;
}
export const messages: Service<Messages> = service('texts through Messages');
