import { decodeText } from '../csv.ts';
import { withoutDepths } from '../without-depths.ts';

/** The bytes of an answer, no more than `most` of them: what is longer is cut off, and the sender is not heard any further. */
export async function bodyUpTo({ body }: Response, most: number): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let bytes = 0;
  for await (const piece of body ?? []) {
    pieces.push(piece);
    if ((bytes += piece.length) >= most) break;
  }
  return Buffer.concat(pieces).subarray(0, most);
}

/** A page or a feed as text that any parser may be given. */
export function decodePage(bytes: Buffer, contentType: string): string {
  return withoutDepths(decoded(bytes, contentType));
}

/** By the charset that the content type names, else the page or the feed itself. */
function decoded(bytes: Buffer, contentType: string): string {
  const named = /(?:charset|<\?xml[^>]*\sencoding)\s*=\s*["']?([\w-]+)/i;
  const charset = named.exec(contentType)?.[1] ?? named.exec(bytes.toString('latin1', 0, 2000))?.[1];
  try {
    // As a stream, for half a letter where the page was cut off would have all of it taken for another charset.
    return new TextDecoder(charset, { fatal: !charset }).decode(bytes, { stream: true });
  } catch {
    return decodeText(bytes);
  }
}

/** The page or the feed that was answered, of which no more than `most` bytes are read. */
export async function pageUpTo(answer: Response, most: number): Promise<string> {
  return decodePage(await bodyUpTo(answer, most), answer.headers.get('content-type') ?? '');
}
