import { open } from 'node:fs/promises';
import { decodeText } from '#core/server/csv.ts';
import { inThread, type ThreadLimits } from '#core/server/thread.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Extraction } from '../../shared/extraction.ts';
import { extensionOf, kindOf } from '../../shared/file-kind.ts';

export type Format = 'pdf' | 'docx' | 'pptx' | 'sheet' | 'html';
/** Beside a format's text: a PDF's first page as a JPEG in base64, and a text document as HTML. */
export type ReadJob = { path: string; want: Format | 'cover' | 'docx-html' };

/** As much as is kept of any file's text. */
export const mostChars = 1_000_000;
export const readLimits: ThreadLimits = { seconds: 90, heapMb: 1024 };

export function readInThread(job: ReadJob): Promise<Extraction> {
  return inThread<ReadJob, Extraction>(new URL('./read-thread.ts', import.meta.url), job, readLimits);
}

export function formatOf(filename: string, mime: string): Format | 'text' | undefined {
  const extension = extensionOf(filename);
  if (/^html?$/.test(extension) || mime.startsWith('text/html')) return 'html';
  if (/^[ct]sv$/.test(extension)) return 'text';
  if (/^doc[xm]$/.test(extension) || mime.includes('wordprocessingml')) return 'docx';
  if (/^ppt[xm]$/.test(extension) || mime.includes('presentationml')) return 'pptx';
  const kind = kindOf(filename, mime) ?? (/spreadsheetml|ms-excel/.test(mime) ? 'sheet' : undefined);
  return kind === 'pdf' || kind === 'sheet' || kind === 'text' ? kind : undefined;
}

async function readPlain(path: string): Promise<Extraction> {
  await using file = await open(path);
  const { size } = await file.stat();
  const { buffer } = await file.read(Buffer.alloc(Math.min(size, mostChars)));
  // Cut at a line's end: half a character would have all of it taken for another charset.
  const lineEnd = size > mostChars ? buffer.lastIndexOf('\n') : -1;
  return { text: decodeText(lineEnd > 0 ? buffer.subarray(0, lineEnd) : buffer), method: 'text' };
}

/** The text of a file by its format; one that has no reader has none. */
export async function extractText(path: string, mimeType: string, filename: string): Promise<Extraction> {
  const format = formatOf(filename, mimeType.toLowerCase());
  if (!format) return { text: '', method: 'none', error: 'Text can’t be read from files of this kind.' };
  try {
    return await (format === 'text' ? readPlain(path) : readInThread({ path, want: format }));
  } catch (error) {
    return { text: '', method: format, error: `This file could not be read: ${reasonOf(error)}` };
  }
}
