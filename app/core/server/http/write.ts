import type { ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as turn } from 'node:timers/promises';
import { Reply } from '../reply.ts';

const chunkLength = 64 * 1024;
/** How long pieces are gathered before others get their turn on the server's one thread. */
const sliceMs = 8;

/** Writes what a route answered: a `Reply` as it says, anything else as JSON with status 200. */
export async function write(res: ServerResponse, said: unknown): Promise<void> {
  if (said === undefined) throw new Error('This address gave no answer.');
  if (!(said instanceof Reply)) return writeText(res, 200, { 'content-type': 'application/json' }, JSON.stringify(said));
  const { status, headers, body } = said;
  if (typeof body === 'string' || body instanceof Uint8Array) return writeText(res, status, headers, body);
  res.writeHead(status, headers);
  if (body instanceof Readable) await pipeline(body, res);
  else await writePieces(res, body);
}

function writeText(res: ServerResponse, status: number, headers: Record<string, string>, body: string | Uint8Array): void {
  res.writeHead(status, { ...headers, 'content-length': Buffer.byteLength(body) }).end(body);
}

async function writePieces(res: ServerResponse, pieces: Iterable<string>): Promise<void> {
  let gathered = '';
  let since = performance.now();
  for (const piece of pieces) {
    gathered += piece;
    const late = performance.now() - since > sliceMs;
    if (gathered.length < chunkLength && !late) continue;
    const flows = res.write(gathered);
    gathered = '';
    if (!flows) await drained(res);
    else if (late) await turn();
    else continue;
    if (res.destroyed) return;
    since = performance.now();
  }
  res.end(gathered);
}

function drained(res: ServerResponse): Promise<void> {
  return new Promise((done) => {
    const settle = (): void => {
      res.off('drain', settle).off('close', settle);
      done();
    };
    res.on('drain', settle).on('close', settle);
  });
}
