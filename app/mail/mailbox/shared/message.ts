import { firstAddress } from '#core/shared/header-addresses.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import { zvSystemAddress } from './system-mail.ts';

/** A file of a stored mail. Older rows name it `filename`. */
export interface StoredFile {
  name: string;
  /** In lower case. */
  mime: string;
  /** Of the base64 text; the byte size where the bytes were never fetched. */
  size: number;
  /** A picture that the HTML shows through `cid:`. */
  inline?: boolean;
  /** The Content-ID without its angle brackets. */
  cid?: string;
  /** The bytes in standard base64. */
  b64?: string;
  /** An invitation. */
  calendar?: boolean;
  /** The bytes are not kept; name and size still tell that the mail had the file. */
  cleared?: boolean;
  /** False once the bytes were cleared. */
  hasFile?: boolean;
  /** The user deleted it: it is neither shown nor fetched again. */
  removed?: boolean;
  filedTo?: string;
  filedAt?: string;
}

/** What a list shows of a mail's files, without their bytes. */
export interface SlimFile {
  name: string;
  mime: string;
  size: number;
  inline: boolean;
  cleared?: true;
  removed?: true;
}

/** What mails have in common, whichever table holds them. */
export interface MailRow extends BaseRecord {
  messageId?: string;
  inReplyTo?: string;
  references?: string;
  /** The mailbox it belongs to, in lower case. */
  accountEmail?: string;
  from?: string;
  to?: string | string[];
  cc?: string;
  bcc?: string;
  subject?: string;
  body?: string;
  html?: string;
  /** How it begins. */
  snippet?: string;
  attachments?: StoredFile[];
  companyId?: string;
  contactId?: string;
  contactEmail?: string;
  /** Microsoft's id of the message; a move gives it a new one. */
  graphId?: string;
  /** Google's id of the message. */
  gmailId?: string;

  /** The inbox folder it is filed in; empty for the main inbox. */
  inboxFolder?: string;
  /** The inbox group that a rule of the user's sends it to. */
  inboxGroup?: string;
  /** Deleted, a bounce, or otherwise kept out of every list. */
  inboxHidden?: boolean;
  inboxArchived?: boolean;
  inboxDone?: boolean;
  deletedAt?: string;
  /** Emptied for a person who was erased: it is never filled again. */
  erased?: boolean;
  /** When it was hidden because its sender is muted. */
  mutedAt?: string;
  isBounce?: boolean;
}

/** A message that the sync brought from a mailbox. */
export interface Email extends MailRow {
  fromName?: string;
  /** The bare address of the other party, in lower case. */
  addr?: string;
  dir?: 'in' | 'out';
  /** In place of `dir` on some rows: `in`, `inbound`, `out` or `outbound`. */
  direction?: string;
  /** `sent` also marks a sent copy. */
  kind?: string;
  source?: string;
  date?: string;
  /** Every plain part, where that is longer than `body`. */
  plainAll?: string;
  /** The delivery status of a failure report. */
  dsnText?: string;
  attMeta?: SlimFile[];
  /** Mail that nobody wrote to the user alone: `bulk`, `event`, `notification`, `newsletter` or `promo`. */
  mailClass?: string;
  listUnsub?: string;
  /** Where its sender wants answers to go, where that is not their own address. */
  replyTo?: string;
  sentBySystem?: boolean;
  /** The user's mail server found that the domain which its sender names did not send it. */
  isForged?: boolean;

  /** The message's number in `imapMailbox`, good only while that folder keeps its `imapValidity`. */
  imapUid?: string | number;
  /** INBOX when absent. */
  imapMailbox?: string;
  imapValidity?: string;
  /** The folder in which it lay before it was deleted here, to which it comes back. */
  imapBefore?: string;
  gmailThreadId?: string;

  inboxUnread?: boolean;
  /** A colour; absent without a flag. */
  flagColor?: string;
  triaged?: boolean;
  snoozedUntil?: string;
}

