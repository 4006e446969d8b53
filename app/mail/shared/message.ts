import type { BaseRecord } from '#core/shared/records.ts';

/** What mails have in common, whichever table holds them. */
export interface MailRow extends BaseRecord {
  messageId?: string;
  inReplyTo?: string;
  references?: string;
  /** The mailbox it belongs to. */
  accountEmail?: string;
  from?: string;
  to?: string | string[];
  cc?: string;
  subject?: string;
  body?: string;
  html?: string;
  companyId?: string;
  contactId?: string;
  contactEmail?: string;
}

/** A message that the sync brought from a mailbox. */
export interface Email extends MailRow {
  fromName?: string;
  /** The bare address of the other party. */
  addr?: string;
  dir?: string;
  date?: string;
  snippet?: string;
  inboxUnread?: boolean;
}

/** A message of the app's own: sent, scheduled or a draft. */
export interface EmailSend extends MailRow {
  status?: string;
  kind?: string;
  source?: string;
  via?: string;
  fromAddr?: string;
  email?: string;
  contactName?: string;
  sentAt?: string;
  trackId?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    email: Email;
    email_send: EmailSend;
  }
}

const neverWent = new Set(
  'draft discarded pending scheduled approved queued failed error cancelled canceled rejected paused skipped generated superseded'.split(' '),
);

/** Whether a row of `email_send` is a mail that went out or came in, and no draft, queued or failed one. */
export function _mailHappened({ status }: EmailSend): boolean {
  return !neverWent.has(String(status ?? '').trim().toLowerCase());
}

/** The address of the other party, in lower case; empty when the row names none. */
export function otherAddress(row: MailRow & { fromAddr?: string; addr?: string }): string {
  const text = row.contactEmail || row.from || row.fromAddr || row.addr || '';
  return /[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}/.exec(text.toLowerCase())?.[0] ?? '';
}
