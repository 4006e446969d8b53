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
}

/** How a message leaves: the user's SMTP server, the Gmail API or Microsoft Graph. */
export type SendMethod = 'smtp' | 'gmailapi' | 'graph';

export interface SendChoice {
  /** Empty when nothing can send; another text is what the caller asked for. */
  method: SendMethod | '' | (string & {});
  smtpReady: boolean;
  gmailApiReady: boolean;
  graphReady: boolean;
}

export type SendAnswer = { ok: true } | { ok: false; error: string };
