import type { ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { beforeOthers, isTimeUp, pause } from '../pause.ts';
import { Reply } from '../reply.ts';

const chunkLength = 64 * 1024;

type Refuse = (error: unknown) => Reply;

/**
 * Writes what a route answered: a `Reply` as it says, anything else as JSON with status 200. Where a part of that JSON is on its
 * way already when the rest can't be read, a last line says why, in the words of `refusalOf`.
 */
export function write(res: ServerResponse, said: unknown, refusalOf?: Refuse): void | Promise<void> {
  if (said === undefined) throw new Error('This address gave no answer.');
  if (!(said instanceof Reply)) return writeJson(res, said);
  const { status, headers, body } = said;
  if (typeof body === 'string' || body instanceof Uint8Array) return writeText(res, status, headers, body);
  if (!(body instanceof Readable)) return writePieces(res, status, headers, body, refusalOf);
  res.writeHead(status, headers);
  return pipeline(body, res);
}

function writeJson(res: ServerResponse, said: unknown): void | Promise<void> {
  const headers = { 'content-type': 'application/json' };
  if (!isLong(said)) return writeText(res, 200, headers, JSON.stringify(said));
  return writePieces(res, 200, headers, jsonPieces(said));
}

/** About as many values are written in a tenth of a millisecond. */
const mostAtOnce = 1000;

/** How many of so many values are left when those in `value` are taken; none when it holds more. */
function leftAfter(value: unknown, most: number): number {
  let left = most - 1;
  if (Array.isArray(value)) {
    if (value.length >= left) return 0;
    for (const item of value) if (left > 0) left = leftAfter(item, left);
  } else if (typeof value === 'object' && value) for (const key in value) if (left > 0) left = leftAfter(Reflect.get(value, key), left);
  return left;
}

function isLong(value: unknown): value is object {
  if (typeof value !== 'object' || value === null || 'toJSON' in value) return false;
  return leftAfter(value, mostAtOnce) <= 0;
}

/** The text that `JSON.stringify` gives, with whatever is long an item at a time. */
export function* jsonPieces(value: object): Iterable<string> {
  let before = '';
  if (Array.isArray(value)) {
    yield '[';
    for (const item of value.slice()) {
      const text = isLong(item) ? '' : ((JSON.stringify(item) as string | undefined) ?? 'null');
      yield before + text;
      if (!text) yield* jsonPieces(item as object);
      before = ',';
    }
    return yield ']';
  }
  yield '{';
  for (const [key, item] of Object.entries(value)) {
    const text = isLong(item) ? '' : (JSON.stringify(item) as string | undefined);
    if (text === undefined) continue;
    yield `${before}${JSON.stringify(key)}:${text}`;
    if (!text) yield* jsonPieces(item as object);
    before = ',';
  }
  yield '}';
}

function writeText(res: ServerResponse, status: number, headers: Record<string, string>, body: string | Uint8Array): void {
  if (status === 304) res.writeHead(status, headers).end();
  else res.writeHead(status, { ...headers, 'content-length': Buffer.byteLength(body) }).end(body);
}

type Pieces = Iterable<string | Uint8Array>;

/** The head waits for the first of them: what fails before that, such as a damaged table, is still refused in words. */
async function writePieces(
  res: ServerResponse,
  status: number,
  headers: Record<string, string>,
  pieces: Pieces,
  refusalOf?: Refuse,
): Promise<void> {
  try {
    await beforeOthers(() => writeEach(res, () => res.writeHead(status, headers), pieces));
  } catch (error) {
    if (!refusalOf || !res.headersSent || headers['content-type'] !== 'application/json') throw error;
    res.end(`\n${String(refusalOf(error).body)}`);
  }
}

async function writeEach(res: ServerResponse, begin: () => unknown, pieces: Pieces): Promise<void> {
  for (const chunk of gather(pieces)) {
    if (!res.headersSent) begin();
    if (!res.write(chunk)) await drained(res);
    if (res.destroyed) return;
    // A socket that takes everything drains at once, without giving others their turn.
    await pause();
  }
  if (!res.headersSent) begin();
  res.end();
}

/** Short texts joined into chunks worth sending, as far as the time allows; bytes as they come. */
function* gather(pieces: Pieces): Pieces {
  let gathered = '';
  for (const piece of pieces) {
    if (typeof piece === 'string') {
      gathered += piece;
      if (gathered.length < chunkLength && !isTimeUp()) continue;
      yield gathered;
    } else {
      if (gathered) yield gathered;
      yield piece;
    }
    gathered = '';
  }
  if (gathered) yield gathered;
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
