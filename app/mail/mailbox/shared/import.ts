import { route, type Route } from '#core/shared/route.ts';

type Maybe = string | undefined;

/** A file of such a message, its content in base64. */
export interface ImportedFile {
  name?: string;
  mime?: string;
  b64?: string;
  data?: string;
}

/** A message that is logged without a mailbox: a reply saved as a file, or one found elsewhere. */
export interface ImportedMail {
  companyId?: Maybe;
  /** `outbound` for one that the user wrote. */
  direction?: Maybe;
  /** Address lines. */
  from?: Maybe;
  to?: Maybe;
  cc?: Maybe;
  contactEmail?: Maybe;
  subject?: Maybe;
  body?: Maybe;
  html?: Maybe;
  sentAt?: Maybe;
  messageId?: Maybe;
  /** Where it came from, such as `eml-export`. */
  source?: Maybe;
  attachments?: ImportedFile[] | undefined;
}

/** By what an imported message is known already; empty when it is new. */
export type Duplicate = 'message-id' | 'signature' | '';

export const importRoute: Route<ImportedMail, { ok: true; id: string; duplicate: Duplicate }> = route('POST', '/api/email/import');

/** A message as the search in Outlook found it. */
export interface OutlookMail extends Omit<ImportedMail, 'direction' | 'contactEmail' | 'source'> {
  /** The correspondent's address. */
  address: string;
  folder?: Maybe;
}

export const outlookImportRoute: Route<
  { emails: OutlookMail[]; domain?: Maybe },
  { ok: true; created: number; skipped: number; unknown: number }
> = route('POST', '/api/outlook-import');

/** What became of a message that came as a file. */
export interface EmlImported {
  ok: true;
  /** Of the new mail, or of the one on file that it repeats. */
  id: string;
  subject: string;
  from: string;
  /** The other party: the sender, or the recipient of a mail that the user wrote. */
  party: { email: string; name: string };
  /** Empty when it matches no account. */
  companyName: string;
  duplicate: boolean;
  dupId?: string;
  dupVia?: Duplicate;
  /** The one on file was archived, and is back in the inbox. */
  unarchived?: boolean;
}
/** The body is the message, byte for byte. */
export const importEml: Route<object, EmlImported> = route('POST', '/api/email/import-eml');
