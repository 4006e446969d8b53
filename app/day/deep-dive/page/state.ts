import type { Entry } from '#ai/models/shared/analyses.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Note } from '#book/notes/shared/note.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';
import type { HistoryMail } from '#mail/mailbox/shared/record-mail.ts';
import type { DeepDiveRow } from '../shared/dd-list.ts';

/** A mail of the record: what its history tells of it and, once its thread was opened, the whole message. */
export type DeepDiveMessage = Omit<Partial<InboxMessage>, keyof HistoryMail> & HistoryMail & { at: string; dir: 'in' | 'out' };

export interface DeepDiveThread {
  /** The inbox's key of the same messages, under which their summary is stored. */
  key: string;
  title: string;
  /** The oldest first. */
  msgs: DeepDiveMessage[];
  latest: DeepDiveMessage;
}

export type ListFilter = 'active' | 'opps' | 'fav' | 'fewcontacts' | 'mostcontacts' | 'all';

/** What the Deep Dive shows. It lives as long as the page; other screens read which record the user is looking at. */
export interface DeepDiveState {
  /** The record types that users made; null until they are read. */
  types: { type: string; label: string }[] | null;
  /** The kind of the records that are listed: `company`, `contact` or a custom type. */
  entityType: string;
  filter: ListFilter;
  /** Every record of the kind, the one with the latest activity first. */
  companies: DeepDiveRow[];
  /** The accounts and people with a deal, by id. */
  oppCids: Record<string, 1>;
  /** Starred records, by their name in lower case. */
  starred: Record<string, 1>;
  companyId: string | undefined;
  /** The chosen record: the row of the list, until the whole of it has come. */
  record: Partial<AnyRecord> | undefined;
  /** The key of the open section; another record opens with the same one. */
  section: string;
  /** The place of the picked item in `items`, which the section fills. */
  item: number | undefined;
  items: AnyRecord[];
  threadsAll: DeepDiveThread[];
  /** Those that match the search. */
  threads: DeepDiveThread[];
  /** The place of the open thread in `threads`; -1 for none. */
  threadSel: number;
  notesAll: Note[];
  /** The prompts that the AI section offers, and what each wrote before, kept as notes. */
  aiPrompts: Entry[];
  aiRuns: Record<string, Note[]>;
  aiSel: number | undefined;
  /** The prompt to choose again once the AI section has come anew. */
  _reselectKey: string;
}

export const _ddState: DeepDiveState = {
  types: null,
  entityType: 'company',
  filter: 'active',
  companies: [],
  oppCids: {},
  starred: {},
  companyId: undefined,
  record: undefined,
  section: '',
  item: undefined,
  items: [],
  threadsAll: [],
  threads: [],
  threadSel: -1,
  notesAll: [],
  aiPrompts: [],
  aiRuns: {},
  aiSel: undefined,
  _reselectKey: '',
};
