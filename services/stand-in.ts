import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

/** One request that a stand-in was sent. */
export interface Received {
  method: string;
  path: string;
  query: URLSearchParams;
  /** The bearer token. */
  token: string;
  body: string;
}
export interface Given {
  status?: number;
  json?: object;
  bytes?: Buffer;
}

/** A small local version of a service that the app talks to; it remembers what it was asked. */
export interface StandIn {
  url: string;
  received: Received[];
  close(): Promise<void>;
}

/** Answers as `work` says, and 404 where it says nothing. */
export async function startStandIn(work: (asked: Received) => Given | undefined): Promise<StandIn> {
  const received: Received[] = [];
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://localhost');
    void text(request).then((body) => {
      const asked = { method: request.method ?? '', path: decodeURIComponent(pathname), query: searchParams, token: /^Bearer (\S+)/.exec(request.headers.authorization ?? '')?.[1] ?? '', body };
      received.push(asked);
      const { status = 200, json = {}, bytes } = work(asked) ?? { status: 404, json: { error: { message: 'Not found' } } };
      response.writeHead(status, { 'content-type': bytes ? 'application/octet-stream' : 'application/json' }).end(bytes ?? JSON.stringify(json));
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    received,
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
