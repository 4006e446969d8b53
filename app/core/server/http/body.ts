import { isUtf8 } from 'node:buffer';
import type { IncomingMessage } from 'node:http';
import { refuse, type Reply } from '../reply.ts';

const megabyte = 1024 * 1024;
const usualLimit = 10 * megabyte;

/** The request's body, or the refusal of one that is larger than `maxBytes`. */
export async function readBody(req: IncomingMessage, maxBytes: number = usualLimit): Promise<Buffer | Reply> {
  const tooLarge = (): Reply => refuse(413, `This is larger than the ${+(maxBytes / megabyte).toFixed(1)} MB that can be taken here.`);
  if (Number(req.headers['content-length']) > maxBytes) return tooLarge();
  return new Promise((done, failed) => {
    const chunks: Buffer[] = [];
    let size = 0;
    req.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > maxBytes) done(tooLarge());
      else chunks.push(chunk);
    });
    req.on('end', () => done(chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks)));
    req.on('error', failed);
  });
}

/** The JSON object that was sent, empty when there is no body, or the refusal of anything else. */
export async function readObject(req: IncomingMessage, maxBytes?: number): Promise<object | Reply> {
  const body = await readBody(req, maxBytes);
  if (!(body instanceof Buffer)) return body;
  if (!body.length) return {};
  const text = isUtf8(body) ? body.toString() : '';
  if (holdsNull(text)) return refuse(400, 'A text that was sent holds a null character.');
  try {
    const sent: unknown = JSON.parse(text);
    if (typeof sent === 'object' && sent !== null && !Array.isArray(sent)) return sent;
  } catch {}
  return refuse(400, 'What was sent is not a JSON object.');
}

/** What an error means that only a text nested thousands of levels deep can cause; it reads well, and no function gets to its bottom. */
export function refusalOfDepth(error: unknown): Reply | undefined {
  return error instanceof RangeError && error.message.includes('call stack')
    ? refuse(400, 'What was sent is nested too deeply.')
    : undefined;
}

/** SQLite's text functions stop at a null character: what follows it would be stored and never found. */
function holdsNull(json: string): boolean {
  return json.includes('\\u0000') && /(?<!\\)(?:\\\\)*\\u0000/.test(json);
}
