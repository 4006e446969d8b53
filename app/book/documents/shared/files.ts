import { route, type Route } from '#core/shared/route.ts';
import type { SheetView } from './document.ts';

/** A file that has to do with a record: filed as a document, or sent along with a mail. */
export interface FileEntry {
  /** Of one that is filed. */
  docId?: string;
  /** The mail it came with, and its place there. */
  emailId?: string;
  idx?: number;
  name: string;
  mime: string;
  /** `filed` for one that no mail brought. */
  src?: 'filed';
  dir?: 'in' | 'out';
  /** The sender, as the mail names them. */
  from?: string;
  subject?: string;
  docCategory?: string;
  at: string;
  /** Its bytes are not kept here. */
  gone?: boolean;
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
