import libmime from 'libmime';
import { decodeText } from './text.ts';

/** By name in lower case; of a header that comes twice, the last. */
export type MailHeaders = ReadonlyMap<string, string>;

const withPeople = new Set(['from', 'to', 'cc', 'bcc']);

/** Encoded words of a header, such as `=?utf-8?Q?caf=C3=A9?=`, as text. */
export function _decodeMimeWords(value: string): string {
  return value.includes('=?') ? libmime.decodeWords(value) : value;
}

const encodedName = /"?(=\?[^?\s]+\?[bq]\?[^?]*\?=(?:\s+=\?[^?\s]+\?[bq]\?[^?]*\?=)*)"?/gi;

/** A header's value as text. A name that was sent encoded may hold a comma, which must not end its address. */
export function decodeHeader(name: string, value: string): string {
  if (!withPeople.has(name)) return name === 'subject' ? _decodeMimeWords(value) : value;
  return value.replace(encodedName, (_, words: string) => {
    const person = _decodeMimeWords(words).replaceAll('"', '');
    return /[,;<>]/.test(person) ? `"${person}"` : person;
  });
}

export function _imapParseHeaders(block: string): MailHeaders {
  const headers = new Map<string, string>();
  for (const line of block.replace(/\r?\n[ \t]+/g, ' ').split(/\r?\n/)) {
    const colon = line.indexOf(':');
    if (colon > 0) headers.set(line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim());
  }
  for (const [name, value] of headers) headers.set(name, decodeHeader(name, value));
  return headers;
}

/** A message or a part of one, cut at the first empty line. A part without headers of its own begins with it. */
export function splitHead(raw: Buffer): { headers: MailHeaders; body: Buffer } {
  const crlf = raw.indexOf('\r\n\r\n');
  const lf = (crlf < 0 ? raw : raw.subarray(0, crlf)).indexOf('\n\n');
  const [at, length] = lf < 0 ? [crlf, 4] : [lf, 2];
  const empty = raw[0] === lineFeed ? 1 : raw[0] === carriageReturn && raw[1] === lineFeed ? 2 : 0;
  if (empty) return { headers: new Map(), body: raw.subarray(empty) };
  const head = at < 0 ? raw : raw.subarray(0, at);
  return { headers: _imapParseHeaders(decodeText(head, 'utf-8')), body: raw.subarray(at < 0 ? raw.length : at + length) };
}

const lineFeed = 0x0a;
const carriageReturn = 0x0d;
