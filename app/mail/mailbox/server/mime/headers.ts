import libmime from 'libmime';
import { decodeText, isWideUtf8 } from './text.ts';

/** By name in lower case; of a header that comes twice, the first. */
export type MailHeaders = ReadonlyMap<string, string>;

const withPeople = new Set(['from', 'to', 'cc', 'bcc', 'reply-to', 'x-original-from']);

/** Encoded words of a header, such as `=?utf-8?Q?caf=C3=A9?=`, as text. */
export function _decodeMimeWords(value: string): string {
  // What calls itself ASCII and is not was mostly written in UTF-8, as in the text below.
  return value.includes('=?') ? libmime.decodeWords(value.replace(/=\?(?:us-)?ascii(?=[*?])/gi, '=?utf-8')) : value;
}

const encodedName = /"?(=\?[^?\s]+\?[bq]\?[^?]*\?=(?:\s+=\?[^?\s]+\?[bq]\?[^?]*\?=)*)"?/gi;

/** A header's value as text. A name that was sent encoded may hold a comma, which must not end its address. */
function decodeHeader(name: string, value: string): string {
  if (!withPeople.has(name)) return name === 'subject' ? _decodeMimeWords(value) : value;
  return value.replace(encodedName, (_, words: string) => {
    const person = _decodeMimeWords(words).replaceAll('"', '');
    return /[,;<>]/.test(person) ? `"${person}"` : person;
  });
}

/** Headers from their names and values as they were sent. */
export function headersFrom(fields: Iterable<{ name: string; value: string }>): MailHeaders {
  const headers = new Map<string, string>();
  for (const { name, value } of fields) {
    const key = name.trim().toLowerCase();
    const former = headers.get(key);
    if (former === undefined) headers.set(key, decodeHeader(key, value.trim()));
    // A group that passes a newsletter on adds its own.
    else if (key === 'list-unsubscribe') headers.set(key, `${former}, ${value.trim()}`);
  }
  return headers;
}

const letterCharset = /^content-type:.*\bcharset="?([\w-]+)/im;

/** `block` holds a character for each byte. Each header is decoded by itself: one in another charset leaves the rest whole. */
export function _imapParseHeaders(block: string): MailHeaders {
  const unfolded = block.replace(/\r?\n[ \t]+/g, ' ');
  const lines = unfolded.split(/\r?\n/);
  // Whoever sends letters bare in a header mostly writes them as in the text below.
  const charset = letterCharset.exec(unfolded)?.[1] ?? '';
  const decoded = (value: string): string => {
    const bytes = Buffer.from(`${value} `, 'latin1');
    return decodeText(bytes, isWideUtf8(bytes) ? '' : charset);
  };
  return headersFrom(
    lines.flatMap((line) => {
      const colon = line.indexOf(':');
      if (colon <= 0) return [];
      const value = line.slice(colon + 1);
      return { name: line.slice(0, colon), value: /[\x80-\xff]/.test(value) ? decoded(value) : value };
    }),
  );
}

/** A line that neither is a header nor goes on with one. */
const strayLine = /(?<=^|\n)(?![!-9;-~]+[ \t]*:|[ \t])(?=[^])/g;
const knownHeader = /^(?:from|to|cc|subject|date|message-id|mime-version|received|content-[\w-]+|x-[\w-]+):/gim;

/** Where the text begins when no empty line stands before it. A stray line with more headers below it is a broken header. */
function textStart(head: string): number | undefined {
  const lastHeader = [...head.matchAll(knownHeader)].at(-1)?.index ?? -1;
  for (const { index } of head.matchAll(strayLine)) if (index > lastHeader || head.startsWith('--', index)) return index;
  return undefined;
}

/** A message or a part of one, cut where its headers end. A part without headers of its own begins with an empty line. */
export function splitHead(raw: Buffer): { headers: MailHeaders; body: Buffer } {
  const empty = raw[0] === lineFeed ? 1 : raw[0] === carriageReturn && raw[1] === lineFeed ? 2 : 0;
  if (empty) return { headers: new Map(), body: raw.subarray(empty) };
  const crlf = raw.indexOf('\r\n\r\n');
  const lf = (crlf < 0 ? raw : raw.subarray(0, crlf)).indexOf('\n\n');
  const [at, length] = lf < 0 ? [crlf, 4] : [lf, 2];
  const head = raw.toString('latin1', 0, at < 0 ? raw.length : at);
  const early = textStart(head);
  return { headers: _imapParseHeaders(head.slice(0, early)), body: raw.subarray(early ?? head.length + length) };
}

const lineFeed = 0x0a;
const carriageReturn = 0x0d;
