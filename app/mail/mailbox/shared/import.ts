import { route, type Route } from '#core/shared/route.ts';

type Maybe = string | undefined;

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
