import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import type { App } from '../app.ts';
import type { ServerFeature } from '../feature.ts';
import { isLoopback } from '../outbound/address.ts';
import { refuse, Reply, type Asked } from '../reply.ts';
import { readObject } from './body.ts';
import type { Guard } from './guard.ts';
import type { Page } from './page.ts';
import { makeRouter, type Found } from './router.ts';
import { write } from './write.ts';

export type HandleRequest = (req: IncomingMessage, res: ServerResponse) => Promise<void>;

/** The head of every request: the doors, the hooks, the App Lock, then the page's file or the route. */
export function makeHandleRequest(features: ServerFeature[], app: App, guard: Guard, page: Page): HandleRequest {
  const find = makeRouter(features.flatMap((feature) => feature.routes ?? []));
  const hooks = features.flatMap((feature) => feature.hooks ?? []);

  async function answer(asked: Asked): Promise<unknown> {
    const { method = 'GET', headers } = asked.req;
    const preflight = method === 'OPTIONS' && headers['access-control-request-method'];
    const found = find(preflight || (method === 'HEAD' ? 'GET' : method), asked.url.pathname);
    if (found?.entry.anyOrigin) asked.res.setHeader('access-control-allow-origin', '*');
    const refused = guard(asked, found?.entry);
    if (refused) return refused;
    if (preflight) return allowed(preflight, headers['access-control-request-headers']);
    const locked = app.config.isLocked();
    for (const hook of hooks) if ((!locked || hook.whileLocked) && (await hook.handle(asked, app))) return undefined;
    if (locked && asked.url.pathname.startsWith('/api/') && !found?.entry.whileLocked) {
      return refuse(423, 'App is locked — unlock to continue', { locked: true });
    }
    if (found) return work(found, asked);
    return ((method === 'GET' || method === 'HEAD') && page(asked.url.pathname)) || refuse(404, 'There is nothing at this address.');
  }

  async function work({ entry, named }: Found, asked: Asked): Promise<unknown> {
    const raw = entry.method === 'GET' ? Object.fromEntries(asked.url.searchParams) : await readObject(asked.req, entry.maxBytes);
    if (raw instanceof Reply) return raw;
    const sent = entry.sent.safeParse({ ...raw, ...named });
    if (!sent.success) return refuse(400, sent.error.issues.map((issue) => `${issue.path.join('.')}: ${issue.message}`).join('; '));
    return entry.work(sent.data, app, asked);
  }

  return async function handleRequest(req, res) {
    const url = addressOf(req.url ?? '');
    try {
      const said = url ? await answer({ req, res, url, fromLan: !isLoopback(req.socket.remoteAddress ?? '') }) : refuse(400, 'This address can’t be read.');
      if (!res.headersSent) await write(res, said);
    } catch (error) {
      if (res.destroyed) return;
      app.log(`[server] ${req.method} ${url?.pathname} failed: ${error instanceof Error ? error.stack : error}`);
      if (res.headersSent) res.destroy();
      else await write(res, refuse(500, error instanceof Error ? error.message : String(error)));
    }
  };
}

/** Lets a browser send what it announced; the request itself still has to pass the doors. */
function allowed(method: string, headers = ''): Reply {
  const allow = { 'access-control-allow-methods': method, 'access-control-allow-headers': headers, 'access-control-allow-private-network': 'true' };
  return new Reply(200, { ...allow, 'access-control-max-age': '600' }, '');
}

/** The address with its dots resolved, so that what the doors test is what the router finds. */
function addressOf(target: string): URL | undefined {
  if (!target.startsWith('/') || target.includes('%00')) return undefined;
  const url = URL.parse(`http://127.0.0.1${target}`);
  if (!url) return undefined;
  try {
    decodeURIComponent(url.pathname);
    return url;
  } catch {
    return undefined;
  }
}

/** What is not HTTP at all, or has a head beyond measure, never becomes a request. */
export function refuseBroken(error: NodeJS.ErrnoException, socket: Duplex): void {
  if (error.code === 'ECONNRESET' || !socket.writable) return;
  const status = error.code === 'HPE_HEADER_OVERFLOW' ? '431 Request Header Fields Too Large' : '400 Bad Request';
  const body = JSON.stringify({ ok: false, error: 'This request can’t be read.' });
  socket.end(`HTTP/1.1 ${status}\r\ncontent-type: application/json\r\ncontent-length: ${Buffer.byteLength(body)}\r\nconnection: close\r\n\r\n${body}`);
}
