import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import type { z } from 'zod';
import { lateHeader } from '#core/shared/late.ts';
import type { App } from '../app.ts';
import { markHeader, modeHeader, windowHeader, withCallerMark, withCallerWindow } from '../caller-mark.ts';
import type { Guest, ServerFeature } from '../feature.ts';
import { isLoopback } from '../outbound/address.ts';
import { inOrderOfArrival } from '../pause.ts';
import { Refusal, refuse, Reply, type Asked } from '../reply.ts';
import { isDamage, reasonOf, troubleOf } from '../trouble.ts';
import { readObject, refusalOfDepth } from './body.ts';
import type { Guard } from './guard.ts';
import type { LateAnswers } from './late.ts';
import type { Page } from './page.ts';
import { makeRouter, type Found } from './router.ts';
import { sameSecret } from './secret.ts';
import { write } from './write.ts';

const AsyncFunction = (async () => {}).constructor;
export type HandleRequest = (req: IncomingMessage, res: ServerResponse) => void;

/** The head of every request: the doors, the hooks, the App Lock, then the page's file or the route. */
export function makeHandleRequest(features: ServerFeature[], app: App, guard: Guard, page: Page, late: LateAnswers): HandleRequest {
  const routes = features.flatMap((feature) => feature.routes ?? []);
  const find = makeRouter(routes);
  const hooks = features.flatMap((feature) => feature.hooks ?? []);
  const guests = features.flatMap((feature) => feature.guest ?? []);
  /** The routes that take a place in the line: it would cost a small answer a tenth of its speed. Others join once they are seen to wait. */
  const waiting = new Set<Found['entry']>(routes.filter(({ work }) => work instanceof AsyncFunction));

  function answer(asked: Asked, guest?: Guest): unknown {
    const { method = 'GET', headers } = asked.req;
    const preflight = method === 'OPTIONS' && headers['access-control-request-method'];
    const found = find(preflight || (method === 'HEAD' ? 'GET' : method), asked.url.pathname);
    if (found?.entry.anyOrigin) asked.res.setHeader('access-control-allow-origin', '*');
    const refused = guard(asked, found?.entry, guest);
    if (refused) return refused;
    if (preflight) return allowed(preflight, headers['access-control-request-headers']);
    const locked = app.config.isLocked();
    return follow(askHooks(asked, locked), (answered) => {
      if (answered) return undefined;
      if (locked && asked.url.pathname.startsWith('/api/') && !found?.entry.whileLocked) {
        return refuse(423, 'App is locked — unlock to continue', { locked: true });
      }
      if (found) return work(found, asked);
      return ((method === 'GET' || method === 'HEAD') && page(asked.url.pathname)) || refuse(404, 'There is nothing at this address.');
    });
  }

  /** Whether a hook answered. */
  function askHooks(asked: Asked, locked: boolean, from = 0): boolean | Promise<boolean> {
    for (let index = from; index < hooks.length; index += 1) {
      const hook = hooks[index]!;
      const answered = (!locked || hook.whileLocked) && hook.handle(asked, app);
      if (answered instanceof Promise) return answered.then((yes) => yes || askHooks(asked, locked, index + 1));
      if (answered) return true;
    }
    return false;
  }

  function work({ entry, named }: Found, asked: Asked): unknown {
    const given = entry.method === 'GET' || entry.rawBody ? queryOf(asked.url) : readObject(asked.req, entry.maxBytes);
    return follow(given, (raw) => {
      if (raw instanceof Reply) return raw;
      const sent = entry.sent.safeParse({ ...(entry.method === 'DELETE' && queryOf(asked.url)), ...raw, ...named });
      if (sent.success) return run(entry, sent.data, asked);
      return refuse(400, [...new Set(sent.error.issues.map(complaint))].join('; '));
    });
  }

  function run(entry: Found['entry'], sent: unknown, asked: Asked): unknown {
    if (waiting.has(entry)) return inOrderOfArrival(() => entry.work(sent, app, asked));
    const said = entry.work(sent, app, asked);
    if (said instanceof Promise) waiting.add(entry);
    return said;
  }

  function handle(req: IncomingMessage, res: ServerResponse, guest?: Guest): void | Promise<void> {
    const url = addressOf(req.url ?? '');
    const isRead = req.method === 'GET';
    const refusalOf = (error: unknown): Reply => {
      if (error instanceof Refusal) return refuse(409, error.message, error.more);
      app.log(`[server] ${req.method} ${url?.pathname} failed: ${error instanceof Error ? error.stack : error}`);
      const unread = isRead && isDamage(error) && troubleOf(error, 'This could not be read');
      return refusalOfDepth(error) ?? refuse(500, unread || reasonOf(error));
    };
    const fail = (error: unknown): void => {
      if (res.destroyed) return;
      const refusal = refusalOf(error);
      if (res.headersSent) res.destroy();
      else void write(res, refusal);
    };
    const send = (ready: unknown): void | Promise<void> => (res.headersSent ? undefined : write(res, ready, refusalOf));
    try {
      const said = url
        ? answer({ req, res, url, fromLan: !isLoopback(req.socket.remoteAddress ?? '') }, guest)
        : refuse(400, 'This address can’t be read.');
      if (said instanceof Promise && req.headers[lateHeader]) {
        const work = said.catch(refusalOf);
        return late
          .orTicket(work)
          .then(send)
          .catch(fail)
          .then(async () => void (await work));
      }
      const written = follow(said, send);
      if (written instanceof Promise) return written.catch(fail);
    } catch (error) {
      fail(error);
    }
  }

  return function handleRequest(req, res) {
    const guest = guests.find(({ key }) => sameSecret(String(req.headers['x-zv-key'] ?? ''), key(app)));
    const mark = guest?.mark ?? req.headers[markHeader];
    const work = (): void | Promise<void> =>
      typeof mark === 'string' ? withCallerMark(mark, () => handle(req, res, guest)) : handle(req, res, guest);
    const window = req.headers[windowHeader];
    if (typeof window !== 'string') return void work();
    withCallerWindow(window, String(req.headers[modeHeader] ?? ''), (end) => {
      const worked = work();
      // What takes long goes on for a window that was closed meanwhile.
      res.on('close', () => (worked ? void worked.finally(end) : end()));
    });
  };
}

