import { jsonPieces } from './http/write.ts';
import { Reply, type Asked } from './reply.ts';

const born = Math.round(performance.timeOrigin);

/** A JSON list with one row a line; a row may be the text of one. */
export function* listOf(rows: Iterable<unknown>): Iterable<string> {
  let before = '[\n';
  for (const row of rows) {
    yield before + (typeof row === 'string' ? row : JSON.stringify(row));
    before = ',\n';
  }
  yield before === ',\n' ? '\n]' : '[]';
}

function* under(key: string, list: Iterable<string | Uint8Array>, more: object): Iterable<string | Uint8Array> {
  yield `${JSON.stringify({ ok: true, ...more }).slice(0, -1)},"${key}":`;
  yield* list;
  yield '}';
}

/**
 * Answers a list that may be long, line by line as `listOf` and the store's `texts` write it, so that a page can take
 * it in step by step; `more` comes before it. Who holds this `version` already, as told by the tag sent along, gets 304 and no rows.
 */
export function listReply(
  asked: Asked,
  key: string,
  version: string | number,
  list: () => Iterable<string | Uint8Array>,
  more: object = {},
): Reply {
  return unlessKnown(asked, version, () => under(key, list(), more));
}

/** The same for a list whose reading takes steps: for who holds this version, nothing is read. */
export async function listOnce(
  asked: Asked,
  key: string,
  version: string | number,
  read: () => Promise<Iterable<unknown>>,
): Promise<Reply> {
  const known = unlessKnown(asked, version, () => []);
  if (known.status === 304) return known;
  const rows = await read();
  return listReply(asked, key, version, () => listOf(rows));
}

function unlessKnown(asked: Asked, version: string | number, body: () => Iterable<string | Uint8Array>): Reply {
  // A version may hold what was asked for, in any script.
  const etag = `"${born}.${encodeURIComponent(String(version).toWellFormed())}"`;
  if (asked.req.headers['if-none-match'] === etag) return new Reply(304, { etag }, '');
  return new Reply(200, { 'content-type': 'application/json', etag, 'cache-control': 'no-store' }, body());
}

/** Answers with an object that is dear to make or to send, unless whoever asks by `askAgain` holds this `version` of it. */
export async function replyOnce(asked: Asked, version: string | number, make: () => Promise<object>): Promise<Reply> {
  const known = unlessKnown(asked, version, () => []);
  if (known.status === 304) return known;
  const made = await make();
  return unlessKnown(asked, version, () => jsonPieces(made));
}
