import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Invite } from './invite.ts';
import type { Receipt } from './receipt.ts';
import type { WebSource } from './web-resources.ts';

/** A file of a record. */
export interface Document extends BaseRecord {
  cardId?: string;
  /** The record that it is filed on. */
  entityType?: string;
  entityId?: string;
  filename?: string;
  /** What older documents call the file. */
  name?: string;
  mimeType?: string;
  /** In bytes. */
  size?: number;
  relPath?: string;
  absPath?: string;
  vaultPath?: string;
  uploadedAt?: string;
  /** What can be searched of it. */
  extractedText?: string;
  /** Why no text could be had. */
  extractError?: string;
  pages?: number;
  slides?: number;
  sheets?: number;
  textExtractedAt?: string;
  /** When the file that the text is from had last been written, in milliseconds. */
  textFileAt?: number;
  extractMethod?: string;
  /** The characters of `extractedText`, for lists, which leave it out. */
  textLength?: number;
  docCategory?: string;
  /** `user` once a person chose the category: it is not guessed from the name any more, even when empty. */
  docCategorySetBy?: string;
  /** A data address of the first page. */
  thumb?: string;
  receipt?: Receipt;
  /** The meeting that a mail file invites to. */
  invite?: Invite;
  /** The channel it came by, when that was no upload: `text`, `tidy`, `mail`, … */
  source?: string;
  tidiedFrom?: string;
  /** The mail it was filed from, and its place among the attachments. */
  emailId?: string;
  emailIdx?: number;
  /** The account of an older document that names no record. */
  companyId?: string;
  /** Where the text of a page on the organization's shelf came from. */
  web?: WebSource;
  /** When its facts were read into its record, or the user waved that off. */
  enrichedAt?: string;
  enrichSkipped?: string;
}

/** A document in a list: without its text and its picture. */
export interface ListedDocument extends Omit<Document, 'extractedText' | 'thumb'> {
  hasThumb?: boolean;
  /** `self`, or the type of the related record that it is borrowed from. */
  _relation?: string;
  _relationName?: string;
}

/** Larger documents are shared by their name alone. */
export const _SHARE_DOC_BYTES_MAX: number = 4 * 1024 ** 2;

export const nameOf = ({ filename, name }: Pick<Document, 'filename' | 'name'>): string => filename || name || 'file';

/** Sources of what the app wrote; quotes bore the first until they had a source of their own. */
const appsOwn: ReadonlySet<string> = new Set(['generated', 'proposal']);

/** Whether a document may be offered for reading into its record: no mail file of the inbox's own, and nothing that the app wrote. */
export function offerable(document: Pick<Document, 'filename' | 'name' | 'source' | 'emailId' | 'emailIdx'>): boolean {
  const isOwnMail = /\.eml$/i.test(nameOf(document)) && Boolean(document.emailId) && document.emailIdx === undefined;
  return !isOwnMail && !appsOwn.has(document.source ?? '') && !/\.html?$/i.test(nameOf(document));
}

/** The record that a document is filed on. */
export interface Owner {
  entityType: string;
  entityId: string;
}
/** What the organization keeps for everybody to send and to answer from. */
export const orgShelf: Owner = { entityType: 'org_resource', entityId: 'org' };

export function ownerOf({ entityType, entityId = '', companyId = '' }: Pick<Document, 'entityType' | 'entityId' | 'companyId'>): Owner {
  return entityType ? { entityType, entityId } : { entityType: 'company', entityId: companyId || entityId };
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    document: Document;
  }
}

/** The file itself: with `inline` in a form that a window can show, and that runs nothing. */
export const documentFile: Route<{ id: string; inline?: 1 }, unknown> = route('GET', '/api/documents/:id/download');
/** The file in base64, to be attached to a mail. */
export const readDocument: Route<{ docId: string }, { ok: true; name: string; mime: string; size: number; data: string }> = route(
  'GET',
  '/api/documents/read',
);
export interface NewDocument extends Owner {
  filename: string;
  mimeType: string;
}
export interface Filed {
  ok: true;
  document: Document;
  /** The record had a file with these bytes already, which both documents now name. */
  reused?: boolean;
}
/** Files the body on a record. */
export const fileDocument: Route<NewDocument, Filed> = route('PUT', '/api/documents/stream');
/** With `sourcePath` it is a move: the file there goes, if it holds these bytes. */
export const uploadDocument: Route<NewDocument & { dataB64: string; sourcePath?: string; source?: string }, Filed> = route(
  'POST',
  '/api/documents/upload',
);
/** Moves a file of this computer into the Documents folder; refused with `sendBytes` when the path can't be used. */
export const fileByPath: Route<NewDocument & { sourcePath: string }, Filed> = route('POST', '/api/documents/file-path');

