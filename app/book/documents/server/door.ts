import type { Readable } from 'node:stream';
import { service, type Service } from '#core/server/feature.ts';
import type { Document, NewDocument } from '../shared/document.ts';

export interface PdfPrinter {
  /** Prints a complete HTML page on A4. No script in it runs, and it loads nothing from elsewhere. */
  htmlToPdfBuffer(html: string): Promise<Uint8Array>;
}
export const pdfPrinter: Service<PdfPrinter> = service('the printing of pages as PDF');

export interface DocumentFiling {
  /** Keeps the bytes as a document of a record. */
  file(document: NewDocument, bytes: Readable): Promise<Document>;
  /** Files what the app made itself, such as a report, in the user's folder of this name. The document's `entityId` is the folder's id. */
  fileInFolder(folder: string, filename: string, mimeType: string, bytes: Uint8Array): Promise<Document>;
}
export const documentFiling: Service<DocumentFiling> = service('the filing of documents');
