import { route, type Route } from '#core/shared/route.ts';
import type { InboxFolder, InboxGroup } from '#mail/mailbox/shared/config.ts';
import type { InboxBucket } from './bucket.ts';
import type { InboxMessage } from './message.ts';

/** Whose mail a list shows: nothing for every mailbox, addresses between commas, or `__none__`. */
interface MailboxFilter {
  acct?: string | undefined;
}

/** Who the user is, and which accounts the domains of the listed mail belong to; one that belongs to none is named with an empty text. */
export interface Identities {
  meEmails: string[];
  meDomains: string[];
  domainCompany: Record<string, string>;
  domainCompanyId: Record<string, string>;
  /** The parents of the accounts that are named here, and theirs, by the id of the child. */
  companyParents?: Record<string, string>;
  /** When the user last wrote to each of the senders, in whichever conversation. */
  lastSent?: Record<string, string>;
}

export type UnreadBucket = Pick<InboxBucket, 'key' | 'group' | 'unread'>;

export interface BucketList extends Identities {
  ok: true;
  /** The latest first. */
  buckets: InboxBucket[];
  /** How many mails wait to be filed under an account. */
  toFile: number;
  /** One for each folder, the empty ones too. */
  folderBuckets: InboxBucket[];
  /** Among people alone: the accounts and folders with unread mail, by which the views are counted. */
  unreadBuckets?: UnreadBucket[];
  folders: InboxFolder[];
  groups: InboxGroup[];
}
export const listBuckets: Route<MailboxFilter & { by?: 'company' | 'people' | undefined }, BucketList> = route('GET', '/api/inbox');

export type FlatTab = 'received' | 'sent' | 'all' | 'archived';
export type SortKey = 'date' | 'sender' | 'subject' | 'company';

export interface ListQuery extends MailboxFilter {
  /** A bucket's key, or `__all__` for the flat list. */
  companyId: string;
  /** With `people` the key is a person's. */
  by?: 'company' | 'people' | undefined;
  /** 1 for slim rows. */
  lite?: 1 | undefined;
  /** Without one, every message of the bucket: archived and done ones too. */
  tab?: FlatTab | undefined;
  /** A folder's id or `__flagged__`; the flat list leaves out what lies in folders unless it names one. */
  folder?: string | undefined;
  /** Words to search for, among which `today`, `last week` and the like name a time. */
  q?: string | undefined;
  sort?: SortKey | undefined;
  /** 1 turns the order round. */
  reverse?: 1 | undefined;
  /** 1 for a row a conversation. */
  threads?: 1 | undefined;
  offset?: number | undefined;
  limit?: number | undefined;
}
export interface MessageList extends Identities {
  ok: true;
  /** The messages of the rows asked for. */
  messages: InboxMessage[];
  /** The ids of each row's messages, the one that heads it first. */
  rows: string[][];
  /** How many rows the whole list has. */
  total: number;
  /** The accounts of the listed mail; others are found by `findAccounts`. */
  companies: AccountChoice[];
}
export const listMessages: Route<ListQuery, MessageList> = route('GET', '/api/inbox/company');
/** A list's rows without their messages: for selecting what is not drawn. */
export const listRowIds: Route<ListQuery, { ok: true; rows: string[][] }> = route('GET', '/api/inbox/row-ids');

export interface AccountChoice {
  id: string;
  name: string;
  partner?: boolean;
}
/** At most ten accounts whose name holds the text, those that begin with it first. */
export const findAccounts: Route<{ q: string }, { ok: true; companies: AccountChoice[] }> = route('GET', '/api/inbox/accounts');

/** The whole of one message. */
export const readMessage: Route<{ id: string }, { ok: true; message: InboxMessage }> = route('GET', '/api/inbox/message');
/** The whole of a conversation's messages, in the order asked; ids that name none are left out. */
export const readMessages: Route<{ ids: string[] }, { ok: true; messages: InboxMessage[] }> = route('POST', '/api/inbox/messages');
/** The whole conversation of a message, the oldest first, without `bodyHtml`. */
export const readConversation: Route<{ id: string }, { ok: true; messages: InboxMessage[] } & Pick<Identities, 'lastSent'>> = route(
  'GET',
  '/api/inbox/conversation',
);
/** The bytes of a message's file. */
export const readAttachment: Route<{ id: string; i: number }, Blob> = route('GET', '/api/inbox/attachment');
export const todaysMail: Route<MailboxFilter, { ok: true; in: number; out: number; unread: number }> = route('GET', '/api/inbox/today');

interface Many {
  messageIds: string[];
}
type OneOrMany = Many | { messageId: string };
interface Updated {
  ok: true;
  updated: number;
}
export type Mark = 'replied' | 'forwarded' | 'noreply' | 'noreply_off';

