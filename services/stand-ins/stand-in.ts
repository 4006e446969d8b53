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

/** What is answered to a method and path; the work is given the path's first group. */
export type Routes = [path: RegExp, work: (asked: Received, part: string) => Given | undefined][];

const notFound: Given = { status: 404, json: { error: { message: 'Not found' } } };

/** `refuse` is asked first, and answers in the place of the routes. */
export async function startStandIn(routes: Routes, refuse?: (asked: Received) => Given | undefined): Promise<StandIn> {
  const received: Received[] = [];
  function answerTo(asked: Received): Given {
    received.push(asked);
    for (const [path, work] of routes) {
      const found = path.exec(`${asked.method} ${asked.path}`);
      if (found) return refuse?.(asked) ?? work(asked, found[1] ?? '') ?? notFound;
    }
    return notFound;
  }
  const server = createServer(async (request, response) => {
    const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://localhost');
    const token = /^Bearer (\S+)/.exec(request.headers.authorization ?? '')?.[1] ?? '';
    const asked = { method: request.method ?? '', path: decodeURIComponent(pathname), query, token, body: await text(request) };
    const { status = 200, json = {}, bytes } = answerTo(asked);
    response
      .writeHead(status, { 'content-type': bytes ? 'application/octet-stream' : 'application/json' })
      .end(bytes ?? JSON.stringify(json));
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
