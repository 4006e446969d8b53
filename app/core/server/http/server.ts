import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { App } from '../app.ts';
import type { ServerFeature } from '../feature.ts';
import { refuse, Reply, type Asked } from '../reply.ts';
import { readObject } from './body.ts';
import type { Guard } from './guard.ts';
import type { Page } from './page.ts';
import { makeRouter, type Found } from './router.ts';
import { write } from './write.ts';

/** The head of every request: the doors, the hooks, the App Lock, then the page's file or the route. */
export function makeServer(features: ServerFeature[], app: App, guard: Guard, page: Page): Server {
  const find = makeRouter(features.flatMap((feature) => feature.routes ?? []));
  const hooks = features.flatMap((feature) => feature.hooks ?? []);

  async function answer(asked: Asked): Promise<unknown> {
    const { method = 'GET' } = asked.req;
    const found = find(method === 'HEAD' ? 'GET' : method, asked.url.pathname);
    const refused = guard(asked, found?.entry);
    if (refused) return refused;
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

  async function handleRequest(req: IncomingMessage, res: ServerResponse): Promise<void> {
    const url = addressOf(req.url ?? '');
    try {
      const said = url ? await answer({ req, res, url, fromLan: false }) : refuse(400, 'This address can’t be read.');
      if (!res.headersSent) await write(res, said);
    } catch (error) {
      if (res.destroyed) return;
      app.log(`[server] ${req.method} ${url?.pathname} failed: ${error instanceof Error ? error.stack : error}`);
      if (res.headersSent) res.destroy();
      else await write(res, refuse(500, error instanceof Error ? error.message : String(error)));
    }
  }

  return createServer((req, res) => void handleRequest(req, res)).on('clientError', refuseBroken);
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
function refuseBroken(error: NodeJS.ErrnoException, socket: NodeJS.WritableStream & { destroyed?: boolean }): void {
  if (error.code === 'ECONNRESET' || !socket.writable) return;
  const status = error.code === 'HPE_HEADER_OVERFLOW' ? '431 Request Header Fields Too Large' : '400 Bad Request';
  const body = JSON.stringify({ ok: false, error: 'This request can’t be read.' });
  socket.end(`HTTP/1.1 ${status}\r\ncontent-type: application/json\r\ncontent-length: ${Buffer.byteLength(body)}\r\nconnection: close\r\n\r\n${body}`);
}