export const markRead: Route<Many & { unread: boolean }, Updated> = route('POST', '/api/inbox/read');
export const markMessage: Route<{ id: string; flag: Mark }, { ok: true }> = route('POST', '/api/inbox/mark');
/** An empty colour clears the flag. */
export const flagMessages: Route<OneOrMany & { color: string }, Updated> = route('POST', '/api/inbox/flag');
/** `changed` are those that were not so before, for an undo. */
export const archiveMessages: Route<OneOrMany & { archived: boolean }, Updated & { changed: string[] }> = route(
  'POST',
  '/api/inbox/archive',
);
/** Corrects whether a stored mail was received or sent. */
export const setDirection: Route<{ id: string; direction: 'inbound' | 'outbound' }, { ok: true }> = route(
  'POST',
  '/api/email/set-direction',
);
export const markDone: Route<Many & { done: boolean }, Updated> = route('POST', '/api/inbox/done');
/** `told` names the service that was told of spam; empty when the mailbox can't be. */
export const deleteMessages: Route<Many & { undo?: boolean; spam?: boolean }, Updated & { told?: string }> = route(
  'POST',
  '/api/inbox/delete',
);
export const discardDraft: Route<{ id: string }, { ok: true }> = route('POST', '/api/drafts/delete');

export interface Filed extends Updated {
  /** Senders whose later mail files itself. */
  learned: number;
  /** Domains that were not remembered, since they are a partner's. */
  partnerDomains: string[];
  /** Other messages of the remembered senders that went along. */
  alsoFiled: number;
}
export const fileMessages: Route<Many & { companyId: string; learnDomain?: boolean; partner?: boolean }, Filed> = route(
  'POST',
  '/api/inbox/tag-bulk',
);
export const pinMessages: Route<{ companyId: string; msgIds: string[] }, { ok: true; company: string; count: number }> = route(
  'POST',
  '/api/inbox/pin-company',
);
export const renameLabel: Route<
  { domain: string; label: string; renameCompany: boolean; companyId: string },
  { ok: true; domainLabels: Record<string, string>; company?: { name: string; unchanged: boolean } }
> = route('POST', '/api/inbox/rename-label');
export const matchCompany: Route<
  { from: string; to: string; subject: string; direction: 'inbound' | 'outbound' },
  { ok: true; companyId: string; companyName: string }
> = route('POST', '/api/email/match-company');

export type ListChange =
  | { action: 'create'; name: string }
  | { action: 'rename'; id: string; name: string }
  | { action: 'delete'; id: string };
export const changeFolders: Route<ListChange, { ok: true; folders: InboxFolder[]; folder?: InboxFolder; released?: number }> = route(
  'POST',
  '/api/inbox/folders',
);
export const changeGroups: Route<
  ListChange & { kind?: 'entity' },
  { ok: true; groups: InboxGroup[]; folders: InboxFolder[]; group?: InboxGroup; released?: number }
> = route('POST', '/api/inbox/groups');
/** An empty `groupId` takes the company out of its group. */
export const assignGroup: Route<{ companyId: string; groupId: string }, { ok: true }> = route('POST', '/api/inbox/group-assign');

export interface FileOfMessage {
  emailId: string;
  idx: number;
}
export const fileDocument: Route<FileOfMessage & { companyId: string }, { ok: true; already: boolean }> = route(
  'POST',
  '/api/inbox/file-doc',
);
/** Fails only where none could be filed; `left` holds those that could not. */
export const fileDocuments: Route<
  { companyId: string; items: FileOfMessage[] },
  { ok: true; filed: number; already: number; left?: FileOfMessage[] }
> = route('POST', '/api/inbox/file-docs');

export const addContact: Route<
  {
    email: string;
    name: string;
    companyId?: string;
    jobTitle?: string;
    phone?: string;
    mobile?: string;
    company?: string;
    explicitHint?: boolean;
    mode?: string;
    /** Where they were met; in the inbox, unless it says otherwise. */
    source?: string;
  },
  { ok: true; already: boolean; contact: { id: string; name: string; companyId: string; company: string } }
> = route('POST', '/api/inbox/add-contact');
export const linkContact: Route<
  ({ emailId: string } | { emailIds: string[] }) & { contactId: string },
  { ok: true; contactName: string; linkedCount: number; bouncedGuess: boolean; contactEmailIsGuess: boolean }
> = route('POST', '/api/emails/link-contact');

/** What the book knows of an address. */
export interface PersonInfo {
  name: string;
  title: string;
  firstName: string;
  lastName: string;
  phone: string;
  otherPhones?: string[];
  /** `opt-out` and `inactive` hold a send up. */
  status: string;
  contactId: string;
  /** An open lead, for somebody who is no contact. */
  leadId?: string;
  companyId: string;
  /** A colleague of the user's. */
  team: boolean;
  /** The address of a photograph. */
  photo?: string;
}
export const enrichPeople: Route<
  { emails: string[] },
  { ok: true; people: Record<string, PersonInfo | null> } & Partial<Pick<Identities, 'companyParents' | 'domainCompany'>>
> = route('POST', '/api/people/enrich');

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** What the inbox calls a mail domain. */
    domainLabels: Record<string, string>;
    /** The names of the companies that the user starred, in any case. */
    starredCompanies: string[];
    /** The addresses of the user's calendar feeds: whoever has one reads the calendar. */
    calIcsGoogle: string;
    calIcsOutlook: string;
    /** The name of the sound for new mail. */
    notifySound: string;
    /** Addresses, `@domain`s and bare domains whose remote pictures are shown. */
    trustedSenders: string[];
  }
}

/** A mail that has just come. One whose mailbox is on both sides of the wall has no side. */
export interface NewMail {
  id: string;
  side: 'work' | 'life' | '';
}
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** The newest first. */
    mail_new: { mails: NewMail[] };
  }
}
