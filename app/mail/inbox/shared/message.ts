import type { SlimFile } from '#mail/mailbox/shared/message.ts';
import type { Segment } from '#mail/mailbox/shared/reading/segments.ts';

/** A file of a message as the inbox lists it; its bytes come from the attachment route. */
export interface Attachment extends SlimFile {
  /** Its place among the message's files. */
  idx: number;
  /** Its bytes are here, so it can be opened and filed. */
  hasFile: boolean;
  /** It is among an account's documents already. */
  filed: boolean;
}

/** Somebody who stands on a message's envelope. */
export interface MessagePerson {
  email: string;
  name: string;
  jobTitle?: string;
  /** There is a contact with this address. */
  inDb: boolean;
}

export interface InlineImage {
  cid: string;
  mime: string;
  b64: string;
  inline: boolean;
}

/**
 * A message of `email` or `email_send` as the inbox's routes deliver it. Lists hold slim rows, which end at `attN`; the
 * fields after it come with the whole message.
 */
export interface InboxMessage {
  id: string;
  dir: 'in' | 'out';
  /** The headers as they were written: names, brackets and commas. */
  from: string;
  /** Where its sender wants answers to go, where that is not `from`. */
  replyTo?: string | undefined;
  to: string;
  cc?: string;
  /** The bare address of the other party. */
  addr?: string;
  contactId?: string;
  contactEmail?: string;
  contactName?: string;
  /** The account it is filed under, by hand or by the rules; empty for none. */
  companyId?: string;
  /** The keys of the buckets that count it, among companies and among people. */
  bucket?: string;
  party?: string;
  /** Which of the user's mailboxes holds it. */
  accountEmail?: string;
  subject: string;
  /** An ISO time. */
  at: string;
  /** The sender's own words, as plain text; at most 3,000 characters in a slim row. */
  body?: string;
  /** How it begins, on one line. */
  snippet?: string;
  summary?: string;
  messageId?: string;
  inReplyTo?: string;
  references?: string;
  mailClass?: string;
  /** "via events@" on what one of the app's services sent for the user. */
  relay?: string;

  /** Both say the same, and are set together. */
  unread?: boolean;
  inboxUnread?: boolean;
  /** The unread messages of the conversation that this one heads in a list. */
  _thrUnread?: number;
  replied?: boolean;
  forwarded?: boolean;
  noreply?: boolean;
  archived?: boolean;
  done?: boolean;
  flagColor?: string;
  inboxFolder?: string;
  attMeta?: SlimFile[];
  /** How many files it has, signature pictures among them. */
  attN?: number;

  attachments?: Attachment[];
  /** All of its plain text, the quoted history too. */
  bodyText?: string;
  /** The history that was trimmed off `body`. */
  quoted?: string;
  /** Its own words first, then the messages quoted under them. */
  segments?: Segment[];
  people?: MessagePerson[];
  /** Cleaned of all that runs, with the pictures that came along in it; empty for a mail of plain text. */
  bodyHtml?: string;
  /** `bodyHtml` names pictures on the web. */
  remote?: boolean;
  /** Only the route for one message sends these. */
  inlineImgs?: InlineImage[];
}

/** Whom an answer to a message reaches first: its sender, or where they want answers to go. */
export function answerLine({ dir, from, replyTo }: Pick<InboxMessage, 'dir' | 'from' | 'replyTo'>): string {
  return (dir === 'in' && replyTo) || from;
}

/** What a flag's colour may be made of: it is written into styles. */
export const flagColour: RegExp = /^[\w .:@#(),%+-]{0,40}$/;

declare module '#mail/mailbox/shared/message.ts' {
  interface MailRow {
    replied?: boolean;
    forwarded?: boolean;
    /** The user said that it needs no answer. */
    noreply?: boolean;
    /** The user pinned it to its `companyId`. */
    companyPinned?: boolean;
    /** When it was reported as spam; it is hidden like deleted mail. */
    spamAt?: string;
  }
}
