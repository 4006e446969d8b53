import { pause } from '#core/server/pause.ts';

const pieceLength = 128 * 1024;

/** The bytes of a base64 text, in pieces that leave others their turn. */
export async function* fromBase64(text: string): AsyncGenerator<Buffer> {
  // Line breaks shift the groups of four letters that stand for whole bytes.
  let rest = '';
  for (let at = 0; at < text.length; at += pieceLength) {
    const letters = rest + text.slice(at, at + pieceLength).replace(/\s+/g, '');
    const whole = letters.length - (letters.length % 4);
    rest = letters.slice(whole);
    const due = pause();
    if (due) await due;
    yield Buffer.from(letters.slice(0, whole), 'base64');
  }
  yield Buffer.from(rest, 'base64');
}
