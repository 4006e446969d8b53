import type { Readable } from 'node:stream';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Document, NewDocument, Owner } from '../shared/document.ts';
import type { Extraction } from '../shared/extraction.ts';
import type { Folder } from '../shared/folder.ts';

export { asShown } from './documents/inline.ts';
export { jpegOf } from './documents/pictures.ts';
export { compose, fileName } from './web/as-document.ts';
export { normUrl, webReader } from './web/web-reader.ts';

/** In inches. */
export interface PageSize {
  width: number;
  height: number;
}
export interface PdfPrinter {
  /**
   * Prints a complete HTML page on A4, or without margins on a `page` of its own, within a minute unless told otherwise.
   * No script in it runs, and it loads nothing from elsewhere.
   */
  htmlToPdfBuffer(html: string, options?: { page?: PageSize; hardTimeoutMs?: number }): Promise<Uint8Array>;
}
export const pdfPrinter: Service<PdfPrinter> = service('the printing of pages as PDF');

/** A public web page as a visitor sees its top, as PNG. Fails where no browser is installed. */
export type PagePicture = (address: string, size: { width: number; height: number }) => Promise<Uint8Array>;
export const pagePicture: Service<PagePicture> = service('pictures of web pages');

/** Where a new file of a record goes: to `fullPath`, or to `altPath` when that is taken. */
export interface Place {
  docId: string;
  safeName: string;
  docDir: string;
  fullPath: string;
  altPath: string;
}

/** One item of an incoming share; a document's payload may carry its bytes in base64 as `data`. */
export interface ShareNode {
  entityType?: string;
  label?: string;
  payload?: { [field: string]: unknown };
}

/** Every way of filing ends in a record with its file in the Documents folder; the text is read afterwards. */
export interface DocumentFiling {
  /** Files bytes on a record, as if the user had dropped them there. `more` are further fields of the document. */
  file(document: NewDocument, bytes: Uint8Array | Readable, more?: Partial<Document>): Promise<Document>;
  /** Files what the app made itself, such as a report, in the user's folder of this name. The document's `entityId` is the folder's id. */
  fileInFolder(folder: string, filename: string, mimeType: string, bytes: Uint8Array): Promise<Document>;
  /** Moves a file of this computer in. Throws a sentence for one that is gone, is filed already or is the app's own. */
  takeOver(document: NewDocument, sourcePath: string, more?: Partial<Document>): Promise<Document>;
  /** That sentence; empty for a loose file, which may be moved. */
  whyNotLoose(path: string): Promise<string>;
  /** Undoes a take-over: the file goes back to a path where none stands, and the document goes. Throws when it can't. */
  giveBack(docId: string, path: string): Promise<void>;
  /** For those who write the file themselves: the place, and then the record. */
  _docPlace(entityType: string, entityId: string, filename: string, mimeType: string): Promise<Place>;
  _docRecordFor(
    owner: Owner,
    place: Pick<Place, 'docId' | 'safeName' | 'fullPath'>,
    mimeType: string,
    more?: Partial<Document>,
  ): Promise<Document>;
  /** Makes a shared document one of a shared room, and gives the node without its bytes. Never fails. */
  _shareMaterializeDocNode<Node extends ShareNode>(node: Node, roomId: string): Promise<Node>;
  /** Where a document's file is; null when it is gone. Never read a record's own paths: a colleague may have written them. */
  pathOf(docId: string): Promise<string | null>;
  /** Deletes a document with its file and its links. */
  remove(docId: string): Promise<void>;
  /** The user's folder of this name, in any case; made when there is none. */
  folderNamed(name: string, source: string): Promise<{ folder: Folder; isNew: boolean }>;
}
export const documentFiling: Service<DocumentFiling> = service('the filing of documents');

export interface TextExtraction {
  /** The text of any file; pictures and bare cover pages are read by the AI. */
  _extractAny(path: string, mimeType: string, filename: string): Promise<Extraction>;
  /** Reads a document's file now, and writes the text onto the document. Null when either is gone. */
  _extractApply(docId: string): Promise<Extraction | null>;
  /** Resolves once all that was filed so far has been read. */
  settled(): Promise<void>;
}
export const textExtraction: Service<TextExtraction> = service('the text of files');

declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** A document's text was read. Nobody waits for it, and what fails here is logged. */
    afterExtract?(document: Document, app: App): unknown;
  }
}
