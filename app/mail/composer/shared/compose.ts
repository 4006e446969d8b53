import { isAccountKey } from '#mail/inbox/shared/bucket.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import type { FollowUp } from '#outreach/sequences/shared/enrolment.ts';

export type ComposeMode = 'new' | 'reply' | 'replyall' | 'forward';
export const replyStyles = ['threaded', 'messages', 'raw'] as const;
export type ReplyStyle = (typeof replyStyles)[number];

export interface PlannedMail extends FollowUp {
  days: number;
}

/** Mails to schedule once this one has gone, for those of its recipients who are contacts. */
export interface FollowingMails {
  planned: PlannedMail[];
  /** The contacts' ids by their address, in lower case. */
  contacts: Record<string, string>;
}

/** What `_mailCompose` opens the composer with. */
export interface ComposeOptions {
  mode?: ComposeMode | undefined;
  /** The thread context that it works on. `title` and `msgs` count only when there is none under this hash yet. */
  hash?: string | undefined;
  title?: string | undefined;
  msgs?: InboxMessage[] | undefined;
  /** Each of these three, even when empty, takes the place of what a reply would begin with. */
  to?: string | undefined;
  cc?: string | undefined;
  subject?: string | undefined;
  /** Who gets the mail without the others seeing it. */
  bcc?: string | undefined;
  bodyHtml?: string | undefined;
  /** Plain text, where there is no `bodyHtml`. */
  body?: string | undefined;
  /** The account that the mail is filed under. */
  companyId?: string | undefined;
  /** The record of one of the user's own types that shows it too; of a new mail, the one whose page is open when absent. */
  recordId?: string | undefined;
  kind?: string | undefined;
  source?: string | undefined;
  /** The id of the element to draw it in; else the inbox's compose column, else a drawer. */
  mount?: string | undefined;
  draftId?: string | undefined;
  /** The AI writes a first draft. */
  ai?: boolean | undefined;
  attachDocIds?: readonly string[] | undefined;
  followUps?: FollowingMails | undefined;
  /** Is told whom the mail went to in the end. */
  onSent?: ((sent: { to: string; cc: string; subject: string }) => unknown) | undefined;
  /** Takes the composer's host down, in place of the composer itself. */
  onClose?: (() => unknown) | undefined;
}

export interface MailAttachment {
  name: string;
  mime: string;
  /** In bytes. */
  size: number;
  /** In base64. */
  data: string;
}
export const largestFile: number = 5 * 1024 * 1024;
export const largestMail: number = 10 * 1024 * 1024;

/** The message that a mail answers or forwards. */
export interface AnsweredMail {
  id: string;
  mode: ComposeMode;
  messageId?: string | undefined;
  references?: string | undefined;
}

/** A bucket's key as the id of an account; empty for the buckets that are none. */
export function accountKey(key: string | undefined): string {
  return isAccountKey(key) ? key : '';
}
