import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { App } from '../app.ts';
import type { ServerFeature } from '../feature.ts';
import { refuse, Reply, type Asked } from '../reply.ts';
import { makeRouter } from './router.ts';

export function makeServer(features: ServerFeature[], app: App): Server {
  const find = makeRouter(features.flatMap((feature) => feature.routes ?? []));
  const hooks = features.flatMap((feature) => feature.hooks ?? []);

  async function reply(asked: Asked): Promise<unknown> {
    for (const hook of hooks) if (await hook.handle(asked, app)) return undefined;
    const { req, url } = asked;
    const found = find(req.method ?? 'GET', url.pathname);
    if (!found) return refuse(404, 'There is nothing at this address.');
    const raw = req.method === 'GET' ? Object.fromEntries(url.searchParams) : await json(req).catch(() => undefined);
    const sent = found.entry.sent.safeParse({ ...(raw as object), ...found.named });
    if (!sent.success) return refuse(400, sent.error.issues.map((issue) => `${issue.path.join('.')}: ${issue.message}`).join('; '));
    return found.entry.work(sent.data, app, asked);
  }

  return createServer(async (req, res) => {
    const url = new URL(req.url ?? '/', 'http://localhost');
    try {
      await write(res, await reply({ req, res, url, fromLan: false }));
    } catch (error) {
      app.log(`[server] ${req.method} ${url.pathname} failed: ${error instanceof Error ? error.stack : error}`);
      await write(res, refuse(500, error instanceof Error ? error.message : String(error)));
    }
  });
}

async function write(res: ServerResponse<IncomingMessage>, said: unknown): Promise<void> {
  if (said === undefined || res.headersSent) return;
  if (!(said instanceof Reply)) {
    res.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(said));
    return;
  }
  res.writeHead(said.status, said.headers);
  if (typeof said.body === 'string' || said.body instanceof Uint8Array) res.end(said.body);
  else await pipeline(said.body instanceof Readable ? said.body : Readable.from(said.body), res);
}
