import iconv from 'iconv-lite';
import { pause } from '#core/server/pause.ts';

/** Bytes in the charset they are said to be in. Where they can't be, mail programs of the West have mostly sent Windows-1252. */
export function decodeText(bytes: Buffer, charset: string): string {
  const named = charset.trim().replace(/[*\s].*$/, '');
  // A message that calls itself ASCII and is not was mostly written in UTF-8.
  const text = decodeAs(bytes, /^(?:us-)?ascii$/i.test(named) || !named ? 'utf-8' : named);
  return text ?? decodeAs(bytes, 'utf-8') ?? new TextDecoder('windows-1252').decode(bytes);
}

/** Nothing when the charset is unknown, or the bytes are no text in it. */
function decodeAs(bytes: Buffer, charset: string): string | undefined {
  try {
    return new TextDecoder(charset, { fatal: true }).decode(bytes);
  } catch (error) {
    const isUnknown = error instanceof RangeError;
    return isUnknown && iconv.encodingExists(charset) ? iconv.decode(bytes, charset) : undefined;
  }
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

export function transferDecoded(content: Buffer, encoding = ''): Buffer {
  if (encoding === 'base64') return Buffer.from(content.toString('latin1'), 'base64');
  return encoding === 'quoted-printable' ? decodeQP(content) : content;
}

const pieceLength = 256 * 1024;

/** The same for a large file, in pieces that leave the server's other work its turn. */
export async function* decodedPieces(content: Buffer, encoding = ''): AsyncGenerator<Buffer> {
  if (encoding !== 'base64') return yield transferDecoded(content, encoding);
  let rest = '';
  for (let at = 0; at < content.length; at += pieceLength) {
    const text = rest + content.toString('latin1', at, at + pieceLength).replace(/\s+/g, '');
    const end = text.length - (text.length % 4);
    yield Buffer.from(text.slice(0, end), 'base64');
    rest = text.slice(end);
    await pause();
  }
  yield Buffer.from(rest, 'base64');
}
