import { route, type Route } from '#core/shared/route.ts';

/** A mail to or from a record's people, as histories show it. */
export interface HistoryMail {
  id: string;
  subject: string;
  /** When it went or came. */
  sentAt: string;
  direction: 'inbound' | 'outbound';
  /** The person it is filed under: on one that went out, who got it. */
  contactId?: string;
  contactName?: string;
  contactEmail?: string;
  from?: string;
  /** How it begins. */
  snippet?: string;
  /** All of its text, once that was asked for. */
  text?: string;
  kind?: string;
  status?: string;
  sequenceName?: string;
  opened?: boolean;
  clicked?: boolean;
  /** What came along, by its place in the mail. */
  files?: { idx: number; name: string; mime: string }[];
  /** Nobody wrote it to the user alone: a newsletter, a notice. */
  mailClass?: string;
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
  /** How many people they went to or came from. */
  contactCount: number;
  /** Pictures of those people, by their address. */
  photos: { [address: string]: string };
}
/** The latest mails with an account, a person or a deal's people, newest first. */
export const recordMail: Route<{ id: string; type?: string }, RecordMail> = route('GET', '/api/entity-emails/:id');
/** The words of some mails, by their ids, which commas part. */
export const mailTexts: Route<{ ids: string }, { texts: { [id: string]: string } }> = route('GET', '/api/mail-texts');
