import { route, type Route } from '#core/shared/route.ts';
import type { AnyMail } from './message.ts';
import type { Segment } from './reading/segments.ts';

export const noSubject = '(no subject)';

/** A mail to or from a record's people, as histories show it. */
export interface HistoryMail {
  id: string;
  subject: string;
  /** When it went or came. */
  sentAt: string;
  direction: 'inbound' | 'outbound';
  dir?: 'in' | 'out';
  /** The headers by which mails are put into threads. */
  messageId?: string;
  inReplyTo?: string;
  references?: string;
  /** The person it is filed under: on one that went out, who got it. */
  contactId?: string;
  contactName?: string;
  contactEmail?: string;
  from?: string;
  to?: string;
  cc?: string;
  /** How it begins. */
  snippet?: string;
  /** All of its text, once that was asked for. */
  text?: string;
  kind?: string;
  status?: string;
  source?: string;
  archived?: boolean;
  sequenceName?: string;
  stepNum?: number;
  totalSteps?: number;
  opened?: boolean;
  /** It was opened by a machine, as it seems. */
  openSuspect?: boolean;
  clicked?: boolean;
  /** A scanner followed its links, which is no click. */
  clickScanned?: boolean;
  /** What came along, by its place in the mail. */
  files?: { idx: number; name: string; mime: string }[];
  /** Nobody wrote it to the user alone: a newsletter, a notice. */
  mailClass?: string;
  /** It came to or left the user's private mailbox: nobody else is shown it. */
  isPrivate?: boolean;
}
/** The mails of one conversation, oldest first. */
export interface MailThread {
  key: string;
  subject: string;
  msgs: HistoryMail[];
  n: number;
  out: number;
  in: number;
  /** How many different people they are filed under. */
  people: number;
  opened: number;
  clicked: number;
  /** A sequence sent one of them. */
  seq: boolean;
  last: string;
}

export interface RecordMail {
  emails: HistoryMail[];
  /** How many the record has in all, of which `emails` are the latest. */
  total: number;
  /** How many people they went to or came from. */
  contactCount: number;
  /** Pictures of those people, by their address. */
  photos: { [address: string]: string };
}
/** The latest mails with an account, a person or a deal's people, newest first. */
export const recordMail: Route<{ id: string; type?: string }, RecordMail> = route('GET', '/api/entity-emails/:id');
/** The words of some mails, by their ids, which commas part. */
export const mailTexts: Route<{ ids: string }, { texts: { [id: string]: string } }> = route('GET', '/api/mail-texts');

/** A whole mail. One that was synced comes in the fields of the app's own, with its text cut into the messages of its thread. */
export type MailDetail = AnyMail & { segments?: Segment[] | undefined; fromInbox?: true };
export const emailDetail: Route<{ id: string }, { ok: true; email: MailDetail }> = route('GET', '/api/email-detail');
