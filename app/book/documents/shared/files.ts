import { route, type Route } from '#core/shared/route.ts';
import type { SheetView } from './document.ts';
import type { FileSum } from './file-sum.ts';
import type { FolderKind } from './folder.ts';

/** A file that has to do with a record: filed as a document, or sent along with a mail. */
export interface FileEntry {
  /** Of one that is filed. */
  docId?: string;
  /** The mail it came with, and its place there. */
  emailId?: string;
  idx?: number;
  name: string;
  mime: string;
  /** In bytes; 0 when not known. */
  size?: number;
  /** `filed` for one that no mail brought. */
  src?: 'mail' | 'filed';
  dir?: 'in' | 'out';
  /** The mailbox of the mail that brought it, where no account tells its side. */
  mailbox?: string;
  /** The sender, as the mail names them. */
  from?: string;
  subject?: string;
  docCategory?: string;
  at: string;
  /** Its bytes are not kept here. */
  gone?: boolean;
  hasFile?: boolean;
  inline?: boolean;
  /** The name of the related record that it is filed on. */
  borrowedFrom?: string;
  /** Why the text of this document could not be read. */
  noText?: string;
  /** An attachment that has become a document. */
  filed?: boolean;
  /** Its account, with its name and its website. */
  companyId?: string;
  company?: string;
  coUrl?: string;
  /** `record` when it has no account and stands under the record named here. */
  group?: 'record';
  recordType?: string;
  recordId?: string;
  record?: string;
}

export function _zvFileKey({ docId, emailId, idx }: Pick<FileEntry, 'docId' | 'emailId' | 'idx'>): string {
  return docId ? `d:${docId}` : `m:${emailId}:${idx}`;
}
export const _zvFileHasDoc = (file: FileEntry): file is FileEntry & { docId: string } => Boolean(file.docId);

/** The keys of the groups that are no account (`c:` and its id), no folder (`f:`) and no other record (`r:`). */
export const [shelfKey, unmatchedKey] = ['__org__', '__un__'];

/** One card of the Files page. */
export interface GroupHead {
  key: string;
  name: string;
  count: number;
  /** The time of its newest file. */
  latest: string;
  companyId?: string;
  coUrl?: string;
  isFolder?: boolean;
  folderKind?: FolderKind;
  isOrg?: boolean;
}
export interface FileGroup extends GroupHead {
  files: FileEntry[];
}
/** `archived` are the ids of the accounts that were put away; `sum` is of the others' files, and of those without an account. */
export interface FileGroups {
  ok: true;
  groups: GroupHead[];
  total: number;
  archived: string[];
  sum: FileSum;
}
/** With `mode`, those of its side. */
export const fileGroups: Route<{ mode?: string }, FileGroups> = route('GET', '/api/inbox/files');
export const fileGroup: Route<{ key: string; mode?: string }, { ok: true; group: FileGroup }> = route('GET', '/api/inbox/files/group');
export const archiveFiles: Route<{ companyId: string; archived: boolean }, { ok: true; archived: string[] }> = route(
  'POST',
  '/api/inbox/files/archive',
);
/** Deletes the stored copy of every mail attachment. */
export const clearFiles: Route<{ all: true }, { ok: true; cleared: number }> = route('POST', '/api/inbox/files/clear');

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The accounts whose files were put away on the Files page. */
    filesArchived: string[];
  }
}

/** The files of a record, the newest first. */
export const recordFiles: Route<{ id: string; type: string }, { ok: true; files: FileEntry[] }> = route('GET', '/api/record-files/:id');
/** Takes a file out of the mail that it came with. */
export const removeMailFile: Route<{ emailId: string; idx: number }, { ok: true }> = route('POST', '/api/mail-file/remove');
/** A file that came with a mail: with `inline` in a form that a window can show, and that runs nothing. */
export const mailFile: Route<{ emailId: string; idx: string; inline?: 1 }, unknown> = route('GET', '/api/mail-file/:emailId/:idx');
export const mailSheet: Route<{ emailId: string; idx: string; sheet?: number }, SheetView> = route(
  'GET',
  '/api/mail-file/:emailId/:idx/sheet',
);
