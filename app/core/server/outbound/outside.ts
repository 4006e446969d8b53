import dns from 'node:dns';
import * as http from 'node:http';
import * as https from 'node:https';
import type { LookupFunction } from 'node:net';
import { pipeline, Readable, type Duplex } from 'node:stream';
import { constants, createBrotliDecompress, createGunzip, createInflate } from 'node:zlib';
import { _feedUrlOk, isPublicAddress } from './address.ts';

const mostRedirects = 10;
const silenceMs = 60_000;
/** As browsers do, what came is given where the packed end is missing; an empty page has none. */
const lenient = { flush: constants.Z_SYNC_FLUSH, finishFlush: constants.Z_SYNC_FLUSH };
const gunzip = (): Duplex => createGunzip(lenient);
const unpackers: Record<string, () => Duplex> = {
  gzip: gunzip,
  'x-gzip': gunzip,
  deflate: () => createInflate(lenient),
  br: () => createBrotliDecompress({ flush: constants.BROTLI_OPERATION_FLUSH, finishFlush: constants.BROTLI_OPERATION_FLUSH }),
};

/** Resolves a name to those of its addresses that may be reached. */
export function guardedLookup(mayReach: (address: string) => boolean): LookupFunction {
  return (name, options, done) => {
    dns.lookup(name, { ...options, all: true }, (error, found) => {
      const open = (found ?? []).filter(({ address }) => mayReach(address));
      if (error || !open[0]) done(error ?? refusal(name), []);
      else if (options.all) done(null, open);
      else done(null, open[0].address, open[0].family);
    });
  };
}

/**
 * `fetch` for addresses that came from outside. Each redirect is judged like the first address, and the connection goes
 * to the very address that was checked, so a name that resolves differently the second time gains nothing.
 */
export function makeOutsideFetch(mayReach: (address: string) => boolean = isPublicAddress): typeof fetch {
  const lookup = guardedLookup(mayReach);

  function ask(request: Request, body: Buffer | undefined): Promise<http.IncomingMessage> {
    if (!_feedUrlOk(request.url, mayReach)) throw refusal(siteOf(request));
    const headers: http.OutgoingHttpHeaders = { 'accept-encoding': 'gzip, br', ...Object.fromEntries(request.headers) };
    if (body) headers['content-length'] = body.length;
    return new Promise((answered, failed) => {
      const { request: send } = request.url.startsWith('https:') ? https : http;
      const options = { method: request.method, headers, signal: request.signal, lookup, timeout: silenceMs };
      const sent = send(request.url, options, (answer) => {
        // Whoever reads the body hears of an error; an answer that nobody reads must not end the server.
        answered(answer.on('error', () => {}));
      }).on('error', failed);
      sent.on('timeout', () => sent.destroy(new Error(`${siteOf(request)} does not answer`))).end(body);
    });
  }

  return async (address, init) => {
    let request = new Request(address, init);
    let body = request.body ? Buffer.from(await request.arrayBuffer()) : undefined;
    for (let redirects = 0; redirects <= mostRedirects; redirects += 1) {
      const answer = await ask(request, body);
      const next = request.redirect === 'manual' ? undefined : redirected(request, answer);
      if (!next) return responseOf(answer, request, redirects > 0);
      answer.destroy();
      if (request.redirect === 'error') throw new Error(`${siteOf(request)} redirects`);
      if (next.method === 'GET') body = undefined;
      request = next;
    }
    throw new Error(`${siteOf(request)} redirects too often`);
  };
}

function refusal(site: string): Error {
  return new Error(`${site} is not a public web address`);
}

/** What an error may name: it is logged, and some addresses are secret in themselves. */
function siteOf({ url }: Request): string {
  return new URL(url).host || 'This';
}

function redirected(request: Request, { statusCode = 0, headers }: http.IncomingMessage): Request | undefined {
  if (![301, 302, 303, 307, 308].includes(statusCode) || !headers.location) return undefined;
  // Node reads each byte of a header as a letter.
  const url = new URL(Buffer.from(headers.location, 'latin1').toString(), request.url);
  const kept = new Headers(request.headers);
  if (url.origin !== new URL(request.url).origin) for (const name of ['authorization', 'cookie']) kept.delete(name);
  const method = statusCode < 307 && request.method !== 'HEAD' ? 'GET' : request.method;
  if (method === 'GET') kept.delete('content-type');
  return new Request(url, { method, headers: kept, signal: request.signal, redirect: request.redirect });
}

function responseOf(answer: http.IncomingMessage, { url, method }: Request, wasRedirected: boolean): Response {
  const status = answer.statusCode ?? 502;
  const headers = new Headers();
  for (let index = 0; index < answer.rawHeaders.length; index += 2)
    headers.append(answer.rawHeaders[index]!, answer.rawHeaders[index + 1]!);
  const unpack = unpackers[headers.get('content-encoding')?.toLowerCase() ?? ''];
  // Whoever reads the body hears of an error.
  const body = unpack ? pipeline(answer, unpack(), () => {}) : answer;
  const empty = status === 204 || status === 205 || status === 304 || method === 'HEAD';
  if (empty) answer.resume();
  // LinkedIn answers programs with 999, which no `Response` can be made with.
  const response = new Response(empty ? null : (Readable.toWeb(body) as ReadableStream), { status: Math.min(status, 599), headers });
  return Object.defineProperties(response, { url: { value: url }, redirected: { value: wasRedirected }, status: { value: status } });
}
