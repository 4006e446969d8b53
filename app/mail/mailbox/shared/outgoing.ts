import type { MailServer } from './providers.ts';

/** A file on its way out. */
export interface OutgoingFile {
  /** At most 140 characters. */
  name: string;
  mime: string;
  /** The content in base64. */
  data: string;
  /** The Content-ID, without angle brackets, of a picture that the HTML shows. */
  cid?: string;
  inline?: boolean;
}

export interface OutgoingMessage {
  /** `Name <address>` or a bare address. */
  from: string;
  to: string[];
  cc?: string[];
  bcc?: string[];
  subject: string;
  html?: string;
  text?: string;
  attachments?: OutgoingFile[];
  /** Further headers by name, such as `In-Reply-To` and `References`. */
  headers?: Record<string, string>;
  /** What a calendar program takes in place of the text: `REPLY` with the calendar that answers an invitation. */
  calendar?: { method: string; text: string };
}

/** An address with its name, whatever marks stand in that: a mail program would read some of them as part of the address. */
export function named(address: string, name = ''): string {
  const safe = name.replace(/["\\\r\n]/g, '').trim();
  return safe ? `"${safe}" <${address}>` : address;
}

/** Whom and what a message is about, for the features that keep a record of it. */
export interface SendAbout {
  contactId?: string | undefined;
  entityType?: string | undefined;
  entityId?: string | undefined;
  sequenceId?: string | undefined;
  sequenceName?: string | undefined;
  stepNum?: number | null | undefined;
  totalSteps?: number | null | undefined;
  /** Whom an invite to a zone went to: `team`, `partner` or `buyer`. */
  viewerKind?: string | undefined;
}

/** A body that reports its opens and clicks: its token, the install's tracking id, and where its links lead. */
export interface Tracked {
  token: string;
  pid: string;
  links: string[];
}

/** A message as the rest of the app hands it over: who it is from follows from the mailbox that sends it. */
export interface MailToWrite extends Omit<OutgoingMessage, 'from'> {
  from?: string;
  /** The name beside the mailbox's address, where it isn't the user's own. */
  fromName?: string;
  /** `smtp`, `gmail`, `outlook` and the like; as the settings say when absent. */
  method?: string;
  /** The linked mailbox to send from. */
  fromAccount?: string;
  about?: SendAbout;
  tracked?: Tracked;
  /** False where neither opens nor clicks are to be reported. */
  track?: boolean;
  /** Awaited at the last moment at which the message, given as it leaves, has certainly not gone. */
  onLeaving?(message: MailToWrite): unknown;
}

/** What decides the mailbox that a message leaves from. */
export type Leaving = Pick<MailToWrite, 'method' | 'fromAccount'>;

/**
 * What a mail is to those who get it, which every sender says. `personal`: the user presses Send for this one, and any warning
 * stood on their screen. `service`: it answers what they did, or they count on it. `outreach`: it goes by itself, or to many with
 * one press, and so only to whom may still be written to. That is asked at the last moment, for the mail may have waited.
 */
export type MailPurpose = 'personal' | 'service' | 'outreach';

export interface MailToSend extends MailToWrite {
  purpose: MailPurpose;
}

/** How a message leaves: the user's SMTP server, the Gmail API or Microsoft Graph. */
export type SendMethod = 'smtp' | 'gmailapi' | 'graph';

export interface SendChoice {
  /** Empty when nothing can send; another text is what the caller asked for. */
  method: SendMethod | '' | (string & {});
  smtpReady: boolean;
  gmailApiReady: boolean;
  graphReady: boolean;
  /** The SMTP server of the primary mailbox. */
  provider: MailServer | null;
}

/** Somebody for whom the server would not take a message, and its words. */
export interface RefusedRecipient extends Pick<NotSent, 'isDeadAddress'> {
  address: string;
  reason: string;
}
/** A message that a mail service took. */
export interface Accepted {
  ok: true;
  messageId?: string;
  /** The others have the message. */
  refused?: RefusedRecipient[];
}
export interface Sent extends Accepted {
  via: SendMethod;
  from: string;
  /** The mailbox that sent it, in lower case. */
  accountEmail: string;
  /** The token of its tracked row. */
  trackId?: string;
}
export interface NotSent {
  ok: false;
  error: string;
  /**
   * `later`: nothing went out, and nobody refused it for good. `unknown`: the connection broke while it was leaving. `held`: the
   * person is not to be written to, and `error` says why; it neither went nor failed. Absent for a refusal.
   */
  outcome?: 'later' | 'unknown' | 'held';
  /** The trouble is the mailbox's and not this message's: the next would fare no better. */
  isOffline?: boolean;
  /** The mailbox refused the sign-in, or sends no more for now. To be asked again and again it would lock the account. */
  isShut?: boolean;
  /** The server knows no such address. As it said so at once, no report of it follows. */
  isDeadAddress?: boolean;
}
export type SendAnswer = Sent | NotSent;
