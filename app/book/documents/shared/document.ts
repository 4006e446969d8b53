import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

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
  extractMethod?: string;
  docCategory?: string;
  /** The mail that it came with, and its place among that mail's files. */
  emailId?: string;
  emailIdx?: number;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    document: Document;
  }
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The folder where documents are kept for people to find; `~` stands for their own. */
    vaultRoot: string;
  }
}

/** The file itself: with `inline` in a form that a window can show, and that runs nothing. */
export const documentFile: Route<{ id: string; inline?: 1 }, unknown> = route('GET', '/api/documents/:id/download');
/** The file in base64, to be attached to a mail. */
export const readDocument: Route<{ docId: string }, { ok: true; name: string; mime: string; size: number; data: string }> = route(
  'GET',
  '/api/documents/read',
);
export interface NewDocument {
  /** The record that it is filed on. */
  entityType: string;
  entityId: string;
  filename: string;
  mimeType: string;
}
/** Files the body on a record. */
export const fileDocument: Route<NewDocument, { ok: true; document: Document }> = route('PUT', '/api/documents/stream');
export const removeDocument: Route<{ id: string }, { ok: true }> = route('DELETE', '/api/documents/:id');
/** `reextracted` tells that what can be searched of it is new, too. */
export const saveText: Route<{ id: string; text: string }, { ok: true; reextracted: boolean }> = route(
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
