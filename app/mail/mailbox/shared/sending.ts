import { route, type Route } from '#core/shared/route.ts';

export interface SendRequest {
  /** `personal` for what the user sends with a press of its own, `outreach` where one press writes to many. */
  purpose: 'personal' | 'outreach';
  /** Addresses between commas, or a list of them; names may stand before addresses in angle brackets. */
  to?: string | string[] | undefined;
  cc?: string | string[] | undefined;
  bcc?: string | string[] | undefined;
  subject?: string | undefined;
  /** Its pictures may be `data:` addresses; `{{signature}}` becomes the saved signature. */
  html?: string | undefined;
  text?: string | undefined;
  /** Files, each with `name`, `mime` and its content as `data` in base64: 5 MB each, 10 MB in all. */
  attachments?: unknown;
  /** Where the sent mail is filed; as its recipients tell when absent. */
  companyId?: string | undefined;
  contactId?: string | undefined;
  contactEmail?: string | undefined;
  /** The event that it is sent for. */
  eventId?: string | undefined;
  /** The record of one of the user's own types whose page it was written from. */
  recordId?: string | undefined;
  /** What sort of send it is, such as `reply`, and the feature that sends it. */
  kind?: string | undefined;
  source?: string | undefined;
  /** The Message-ID of the answered message, and that message's own references. */
  inReplyTo?: string | undefined;
  references?: string | undefined;
  fromAccount?: string | undefined;
  /** The draft that the mail was written in; it leaves the drafts once the mail has gone. */
  draftId?: string | undefined;
  /** Who writes in the window that sends, and the last save of the draft that it knows of. */
  draftSeen?: { writer: string; edition?: string | undefined } | undefined;
  method?: string | undefined;
  /** False where neither opens nor clicks are to be reported. */
  track?: boolean | undefined;
  /** The test message of the settings. */
  test?: boolean | undefined;
  /** Sends nothing; only tells whether and how mail would leave. */
  dryRun?: boolean | undefined;
}
export interface SendResult {
  ok: true;
  /** The way that the message took. */
  via?: string;
  /** It stands on an account's page now. */
  filed?: boolean;
  /** What did not go with it: files that were too large, recipients that the mail server refused. */
  warning?: string;
  dryRun?: true;
  method?: string;
}
export const sendEmail: Route<SendRequest, SendResult> = route('POST', '/api/email/send');

/** Whether a mailbox is set up to send from, and its address. */
export const sendReady: Route<object, { ready: boolean; from: string }> = route('GET', '/api/email/send-ready');

export interface LoginToTest {
  provider?: string | undefined;
  email?: string | undefined;
  /** The configuration's mask stands for the stored password. */
  appPassword?: string | undefined;
  loginAs?: string | undefined;
  smtpHost?: string | undefined;
  smtpPort?: string | number | undefined;
  imapHost?: string | undefined;
  imapPort?: string | number | undefined;
}
export interface LoginTest {
  ok: boolean;
  /** Empty when it worked. */
  error: string;
}
export interface LoginTests extends LoginTest {
  smtpOk: boolean;
  imapOk: boolean;
  smtp: LoginTest;
  imap: LoginTest;
}
/** Signs in to the sending and the receiving server, without sending or storing anything. */
export const testLogin: Route<LoginToTest, LoginTests> = route('POST', '/api/email/test');

declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** A mail was sent, handed to the mail program as a file, or put on file by a sequence. */
    mail_changed: object;
  }
}
