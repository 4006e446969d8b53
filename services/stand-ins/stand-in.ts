import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type RequestListener } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { keepAliveTimeout } from '#core/server/http/server.ts';
import { trustedCertificate } from '#mail/mailbox/server/testing/certificate.ts';

/** One request that a stand-in was sent. */
export interface Received {
  method: string;
  path: string;
  /** The path and query as they were sent, for what is signed. */
  target: string;
  query: URLSearchParams;
  /** The bearer token. */
  token: string;
  headers: IncomingHttpHeaders;
  body: string;
  /** The body as it came, for what is no text. */
  bytes: Buffer;
}
export interface Given {
  status?: number;
  json?: object;
  bytes?: Buffer;
  headers?: Record<string, string>;
}

/** A small local version of a service that the app talks to; it remembers what it was asked. */
export interface StandIn {
  url: string;
  received: Received[];
  close(): Promise<void>;
}

/** What is answered to a method and path; the work is given the path's first group. */
export type Routes = [path: RegExp, work: (asked: Received, part: string) => Given | undefined | Promise<Given | undefined>][];

const notFound: Given = { status: 404, json: { error: { message: 'Not found' } } };

/** `refuse` is asked first, and answers in the place of the routes. With `tls` it speaks https, by a certificate that this process trusts. */
export async function startStandIn(
  routes: Routes,
  refuse?: (asked: Received) => Given | undefined,
  { tls }: { tls?: boolean } = {},
): Promise<StandIn> {
  const received: Received[] = [];
  async function answerTo(asked: Received): Promise<Given> {
    received.push(asked);
    for (const [path, work] of routes) {
      const found = path.exec(`${asked.method} ${asked.path}`);
      if (found) return refuse?.(asked) ?? (await work(asked, found[1] ?? '')) ?? notFound;
    }
    return notFound;
  }
  const respond: RequestListener = async (request, response) => {
    const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://localhost');
    const token = /^Bearer (\S+)/.exec(request.headers.authorization ?? '')?.[1] ?? '';
    const sent = await buffer(request).catch(() => Buffer.alloc(0));
    const asked = {
      method: request.method ?? '',
      path: decodeURIComponent(pathname),
      target: request.url ?? '',
      query,
      token,
      headers: request.headers,
      body: sent.toString(),
      bytes: sent,
    };
    const { status = 200, json = {}, bytes, headers } = await answerTo(asked);
    response
      .writeHead(status, { 'content-type': bytes ? 'application/octet-stream' : 'application/json', ...headers })
      .end(bytes ?? JSON.stringify(json));
  };
  const server = tls
    ? createTlsServer({ ...trustedCertificate(), keepAliveTimeout }, respond)
    : createServer({ keepAliveTimeout }, respond);
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `${tls ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`,
    received,
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

export { trustedCertificate };
