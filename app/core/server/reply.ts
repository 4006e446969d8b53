import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Readable } from 'node:stream';

/** One request, as hooks and routes meet it. */
export interface Asked {
  req: IncomingMessage;
  res: ServerResponse;
  url: URL;
  /** Comes over the local network and not from this computer. */
  fromLan: boolean;
}

export type Body = string | Uint8Array | Readable | Iterable<string | Uint8Array>;

/** An answer that is not a plain JSON object with status 200: a page, a file, stored text, another status. */
export class Reply {
  readonly status: number;
  readonly headers: Record<string, string>;
  readonly body: Body;
  constructor(status: number, headers: Record<string, string>, body: Body) {
    this.status = status;
    this.headers = headers;
    this.body = body;
  }
}

export function refuse(status: number, error: string, more: object = {}): Reply {
  return new Reply(status, { 'content-type': 'application/json' }, JSON.stringify({ ok: false, ...more, error }));
}

/** An expected refusal from deep inside some work, such as a rule that forbids a write. The route that meets it answers 409. */
export class Refusal extends Error {
  readonly more: object;
  constructor(sentence: string, more: object = {}) {
    super(sentence);
    this.more = more;
  }
}

/** JSON text that is stored or made in pieces, sent without being parsed or gathered. */
export function storedJson(pieces: Iterable<string | Uint8Array>): Reply {
  return new Reply(200, { 'content-type': 'application/json' }, pieces);
}
