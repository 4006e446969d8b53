/** Mail that is written to `.eml` files for the user's mail program to send, and the Outlook program on this computer. */
import { route, type Route } from '#core/shared/route.ts';
import type { MailAttachment } from '#mail/composer/shared/compose.ts';
import type { OutlookMail } from '#mail/mailbox/shared/import.ts';
import type { HistoryMail } from '#mail/mailbox/shared/record-mail.ts';

type Maybe = string | undefined;

/** An id or an address is enough for somebody on file; the other fields count for those who are not. */
export interface Recipient {
  id?: Maybe;
  contactId?: Maybe;
  email?: Maybe;
  name?: Maybe;
  firstName?: Maybe;
  lastName?: Maybe;
  company?: Maybe;
  companyId?: Maybe;
  url?: Maybe;
  jobTitle?: Maybe;
}

export interface Objection {
  name: string;
  email: string;
  reason: string;
}
export interface Checked {
  ok: true;
  /** Who must not be written to. */
  blocked: Objection[];
  warnings: Objection[];
}
export const checkContacts: Route<{ contacts: Recipient[]; followupId?: Maybe; templateRel?: Maybe }, Checked> = route(
  'POST',
  '/api/check-contacts',
);

export interface Generated {
  ok: true;
  generated: { file: string; email: string; contactId: string }[];
}
interface Wanted {
  contacts: Recipient[];
  /** Shows the folder once the files are there: nobody would find it by its name. */
  openFolder?: boolean | undefined;
}
export interface OneoffRequest extends Wanted {
  /** In place of the template's own, when it is not empty. */
  subject?: Maybe;
  /** A template of the library, or else a body of its own. */
  followupId?: Maybe;
  htmlBody?: Maybe;
  attachments?: MailAttachment[] | undefined;
}
/** Each writes one file a person into the data folder's `out`, and none while anybody is blocked. */
export const generateOneoff: Route<OneoffRequest, Generated> = route('POST', '/api/generate-oneoff');
export const generateEmls: Route<Wanted & { templateRel: string; subject?: Maybe }, Generated> = route('POST', '/api/generate-emls');

/** The latest mails with one address, or with a whole domain. */
export const searchOutlook: Route<{ address?: Maybe; domain?: Maybe }, { ok: true; emails: OutlookMail[] }> = route(
  'GET',
  '/api/outlook-search',
);
export const openInOutlook: Route<{ folder?: Maybe; address?: Maybe; subject?: Maybe }, { ok: true }> = route(
  'GET',
  '/api/open-outlook-email',
);
export const contactHistory: Route<{ email: string }, { ok: true; history: HistoryMail[] }> = route('GET', '/api/contact-history');
