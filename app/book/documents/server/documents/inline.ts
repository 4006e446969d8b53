import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import type { App } from '#core/server/app.ts';
import { decodeText } from '#core/server/csv.ts';
import { disposition } from '#core/server/file-names.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { inThread } from '#core/server/thread.ts';
import { reasonSentence } from '#core/server/trouble.ts';
import { extensionOf, isHeic, isText, kindOf, pictureType } from '../../shared/file-kind.ts';
import { readLimits } from '../extraction/extract-text.ts';
import { textToRead } from '../extraction/mail-text.ts';
import { _icnsPng, jpegOf } from './pictures.ts';
import type { PdfLook } from './quiet-pdf-thread.ts';

/** Always saved and never shown: a page from outside must not run as one of the app's. */
export function asDownload(name: string, bytes: Reply['body']): Reply {
  const headers = { 'content-type': 'application/octet-stream', 'content-disposition': disposition('attachment', name) };
  return new Reply(200, { ...headers, 'x-content-type-options': 'nosniff' }, bytes);
}

/** Tells whether a file was written since. */
export async function stampOf(path: string): Promise<string> {
  const { mtimeMs, size } = await stat(path);
  return `"${mtimeMs}-${size}"`;
}

/** What a window may show of a file. Pictures can be drawings that hold scripts: none runs, also when one is opened by itself. */
function shown(type: string, name: string, body: Reply['body'], more: Reply['headers'] = {}): Reply {
  const headers = { 'content-type': type, 'content-disposition': disposition('inline', name), 'cache-control': 'no-store' };
  return new Reply(200, { ...headers, 'x-content-type-options': 'nosniff', ...more }, body);
}

/** Longer texts would hold the server, and no window scrolls through them. */
const longestText = 5 * 1024 ** 2;
const nothingRuns = { 'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox" };
/** A page brings its looks along and loads nothing; its links open beside the app. */
const pageAlone = {
  'content-security-policy':
    "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; sandbox allow-popups allow-popups-to-escape-sandbox",
};

/** A file as a window can show it; what can't be shown without running something is refused. */
export async function asShown(app: App, path: string, name: string, mime?: string): Promise<Reply> {
  const kind = kindOf(name, mime);
  if (extensionOf(name) === 'icns') {
    const picture = _icnsPng(await readFile(path));
    return picture ? shown('image/png', name, picture, nothingRuns) : refuse(415, 'This icon holds no picture that can be shown here.');
  }
  if (isHeic(name, mime)) {
    const photo = await jpegOf(app, path);
    return photo
      ? shown('image/jpeg', name, photo, nothingRuns)
      : refuse(415, 'This photo can’t be shown on this computer. Save it to open it elsewhere.');
  }
  if (kind === 'picture') return shown(pictureType(name, mime) ?? 'image/png', name, createReadStream(path), nothingRuns);
  if ((kind === 'page' || isText(name, mime)) && (await stat(path)).size > longestText)
    return refuse(413, 'This text is too long to be shown here. Save the file to open it elsewhere.');
  if (isText(name, mime)) {
    const etag = await stampOf(path);
    return shown('text/plain; charset=utf-8', name, decodeText(await readFile(path)), { ...nothingRuns, etag });
  }
  if (kind === 'page') return shown('text/html; charset=utf-8', name, decodeText(await readFile(path)), pageAlone);
  if (kind === 'words') {
    const { text: words, error } = await textToRead(app, path, mime ?? '', name);
    return error
      ? refuse(415, 'This file can’t be read here. Save it to open it elsewhere.')
      : shown('text/plain; charset=utf-8', name, words, nothingRuns);
  }
  if (kind !== 'pdf') return refuse(415, 'Files of this kind can’t be shown here.');
  const thread = new URL('./quiet-pdf-thread.ts', import.meta.url);
  const look = await inThread<string, PdfLook>(thread, path, readLimits).catch((error: Error) => error);
  if (look instanceof Error)
    return refuse(415, `This PDF can’t be shown here: ${reasonSentence(look)} Save the file to open it elsewhere.`);
  const { isPdf, isQuiet } = look;
  // What a site sent in its place, such as a page to log in, or a download that broke off at its start.
  if (!isPdf) return refuse(415, 'This file is called a PDF, but it holds none. It may have to be downloaded again.');
  // A policy of its own would keep the browser's reader for PDF files from drawing it.
  return isQuiet
    ? shown('application/pdf', name, createReadStream(path))
    : refuse(415, 'This PDF brings a program along, which is not run here. Save the file to open it elsewhere.');
}
