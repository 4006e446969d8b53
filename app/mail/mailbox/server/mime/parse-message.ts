import { decodeText as decodeFile } from '#core/server/csv.ts';
import { shortName } from '#core/server/file-names.ts';
import type { StoredFile } from '../../shared/message.ts';
import { splitHead, type MailHeaders } from './headers.ts';
import { _imapWalkParts, isDrawable, isShownIn, type MimePart } from './parts.ts';
import { _imapStripHtml } from './strip-html.ts';
import { decodedPieces, decodeText, transferDecoded, unflowed } from './text.ts';

export interface ParsedMessage {
  headers: MailHeaders;
  /** The reading text. */
  body: string;
  html: string;
  attachments: StoredFile[];
  /** The delivery status of a failure report. */
  dsnText?: string;
  /** Every plain part, where that is longer than `body`. */
  plainAll?: string;
  /** Files too large to ride in the mail's record. */
  large: LargeFile[];
}

export interface LargeFile {
  /** Its place among the attachments. */
  index: number;
  /** Nothing when it is gone. */
  read(): Promise<AsyncIterable<Uint8Array> | undefined>;
}

export const longestBody = 4000;
const longestHtml = 500_000;
/** Enough for the reading text behind the styles of any mail, and quickly read. */
const htmlRead = 200_000;
/** What a record may hold of its files: it is written whole whenever the mail is read or flagged. */
const filesInRecord = 512 * 1024;
export const longestPlain = 12_000;

/** A message as it was before a program saved it: some put a mark or empty lines before it, or end its lines in a way of their own. */
export function fromFile(saved: Buffer): Buffer {
  const isWide = ['fffe', 'feff'].includes(saved.toString('hex', 0, 2));
  const text = isWide ? Buffer.from(decodeFile(saved)) : saved;
  const start = text.findIndex((byte) => ![0xef, 0xbb, 0xbf, 0x0a, 0x0d].includes(byte));
  const message = text.subarray(Math.max(0, start));
  return message.includes('\n') ? message : Buffer.from(message.toString('latin1').replaceAll('\r', '\n'), 'latin1');
}

export function _imapParseMessage(raw: Buffer): ParsedMessage {
  const { headers, body } = splitHead(raw);
  return assemble(headers, _imapWalkParts(headers, body));
}

export function assemble(headers: MailHeaders, parts: MimePart[]): ParsedMessage {
  const texts = (type: string): string[] => parts.filter((part) => part.type === type && !isFile(part)).map(_imapDecode);
  const plain = texts('text/plain');
  // Some programs write one letter as several HTML parts, with the files between them.
  const written = texts('text/html').join('\n');
  const html = written.length > longestHtml ? withoutPictures(written) : written;
  const letter = plain.find((text) => text.trim() && !(html && asksForHtml(text)));
  // Below a letter of HTML alone, mailing lists put their footer as a plain part.
  const ofHtml = !letter || parts.find(isLetter)?.type === 'text/html' ? textOfHtml(html) : '';
  const body = ofHtml || readingText(letter ?? '').slice(0, longestBody);
  const allPlain = readingText(plain.join('\n'));
  const dsnText = parts
    .filter(({ type }) => type === 'message/delivery-status')
    .map(_imapDecode)
    .join('\n')
    .trim();
  const { attachments, large } = filesOf(parts.filter(isFile).filter(isNoRepeat), html);
  return {
    headers,
    attachments,
    large,
    body,
    html: html.slice(0, longestHtml),
    ...(dsnText && { dsnText: dsnText.slice(0, longestBody) }),
    ...(!ofHtml && allPlain.length > body.length && { plainAll: allPlain.slice(0, longestPlain) }),
  };
}

