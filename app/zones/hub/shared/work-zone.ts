import type { BaseRecord } from '#core/shared/records.ts';

/** For whom the page is written: a teammate, a manager, a partner's person, a sponsor, an account manager. */
export type Lens = 'team' | 'manager' | 'partner' | 'exec' | 'am';

/** When the reader is mailed about changes. */
export const NOTIFY = ['updates', 'daily', 'off'] as const;
export type Notify = (typeof NOTIFY)[number];

/** An account that was put on the page. */
export interface PlacedAccount {
  cid: string;
  addedAt: string;
  /** What the owner would tell the reader about it, in a line and at length. */
  tell?: string;
  forYou?: string;
  by?: string;
  target?: boolean;
}
export interface Mark {
  by: string;
  at: string;
}
export interface ReaderTodo {
  id: string;
  /** What the page called it; its tick may come under either. */
  key?: string;
  text: string;
  /** `YYYY-MM-DD`, or empty. */
  due: string;
  cid: string;
  by: string;
  at: string;
  done: boolean;
}
/** A change of a deal that the reader asks for. */
export interface Proposal {
  id: string;
  key: string;
  cid: string;
  oppId: string;
  deal: string;
  stage: string;
  closeDate: string;
  note: string;
  by: string;
  at: string;
  /** The task that asks the owner to apply it, or to pass. */
  taskId?: string;
  status: 'open' | 'accepted' | 'passed';
}
/** A file that the reader left on the page. */
export interface Drop {
  h: string;
  name: string;
  size: number;
  cid: string;
  at: string;
  saved?: boolean;
}

/** Something that changed on an account, as the reader is told of it. */
export interface UpdateEntry {
  id: string;
  at: string;
  cid: string;
  account: string;
  kind: string;
  text: string;
  /** The day on which it happens or happened. */
  on?: string;
  by?: string;
  detail?: string[];
  /** Of `mail`: messages in and out; of `call` and `note`: how many. */
  nin?: number;
  nout?: number;
  n?: number;
  /** The account was taken off the page since, so nobody is mailed about it. */
  gone?: true;
}

/**
 * A live page for one reader, written from the records. It is a Sales Zone where `lens` is `manager`, and a Partner Zone
 * where it has a `partnerId`. Other features of Work Zones declare their own fields here.
 */
export interface WorkZone extends BaseRecord {
  /** The reader's address, trimmed and in lower case: one record each. */
  email: string;
  name?: string;
  title?: string;
  role?: string;
  org?: string;
  outside?: boolean;
  lens?: Lens;
  /** `sales` on the demonstration page, which never mails. */
  demo?: 'sales';
  accounts: PlacedAccount[];
  /** Accounts that stay off the page whatever their team says. */
  excluded: string[];
  /** Unless it is false, every account whose team lists the reader is on the page. */
  filter: { accountTeam?: boolean };
  /** How far back the accounts' logs reach. */
  windowDays: number;
  includeInternal: boolean;

  /** By company: what the reader filed under Previous. */
  archived?: { [cid: string]: Mark };
  todos?: ReaderTodo[];
  /** By task: what the reader took, and what is not theirs. */
  accepted?: { [taskId: string]: Mark };
  declined?: { [taskId: string]: Mark };
  /** Offered tasks that the reader ticked off. */
  ticked?: { [taskId: string]: Mark };
  proposals?: Proposal[];
  /** By update: those that the reader has read. */
  acks?: { [updateId: string]: { at: string; text: string } };
  drops?: Drop[];
  notify?: Notify;
  /** The keys of the forms that were filed last, so that none counts twice. */
  filed?: string[];
  /** The last act of the page's readers that was filed. */
  filedUntil?: string;

  /** The `prospect_room` that carries the page, and what it says of it. */
  roomId?: string;
  url?: string;
  publishedAt?: string;
  expiresAt?: string;
  unpublishedAt?: string;
  /** What the page showed when it was last sent. */
  pageHash?: string;

  /** What changed, the oldest first; when the reader was last mailed, and from when entries count before the first mail. */
  updates?: UpdateEntry[];
  updatesMailedAt?: string;
  updatesFrom?: string;
  /** What the last build showed, and the rule by which its mail was counted. */
  snap?: object;
  snapMailV?: number;
  /** Whether the page had one reader then, whose own notes and calls its changes pass over. */
  snapForOne?: boolean;
  /** The latest merge of accounts of which the page is known to have shown nothing new. */
  mergedUntil?: string | undefined;

  partnerId?: string;
  partnerName?: string;
  /** The partner's other people, who read the same page. */
  readers?: { name?: string; email?: string; title?: string }[];
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    work_zone: WorkZone;
  }
}
