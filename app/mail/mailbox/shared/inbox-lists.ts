import type { Contact } from '#book/contacts/shared/contact.ts';
import { plainAddress, type Mailboxed } from './account-query.ts';
import type { AnyMail, MailTable } from './message.ts';

/** The buckets that are no company's. Beside them stand `folder:`, `lead:` and `grp:`, each with an id. */
export const bulkKey = '__bulk__';
export const leadsKey = '__leads__';
export const unmatchedKey = '__unmatched__';

/** One row of the inbox's list of companies, or of people. */
export interface InboxBucket {
  key: string;
  /** Empty where the bucket is no company's. In the list of people: the contact's id. */
  companyId: string;
  name: string;
  url: string;
  partner: boolean;
  /** The record type of the company, or `lead`. */
  etype: string;
  /** The inbox group that it shows under. */
  group: string;
  placeKind: string;
  hasLogo: boolean;
  inCount: number;
  outCount: number;
  total: number;
  unread: number;
  lastAt: string;
  lastInAt: string;
  leadId?: string;
  leadName?: string;
}

type Flag = 0 | 1;

/** What the mail index knows of one message: enough to count, filter, sort and thread it without reading it. */
export interface IndexedMail extends Mailboxed {
  tbl: MailTable;
  id: string;
  /** The company it is filed under, by its stamp or by who is on it; empty when none. */
  acct: string;
  dir: 'in' | 'out';
  at: string;
  /** The address of the other party. */
  addr: string;
  /** Its Message-ID, that of the mail it answers, and the first of its references. */
  msgid: string;
  irt: string;
  root: string;
  /** Hidden or deleted. */
  gone: Flag;
  contact: string;
  /** The key of its bucket, whether it counts as unread there, which nothing does that was filed away, and whether lists show it: no draft, and no synced copy of an own send. */
  bk: string;
  bun: Flag;
  bok: Flag;
  /** Its key in the list of people, a contact's id or `em:` and an address, and whether it counts there. */
  pty: string;
  pok: Flag;
  /** For Reply Triage: a received mail that it may list, an imported reply, a draft, and the mailbox a mail arrived in. */
  tri: Flag;
  imp: Flag;
  drf: Flag;
  /** Went out as far as the app knows. What was handed to a mail program as a file did not: once sent, its copy comes from there. */
  snt: Flag;
  acc: string;
  folder: string;
  /** The colour of its flag; empty without one. */
  flag: string;
  archived: Flag;
  done: Flag;
  /** How the subject begins, and the header line of the other party: what lists sort by. */
  subject: string;
  who: string;
}

/** A message as the flat list draws it: no HTML, no bytes, and the first 3,000 characters of its text. */
export type LiteMail = Omit<AnyMail, 'html' | 'attachments'> & { attN: number };

export interface DayCount {
  received: number;
  sent: number;
  /** Of whatever day. */
  unread: number;
}

/** A contact's addresses in lower case: its own two, then those that were guessed for it. */
export function _cAddrs({
  email,
  altEmail,
  emailCandidates,
}: Pick<Contact, 'email' | 'altEmail'> & { emailCandidates?: unknown }): string[] {
  const guessed = Array.isArray(emailCandidates) ? emailCandidates.map((one: { address?: string } | null) => one?.address) : [];
  return [email, altEmail, ...guessed].map(plainAddress).filter(Boolean);
}
