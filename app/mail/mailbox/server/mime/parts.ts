import libmime from 'libmime';
import { _decodeMimeWords, splitHead, type MailHeaders } from './headers.ts';

/** One leaf of a message. */
export interface MimePart {
  /** In lower case, such as `text/plain`. */
  type: string;
  charset: string;
  /** Of a text in `format=flowed`: whether the blank that ends a wrapped line was added for the wrapping. */
  flowed?: { dropsBlank: boolean };
  /** A file's name; empty when the part has none. */
  name: string;
  /** The Content-ID without its angle brackets. */
  cid: string;
  /** Sent to be saved, whatever its type. */
  attached: boolean;
  /** The content, still in `encoding`; absent while it lies on the server. */
  content?: Buffer;
  encoding?: string;
  size: number;
  /** Fetches the content from the server. */
  fetch?(): Promise<AsyncIterable<Uint8Array> | undefined>;
}

/** What no honest message reaches, so that a crafted one can't hold the server. */
const deepest = 20;
export const mostParts = 500;

/** The leaves of a message, in their order. */
export function _imapWalkParts(headers: MailHeaders, body: Buffer, parts: MimePart[] = [], depth = 0): MimePart[] {
  const { value, params } = libmime.parseHeaderValue(headers.get('content-type') || 'text/plain');
  const isMultipart = value.toLowerCase().startsWith('multipart/') && params['boundary'];
  if (!isMultipart) {
    parts.push(leaf(headers, body));
    return parts;
  }
  for (const piece of piecesBetween(body, params['boundary']!)) {
    if (depth === deepest || parts.length >= mostParts) break;
    const part = splitHead(piece);
    _imapWalkParts(part.headers, part.body, parts, depth + 1);
  }
  return parts;
}

function leaf(headers: MailHeaders, content: Buffer): MimePart {
  const head = partHead(headers);
  const isLetter = !head.name && head.type === 'message/rfc822';
  return {
    ...head,
    ...(isLetter && { name: letterName(splitHead(content).headers.get('subject')) }),
    content,
    encoding: (headers.get('content-transfer-encoding') ?? '').trim().toLowerCase(),
    size: content.length,
  };
}

/** Outlook attaches a mail without a name. */
export function letterName(subject = ''): string {
  return subject && `${subject}.eml`;
}

/** What a part's headers say of it. */
export function partHead(headers: MailHeaders): Omit<MimePart, 'content' | 'size'> {
  const type = libmime.parseHeaderValue(headers.get('content-type') || 'text/plain');
  const disposition = libmime.parseHeaderValue(headers.get('content-disposition') ?? '');
  return {
    type: leafType(type.value),
    ...textForm(type.params),
    name: _decodeMimeWords(disposition.params['filename'] || type.params['name'] || '').trim(),
    cid: bareId(headers.get('content-id')),
    attached: disposition.value.trim().toLowerCase() === 'attachment',
  };
}

/** How a text is written, by the parameters of its Content-Type. */
export function textForm({ charset = '', format, delsp }: Record<string, string> = {}): Pick<MimePart, 'charset' | 'flowed'> {
  return { charset, ...(format?.toLowerCase() === 'flowed' && { flowed: { dropsBlank: delsp?.toLowerCase() === 'yes' } }) };
}

/** A type that no leaf can have says nothing of what it holds, and most such leaves are text. */
function leafType(value: string): string {
  const type = /^[\w.+-]+\/[\w.+-]+/.exec(value.trim())?.[0].toLowerCase() ?? '';
  return !type || type.startsWith('multipart/') ? 'text/plain' : type;
}

/** Whether a picture of this type can be shown in the text; others are files. */
export const isDrawable = (mime: string): boolean => /^image\/(?:png|jpe?g|gif|webp|bmp)$/.test(mime);

/** Whether an HTML shows the part with this Content-ID; some programs write it as a web address does. */
export function isShownIn(html: string, cid: string): boolean {
  return cid !== '' && [cid, encodeURIComponent(cid)].some((name) => html.includes(`cid:${name}`));
}

export function bareId(id = ''): string {
  return id.replace(/[<>]/g, '').trim();
}

/** What stands between the lines that begin with the boundary; a message cut short ends with its last line. */
function* piecesBetween(body: Buffer, boundary: string): Generator<Buffer> {
  const mark = Buffer.from(`--${boundary}`);
  let start = -1;
  for (let at = body.indexOf(mark); at >= 0; at = body.indexOf(mark, at + mark.length)) {
    const line = boundaryLine(body, at, at + mark.length);
    if (!line) continue;
    if (start >= 0) yield body.subarray(start, Math.max(start, beforeLineEnd(body, at)));
    if (line.last) return;
    start = line.end;
  }
  if (start >= 0) yield body.subarray(start);
}

/** Nothing when the mark stands inside a line, or begins the longer boundary of an inner part. */
function boundaryLine(body: Buffer, start: number, after: number): { last: boolean; end: number } | undefined {
  if (start > 0 && body[start - 1] !== 0x0a) return undefined;
  const lineEnd = body.indexOf(0x0a, after);
  const end = lineEnd < 0 ? body.length : lineEnd + 1;
  const rest = body.toString('latin1', after, Math.min(end, after + 80)).trim();
  return rest === '' || rest === '--' ? { last: rest === '--', end } : undefined;
}

/** The line end before a boundary belongs to the boundary. */
function beforeLineEnd(body: Buffer, at: number): number {
  return body[at - 2] === 0x0d ? at - 2 : at - 1;
}