/** A message of the app's own: sent, scheduled or a draft. */
export interface EmailSend extends MailRow {
  status?: string;
  kind?: string;
  source?: string;
  /** How it left. */
  via?: string;
  fromAddr?: string;
  /** The recipient. */
  email?: string;
  contactName?: string;
  sentAt?: string;
  trackId?: string;
  /** The words without their marks. */
  bodyText?: string;
  /** Of a draft: all that the editor holds. */
  bodyHtml?: string | undefined;
  /** Of a styled draft that was prepared for the user: the signature is put below it once it is known where it leaves from. */
  unsigned?: boolean | undefined;
  /** Of a draft: it was written on after it had been sent or discarded elsewhere, and the user was not told yet. */
  wentElsewhere?: boolean | undefined;
  /** The app stopped while this draft was leaving. */
  mayHaveGone?: boolean | undefined;
  /** The message file that it was written to, within the data folder. */
  emlPath?: string;
  /** The step of a sequence that it was sent for. */
  sequenceId?: string;
  /** A notice that the app wrote and sent by itself. */
  isNotice?: boolean;
  sequenceName?: string;
  stepNum?: number;
  totalSteps?: number;
  /** The event that it was sent for. */
  eventId?: string;
  /** The record of one of the user's own types whose page it was written from, which shows it. */
  recordId?: string | undefined;
  followupId?: string;
  parentSendId?: string;
  /** The received mail that a reply answers. */
  inReplyToEmailId?: string;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    email: Email;
    email_send: EmailSend;
  }
}

const neverWent = new Set(
  'draft discarded pending scheduled approved queued failed error cancelled canceled rejected paused skipped generated superseded'.split(
    ' ',
  ),
);

/** Whether a row of `email_send` is a mail that went out or came in, and no draft, queued or failed one. */
export function _mailHappened({ status }: EmailSend): boolean {
  return !neverWent.has(
    String(status ?? '')
      .trim()
      .toLowerCase(),
  );
}

/** Whether a mail was written to a file in place of being sent, and so is in the hands of the user's mail program. */
export const wentAsFile = ({ status, emlPath }: EmailSend): boolean => status === 'generated' && Boolean(emlPath);

export type MailTable = 'email' | 'email_send';
/** A row of either table. */
export type AnyMail = Email & EmailSend & { at?: string; emlExportedAt?: string };

/** Whether the user is through with a received mail: answered it, filed it away or said that it needs no answer. */
export function wasSettled(mail: AnyMail): boolean {
  const { replied, noreply, triaged, inboxDone, inboxArchived, inboxHidden } = mail;
  return Boolean(replied || noreply || triaged || inboxDone || inboxArchived || inboxHidden);
}

/** Synced mail came in unless it says otherwise; a row of the app's own went out unless it says otherwise. */
export function directionOf(mail: AnyMail, table: MailTable): 'in' | 'out' {
  if (table === 'email') return wasSent(mail) ? 'out' : 'in';
  return [mail.dir, mail.direction, mail.kind, mail.status].some((way) => way === 'in' || way === 'inbound' || way === 'received')
    ? 'in'
    : 'out';
}

export function timeOf({ sentAt, date, at, createdAt }: AnyMail): string {
  return String(sentAt || date || at || createdAt || '');
}

/** Whether a row of `email_send` has left; one that came back had left too. */
export const wentOut = ({ status }: { readonly status?: unknown }): boolean => status === 'sent' || status === 'bounced';

/** Whether a mail went out by itself, as the step of a sequence or a notice does: it answers nobody. */
export const wentByItself = ({ sequenceId, isNotice }: { readonly sequenceId?: unknown; readonly isNotice?: unknown }): boolean =>
  Boolean(sequenceId || isNotice);

/** Whether a row of `email_send` left through the app, was handed to the user's mail program, or never left. */
export function _zvSendClass(row: AnyMail): 'sent' | 'handed_off' | 'unsent' {
  const status = String(row.status ?? '').toLowerCase();
  if (status !== 'generated' && !_mailHappened(row)) return 'unsent';
  if (status === 'handed_off') return 'handed_off';
  if (status === 'generated' || row.kind === 'auto_draft') return row.sequenceId ? 'handed_off' : 'unsent';
  if (['sent', 'imported', 'logged', 'bounced'].includes(status)) return 'sent';
  if (row.emlExportedAt && !row.sentAt) return 'handed_off';
  return row.sentAt || row.messageId || row.via ? 'sent' : 'unsent';
}

/** The address of the other party, in lower case; empty when the row names none. */
export function otherAddress(row: MailRow & { fromAddr?: string; addr?: string }): string {
  const sender = row.from || row.fromAddr || '';
  // A notice of the app's own services is about somebody else.
  const isNotice = row.addr && zvSystemAddress(sender);
  return firstAddress(row.contactEmail || (isNotice ? row.addr : sender) || row.addr || '');
}

/** Whether a synced mail is the user's own, a copy from the Sent folder. */
export function wasSent({ dir, direction, kind }: Pick<Email, 'dir' | 'direction' | 'kind'>): boolean {
  return [dir, direction].some((way) => way === 'out' || way === 'outbound') || kind === 'sent';
}
