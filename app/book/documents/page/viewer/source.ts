import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import type { Call } from '#core/page/html.ts';
import { request, type Refused } from '#core/shared/route.ts';
import { documentFile, documentSheet, type SheetView } from '../../shared/document.ts';
import { mailFile, mailSheet, type FileEntry } from '../../shared/files.ts';
import { textOf } from '../documents/text.ts';

/** A file that a pane can show, wherever it is kept. */
export interface Source {
  /** The same for the same file alone. */
  key: string;
  name: string;
  mime: string;
  /** Where it is in a form that can be shown, and as it is. */
  shown: string;
  saved: string;
  sheet(at: number): Promise<SheetView | Refused>;
  /** Shows another sheet of it. */
  turnTo(at: number): Call;
  /** Of one that is filed: it can be written on and deleted. */
  docId?: string;
  /** What can be read of it; empty when nothing can. */
  text(): Promise<string>;
}

export function documentSource(id: string, name: string, mime: string): Source {
  return {
    key: id,
    name,
    mime,
    docId: id,
    text: () => textOf({ docId: id }),
    shown: request(documentFile, { id, inline: 1 }).path,
    saved: request(documentFile, { id }).path,
    sheet: (sheet) => ask(documentSheet, { id, sheet }),
    turnTo: (at) => call('_zvDocOpenViewer', id, name, mime, null, at),
  };
}

export function mailSource(emailId: string, idx: number, name: string, mime: string): Source {
  const file = { emailId, idx: String(idx) };
  return {
    key: `${emailId}/${idx}`,
    name,
    mime,
    text: () => textOf({ emailId, idx }),
    shown: request(mailFile, { ...file, inline: 1 }).path,
    saved: request(mailFile, file).path,
    sheet: (sheet) => ask(mailSheet, { ...file, sheet }),
    turnTo: (at) => call('_mailFileShow', emailId, idx, name, mime, null, at),
  };
}

export function sourceOf({ docId, emailId = '', idx = 0, name, mime }: FileEntry): Source {
  return docId ? documentSource(docId, name, mime) : mailSource(emailId, idx, name, mime);
}

/** The file in the form in which it can be shown; fails with the server's sentence. */
export async function readShown(address: string): Promise<Response> {
  const answer = await fetch(address);
  if (answer.ok) return answer;
  const refused = (await answer.json().catch(() => ({}))) as { error?: string };
  throw new Error(refused.error || 'This file could not be read.');
}
