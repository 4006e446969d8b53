import type { Config } from '#core/shared/config.ts';
import type { ExtraInbox, InboxFolder, InboxGroup } from '#mail/mailbox/shared/config.ts';
import type { InboxBucket } from '../shared/bucket.ts';
import type { InboxMessage } from '../shared/message.ts';
import type { PersonInfo, UnreadBucket } from '../shared/routes.ts';

/** A mail that waits under Drafts. */
export interface Draft {
  id: string;
  to?: string;
  subject?: string;
  companyId?: string;
  /** `user_draft` when the user saved it; any other is a reply that the app prepared. */
  kind?: string;
  bodyHtml?: string;
  /** Older drafts have plain text alone. */
  body?: string;
  status?: string;
  updatedAt?: string;
}

export interface InboxState {
  /** The configuration as this window last read it; null until then. */
  _zvCfgCache: Config | null;
  /** Null until the configuration is read. */
  _trustedSenders: string[] | null;
  _extraInboxes: ExtraInbox[] | null;
  /** The one mailbox in view, for a reply to leave from; empty for all. */
  _inboxAcct: string;

  /** The view: `inbox`, `business`, `people`, `folders`, `files`, or `grp:` and a group's id. */
  _inboxBox: string;
  /** Whether lists show conversations or single messages. */
  _inboxView: 'threads' | 'messages';
  /** The bucket that is chosen in the view. */
  _inboxSel: string;
  /** The bucket whose mail is open, and its name; empty in the flat list. */
  _inboxCurKey: string;
  _inboxCurName: string;
  _inboxCurThreadHash: string;
  _inboxSearchQ: string;
  _inboxBuckets: InboxBucket[];
  /** Among people, what is unread of each account and folder; null while the buckets themselves tell it. */
  _inboxUnread: UnreadBucket[] | null;
  /** How many mails wait to be filed. */
  _inboxToFileN: number;
  _inboxFolders: InboxFolder[];
  _inboxGroups: InboxGroup[];
  /** Where the Files view opens: `c:` and a company's id, `f:` and a folder's, or empty for the top. */
  _inboxFilesOpenKey: string;
  _zvFilesHighlightDoc: string;

  /** The messages of the flat list that have been loaded. A load replaces the list, and never changes it in place. */
  _inboxFlatMsgs: InboxMessage[];
  /** The messages of the open bucket; replaced likewise. */
  _inboxThreadMsgs: InboxMessage[];
  /** The hashes of the open bucket's conversations as they are listed, and of those that nobody answered. */
  _inboxThreadOrder: string[];
  _inboxOneWayOrder: string[];
  _inboxDraftsCache: Draft[];
  /** Null when they must be counted again. */
  _inboxDraftsN: number | null;

  _inboxMeEmails: string[];
  _inboxMeDomains: string[];
  /** The name and the id of the account that a mail domain is filed under. */
  _inboxDomainCompany: Record<string, string>;
  _inboxDomainCompanyId: Record<string, string>;
  /** The parent of an account, by the account's id. */
  _inboxCompanyParents: Record<string, string>;
  /** When the user last wrote to an address, as far as the loaded mail needs it. */
  _inboxLastSent: Record<string, string>;

  /** The selected rows: the id that heads each, and all its ids between commas. */
  _inboxRowSel: Record<string, string>;
  /** The last delete or spam report, which Undo brings back. */
  _inboxLastDeleted: string[];
  /** What last left the inbox, archived or done: one of the two is empty. */
  _inboxLastCleared: string[];
  _inboxLastDone: string[];
  /** What the action bar was last drawn for. */
  _inboxBarLast: { hash: string; msgId: string } | null;

  /** The message in the viewer. An overlay that draws one sets both first. */
  _inboxOpenMsgObj: InboxMessage | null;
  _inboxOpenMsgId: string;
  /** Asks the next drawing of a message to leave its original open. */
  _inboxKeepOrigOpen: boolean;
  /** The message that the rail was last drawn for. */
  _inboxRailLastMsg: InboxMessage | null;
  /** How many documents the open account has; null until they are counted. */
  _inboxAcctDocN: number | null;
  /** What the book knows of an address in lower case; null once it was asked for and nothing is known. */
  _zvPeopleInfo: Record<string, Partial<PersonInfo> | null>;
  /** When each was last asked for or answered; without a time it is asked for again. */
  _zvPeopleInfoAt: Record<string, number>;

  /** The lists show less than has happened. */
  _zvInboxStale: boolean;

  /** New mail waits unseen on the side that shows. */
  _mailNew: boolean;
  _mailCount: number;
  _mailSideCounts: { work: number; life: number };
  /** The newest first. */
  _mailSideIds: { work: string[]; life: string[] };
}

/** What the inbox of this window knows. Other features read and set each field by its name, through `on`. */
export const inbox: InboxState = {
  _zvCfgCache: null,
  _trustedSenders: null,
  _extraInboxes: null,
  _inboxAcct: '',
  _inboxBox: 'business',
  _inboxView: 'threads',
  _inboxSel: '',
  _inboxCurKey: '',
  _inboxCurName: '',
  _inboxCurThreadHash: '',
  _inboxSearchQ: '',
  _inboxBuckets: [],
  _inboxUnread: null,
  _inboxToFileN: 0,
  _inboxFolders: [],
  _inboxGroups: [],
  _inboxFilesOpenKey: '',
  _zvFilesHighlightDoc: '',
  _inboxFlatMsgs: [],
  _inboxThreadMsgs: [],
  _inboxThreadOrder: [],
  _inboxOneWayOrder: [],
  _inboxDraftsCache: [],
  _inboxDraftsN: null,
  _inboxMeEmails: [],
  _inboxMeDomains: [],
  _inboxDomainCompany: {},
  _inboxDomainCompanyId: {},
  _inboxCompanyParents: {},
  _inboxLastSent: {},
  _inboxRowSel: {},
  _inboxLastDeleted: [],
  _inboxLastCleared: [],
  _inboxLastDone: [],
  _inboxBarLast: null,
  _inboxOpenMsgObj: null,
  _inboxOpenMsgId: '',
  _inboxKeepOrigOpen: false,
  _inboxRailLastMsg: null,
  _inboxAcctDocN: null,
  _zvPeopleInfo: {},
  _zvPeopleInfoAt: {},
  _zvInboxStale: false,
  _mailNew: false,
  _mailCount: 0,
  _mailSideCounts: { work: 0, life: 0 },
  _mailSideIds: { work: [], life: [] },
};

declare module '#core/page/handlers.ts' {
  interface Handlers extends InboxState {}
}
for (const name of Object.keys(inbox)) {
  Object.defineProperty(window, name, {
    get: () => Reflect.get(inbox, name),
    set(value) {
      Reflect.set(inbox, name, value);
    },
    enumerable: true,
  });
}
