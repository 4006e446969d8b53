import libmime from 'libmime';
import { decodeText } from './text.ts';

/** By name in lower case; of a header that comes twice, the last. */
export type MailHeaders = ReadonlyMap<string, string>;

const withWords = new Set(['subject', 'from', 'to', 'cc', 'bcc']);

/** Encoded words of a header, such as `=?utf-8?Q?caf=C3=A9?=`, as text. */
export function _decodeMimeWords(value: string): string {
  return value.includes('=?') ? libmime.decodeWords(value) : value;
}

export function _imapParseHeaders(block: string): MailHeaders {
  const headers = new Map<string, string>();
  for (const line of block.replace(/\r?\n[ \t]+/g, ' ').split(/\r?\n/)) {
    const colon = line.indexOf(':');
    if (colon > 0) headers.set(line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim());
  }
  for (const name of withWords) {
    const value = headers.get(name);
    if (value) headers.set(name, _decodeMimeWords(value));
  }
  return headers;
}

/** A message or a part of one, cut at the first empty line. */
export function splitHead(raw: Buffer): { headers: MailHeaders; body: Buffer } {
  const ends = [raw.indexOf('\r\n\r\n'), raw.indexOf('\n\n')];
  const [crlf = -1, lf = -1] = ends;
  const end = crlf < 0 || (lf >= 0 && lf < crlf) ? { at: lf, length: 2 } : { at: crlf, length: 4 };
  if (startsWithBody(raw)) return { headers: new Map(), body: raw.subarray(raw.indexOf('\n') + 1) };
  const head = end.at < 0 ? raw : raw.subarray(0, end.at);
  return { headers: _imapParseHeaders(decodeText(head, 'utf-8')), body: end.at < 0 ? raw.subarray(raw.length) : raw.subarray(end.at + end.length) };
}

/** A part without headers of its own begins with the empty line. */
function startsWithBody(raw: Buffer): boolean {
  return raw[0] === 0x0a || (raw[0] === 0x0d && raw[1] === 0x0a);
}