interface Listed {
  ok: true;
  documents: ListedDocument[];
}
export const listDocuments: Route<Owner & { includeRelated?: boolean }, Listed> = route('GET', '/api/documents');
export const documentsFor: Route<{ entityId: string }, Listed> = route('GET', '/api/documents/for');
export const shelfDocuments: Route<object, Listed> = route('GET', '/api/documents/org-resources');

/** Reads the file's text again. `error` beside `ok` is a problem that the reader met. */
export const extractDocument: Route<{ id: string }, { ok: true; textLength: number; method: string; error?: string }> = route(
  'POST',
  '/api/documents/:id/extract',
);
export const renameDocument: Route<{ id: string; filename: string }, { ok: true; filename: string; warnings: string[] }> = route(
  'POST',
  '/api/documents/:id/rename',
);
export const refileDocument: Route<Owner & { docId: string }, { ok: true; moved: boolean }> = route('POST', '/api/documents/refile');
export const setCategory: Route<{ docId: string; category: string }, { ok: true }> = route('POST', '/api/documents/category');
export const setThumb: Route<{ docId: string; dataUrl: string }, { ok: true }> = route('POST', '/api/documents/thumb');
/** Shows the file in the file manager, or the Documents folder when it is not `found`. */
export const revealDocument: Route<{ docId: string }, { ok: true; found: boolean }> = route('POST', '/api/documents/reveal');
/** The stored text; `why` tells why there is none. */
export const documentText: Route<{ docId: string }, { ok: true; text: string; name: string; why?: string }> = route(
  'GET',
  '/api/documents/text',
);
/** A document, or a mail's attachment, converted now for reading in the app. */
export const convertedText: Route<{ docId?: string; emailId?: string; idx?: number }, { ok: true; text?: string; html?: string }> = route(
  'GET',
  '/api/inbox/doc-text',
);
export const documentBytes: Route<{ docId: string }, unknown> = route('GET', '/api/documents/bytes');
export const summarizeDocument: Route<{ docId: string }, { ok: true; summary: string }> = route('POST', '/api/ai/summarize-doc');

export interface Suggestion {
  companyId: string;
  name: string;
  score: number;
  /** It lives on the other side of the wall between work and life. */
  otherSide: boolean;
}
interface Suggested {
  ok: true;
  /** The best first. */
  suggestions: Suggestion[];
}
export const suggestCompany: Route<{ docId: string; side?: string }, Suggested> = route('POST', '/api/documents/suggest-company');
export const suggestByName: Route<{ filename: string; side?: string }, Suggested> = route('POST', '/api/documents/suggest-name');

export const removeDocument: Route<{ id: string }, { ok: true }> = route('DELETE', '/api/documents/:id');
/**
 * `reextracted` tells that what can be searched of it is new, too. With `since`, the mark of the text that was shown, it is
 * refused with `isNewer` once somebody else wrote to the file.
 */
export const saveText: Route<{ id: string; text: string; since?: string | undefined }, { ok: true; reextracted: boolean }> = route(
  'POST',
  '/api/documents/:id/save-text',
);

/** A sheet as it is shown: its first rows, each cell a text. */
export interface SheetView {
  ok: true;
  /** The names of all sheets of the file. */
  sheets: string[];
  sheet: number;
  rows: string[][];
  /** How many rows there are in all. */
  total: number;
  /** The cells that a formula fills, as `row,column`; absent for a file that is no workbook. */
  formulas?: string[];
}
export const documentSheet: Route<{ id: string; sheet?: number }, SheetView> = route('GET', '/api/documents/:id/sheet');
/** Cells by row and column from 0; a missing row or cell, and one that a formula fills, stay as they are. */
export type Grid = ((string | null)[] | null)[];
export const saveSheet: Route<{ id: string; sheet: number; grid: Grid }, { ok: true; sheet: string }> = route(
  'POST',
  '/api/documents/:id/sheet-save',
);
