import iconv from 'iconv-lite';
import { isAscii, isUtf8 } from 'node:buffer';
import { pause } from '#core/server/pause.ts';

/** Bytes in the charset they are said to be in. One that is no text in it, or a character that was cut short, is lost alone. */
export function decodeText(bytes: Buffer, charset: string): string {
  const named = _imapCharsetEnc(charset);
  if (!named) return decodeUnnamed(bytes);
  const text = decodeAs(bytes, named);
  const isMisnamed = text === undefined || (text.includes(lost) && isWideUtf8(bytes));
  return isMisnamed ? decodeUnnamed(bytes) : text;
}

const lost = '\ufffd';

/** The name of a charset without its language tag; empty where it proves nothing. */
function _imapCharsetEnc(charset: string): string {
  const named = charset.trim().replace(/[*\s].*$/, '');
  // A message that calls itself ASCII and is not was mostly written in UTF-8.
  return /^(?:(?:us-)?ascii|utf-?8)$/i.test(named) ? '' : named;
}

/** Whether bytes are UTF-8 beyond doubt. ASCII alone is not: some charsets of East Asia are written in it. */
export function isWideUtf8(bytes: Buffer): boolean {
  return isUtf8(bytes) && !isAscii(bytes);
}

/** UTF-8, unless not one of its longer characters is there: then mail programs of the West have mostly sent Windows-1252. */
function decodeUnnamed(bytes: Buffer): string {
  const text = new TextDecoder().decode(bytes, { stream: true });
  return text.includes(lost) && !/[\u0080-\ufffc]/.test(text) ? new TextDecoder('windows-1252').decode(bytes) : text;
}

/** Nothing when the charset is unknown. */
function decodeAs(bytes: Buffer, charset: string): string | undefined {
  if (/^(?:iso-2022-jp|jis$|cp5022)/i.test(charset)) return _zvJis2022Decode(bytes);
  try {
    return new TextDecoder(charset).decode(bytes, { stream: true });
  } catch {
    return iconv.encodingExists(charset) ? iconv.decode(bytes, charset) : undefined;
  }
}

/** Japanese text in its 7-bit form, which mail programs name in many ways and browsers in one. */
function _zvJis2022Decode(bytes: Buffer): string {
  return new TextDecoder('iso-2022-jp').decode(bytes, { stream: true });
}

/** Joins the lines of `format=flowed`: one that ends in a blank goes on in the next, where that is quoted as deep. */
export function unflowed(text: string, dropsBlank: boolean): string {
  const lines: string[] = [];
  let flowingAt: string | undefined;
  for (const line of text.split(/\r?\n/)) {
    const marks = /^>*/.exec(line)![0];
    const words = line.slice(marks.length).replace(/^ /, '');
    const isSignatureLine = words === '-- ';
    const flows = words.endsWith(' ') && !isSignatureLine;
    const kept = flows && dropsBlank ? words.slice(0, -1) : words;
    if (marks === flowingAt && words && !isSignatureLine) lines[lines.length - 1] += kept;
    else lines.push(marks ? `${marks} ${kept}` : kept);
    flowingAt = flows ? marks : undefined;
  }
  return lines.join('\n');
}

const equals = 0x3d;
const lineFeed = 0x0a;
const carriageReturn = 0x0d;

/** Takes a quoted-printable text back to its bytes; an `=` that begins no escape stays. */
function decodeQP(text: Buffer): Buffer {
  const bytes = Buffer.allocUnsafe(text.length);
  let length = 0;
  for (let at = 0; at < text.length; at += 1) {
    const byte = text[at]!;
    const lineBreak = byte === equals ? softBreak(text, at + 1) : 0;
    const escaped = byte === equals && !lineBreak ? hexByte(text, at + 1) : -1;
    if (!lineBreak) bytes[length++] = escaped < 0 ? byte : escaped;
    at += escaped < 0 ? lineBreak : 2;
  }
  return bytes.subarray(0, length);
}

/** The length of a line end, and of the blanks that a server may have put before it; 0 when there is none. */
function softBreak(text: Buffer, from: number): number {
  let at = from;
  while (text[at] === 0x20 || text[at] === 0x09) at += 1;
  if (text[at] === carriageReturn) at += 1;
  return text[at] === lineFeed ? at + 1 - from : 0;
}

function hexByte(text: Buffer, at: number): number {
  const [high, low] = [hexDigit(text[at]), hexDigit(text[at + 1])];
  return high < 0 || low < 0 ? -1 : high * 16 + low;
}

function hexDigit(code = 0): number {
  if (code >= 0x30 && code <= 0x39) return code - 0x30;
  const letter = code | 0x20;
  return letter >= 0x61 && letter <= 0x66 ? letter - 0x57 : -1;
}

/** Some programs encode a text piece by piece, each with its own padding; Node would stop at the first. */
function decodeBase64(text: string): Buffer {
  return Buffer.concat(text.split(/=+/).map((piece) => Buffer.from(piece, 'base64')));
}

export function transferDecoded(content: Buffer, encoding = ''): Buffer {
  if (encoding === 'base64') return decodeBase64(content.toString('latin1'));
  return encoding === 'quoted-printable' ? decodeQP(content) : content;
}

const pieceLength = 256 * 1024;

/** The same for a large file, in pieces that leave the server's other work its turn. */
export async function* decodedPieces(content: Buffer, encoding = ''): AsyncGenerator<Buffer> {
  if (encoding !== 'base64') return yield transferDecoded(content, encoding);
  let rest = '';
  for (let at = 0; at < content.length; at += pieceLength) {
    const text = rest + content.toString('latin1', at, at + pieceLength).replace(/\s+/g, '');
    const end = text.length - ((text.length - text.lastIndexOf('=') - 1) % 4);
    yield decodeBase64(text.slice(0, end));
    rest = text.slice(end);
    await pause();
  }
  yield Buffer.from(rest, 'base64');
}