const read = new Set([
  'text/plain',
  'text/html',
  'text/x-amp-html',
  'text/rfc822-headers',
  'message/delivery-status',
  'message/disposition-notification',
]);
/** A signed mail brings its signature along, under names such as smime.p7s. It is for mail programs, and no file to keep. */
const forPrograms = /^message\/delivery-status$|^application\/(?:(?:x-)?pkcs7|pgp)-signature$/;

export function isFile({ type, name, attached }: MimePart): boolean {
  return !forPrograms.test(type) && (attached || name !== '' || !read.has(type));
}

/** "To view this message, please use an HTML viewer" stands for a letter that is in the HTML alone. */
const asksForHtml = (text: string): boolean => text.trim().length < 300 && /\bhtml\b/i.test(text);

const isLetter = (part: MimePart): boolean => /^text\/(?:plain|html)$/.test(part.type) && !isFile(part) && part.size > 0;

export function _imapDecode({ type, content, encoding, charset, flowed }: MimePart): string {
  const text = content ? decodeText(transferDecoded(content, encoding), charset) : '';
  return flowed && type === 'text/plain' ? unflowed(text, flowed.dropsBlank) : text;
}

function readingText(text: string): string {
  return text
    .replaceAll('\r\n', '\n')
    .replace(/(?<![ \t])[ \t]+(?=\n)/g, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** Some programs write a pasted picture into the HTML itself, where it would push the letter below it off the end. */
const withoutPictures = (html: string): string => html.replace(/(?<=["'(])data:image[^"')\s]{5000,}/gi, '');

/** The reading text of a mail that has no other. */
export function textOfHtml(html: string): string {
  const text = _imapStripHtml(withoutPictures(html).slice(0, htmlRead), 2 * longestBody)
    .replace(/ {2,}/g, ' ')
    .replace(/^ /gm, '');
  return readingText(text).slice(0, longestBody);
}

const isCalendar = (mime: string, name: string): boolean => mime === 'text/calendar' || /\.ics$/i.test(name);

/** Google sends an invitation within its letter, and once more as a file. */
function isNoRepeat(part: MimePart, at: number, files: MimePart[]): boolean {
  const written = (file: MimePart): string => (isCalendar(file.type, file.name) ? _imapDecode(file).replace(/\s+/g, '') : '');
  const text = written(part);
  return !text || !files.slice(0, at).some((file) => written(file) === text);
}

function filesOf(parts: MimePart[], html: string): Pick<ParsedMessage, 'attachments' | 'large'> {
  const large: LargeFile[] = [];
  let length = 0;
  const attachments = parts.map((part, index) => {
    const { content, encoding, fetch } = part;
    length += content?.length ?? 0;
    if (content && length <= filesInRecord) return storedFile(part, html, transferDecoded(content, encoding));
    const read = fetch ?? (content && (async () => decodedPieces(content, encoding)));
    if (read) large.push({ index, read });
    return storedFile(part, html);
  });
  return { attachments, large };
}

function storedFile(part: MimePart, html: string, bytes?: Buffer): StoredFile {
  const { type: mime, cid } = part;
  const b64 = bytes?.toString('base64');
  const name = fileName(part);
  return {
    name,
    mime,
    size: b64?.length ?? part.size,
    ...(cid && { cid }),
    ...(isDrawable(mime) && isShownIn(html, cid) && { inline: true }),
    ...(isCalendar(mime, name) && { calendar: true }),
    ...(b64 === undefined ? { cleared: true } : { b64 }),
  };
}

/** Of a path only its end names the file. A date with slashes is none. */
const isPath = /^(?:[a-z]:)?[\\/]|(?:^|[\\/])\.\.?[\\/]/i;

function fileName({ name, cid, type }: MimePart): string {
  if (name) return shortName(isPath.test(name) ? name.replace(/^.*[\\/]/s, '') || 'attachment' : name, 200);
  if (type === 'text/calendar') return 'invite.ics';
  if (type === 'message/rfc822') return 'message.eml';
  return cid ? `inline-${cid.split('@')[0]}` : 'attachment';
}