/** `next` with the value, at once where nothing is waited for: each `await` costs a small answer some of its speed. */
function follow<Value, Result>(value: Value | Promise<Value>, next: (value: Value) => Result): Result | Promise<Awaited<Result>> {
  return value instanceof Promise ? (value.then(next) as Promise<Awaited<Result>>) : next(value);
}

/** Lets a browser send what it announced; the request itself still has to pass the doors. */
function allowed(method: string, headers = ''): Reply {
  const allow = {
    'access-control-allow-methods': method,
    'access-control-allow-headers': headers,
    'access-control-allow-private-network': 'true',
  };
  return new Reply(200, { ...allow, 'access-control-max-age': '600' }, '');
}

/** The address with its dots resolved, so that what the doors test is what the router finds. */
function addressOf(target: string): URL | undefined {
  if (!target.startsWith('/') || target.includes('%00')) return undefined;
  const url = URL.parse(`http://127.0.0.1${target}`) ?? undefined;
  try {
    if (url?.pathname.includes('%')) decodeURIComponent(url.pathname);
    return url;
  } catch {
    return undefined;
  }
}

/** A schema's own sentence says what is wrong; the checker's says it of a field, which it must name. */
function complaint(issue: z.core.$ZodIssue): string {
  const { path, message } = issue;
  if (!/^(?:Invalid|Too|Unrecognized)/.test(message)) return message;
  const bounds = boundsOf(issue);
  const field = String(path.at(-1) ?? '').replace(/(?<=[a-z])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
  return bounds ? `${field.replace(/^./, (letter) => letter.toUpperCase())} must be ${bounds}.` : `${path.join('.')}: ${message}`;
}

/** What a figure or a text should have been, which people type wrong more often than programs do. */
function boundsOf(issue: z.core.$ZodIssue): string {
  if (issue.code === 'invalid_type') return { int: 'a whole number', number: 'a number' }[issue.expected as string] ?? '';
  if (issue.code === 'too_small' && issue.origin === 'string' && issue.minimum === 1) return 'filled in';
  if (issue.code === 'too_small' && /^(?:int|number)$/.test(issue.origin)) return `${issue.minimum} or more`;
  return issue.code === 'too_big' && /^(?:int|number)$/.test(issue.origin) ? `${issue.maximum} or less` : '';
}

function queryOf(url: URL): Record<string, string> {
  return url.search ? Object.fromEntries(url.searchParams) : {};
}

/** Longer than callers pause between requests: a connection that closes just as one is sent would lose it. */
export const keepAliveTimeout = 60_000;

/** What is not HTTP at all, or has a head beyond measure, never becomes a request. */
export function refuseBroken(error: NodeJS.ErrnoException, socket: Duplex): void {
  if (error.code === 'ECONNRESET' || !socket.writable) return;
  const status = error.code === 'HPE_HEADER_OVERFLOW' ? '431 Request Header Fields Too Large' : '400 Bad Request';
  const body = JSON.stringify({ ok: false, error: 'This request can’t be read.' });
  socket.end(
    `HTTP/1.1 ${status}\r\ncontent-type: application/json\r\ncontent-length: ${Buffer.byteLength(body)}\r\nconnection: close\r\n\r\n${body}`,
  );
}
