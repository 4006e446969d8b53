import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { readObject, refusalOfDepth } from '#core/server/http/body.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { makeRouter } from '#core/server/http/router.ts';
import { write } from '#core/server/http/write.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { hashOf } from './callers.ts';
import { Refusal, type Cloud, type Endpoint } from './cloud.ts';

const usualLimit = 1024 * 1024;

/** All that is answered at one address, by `op`; the empty one takes what names none of the others. */
interface Address extends Pick<Endpoint, 'method' | 'path'> {
  endpoints: Map<string, Endpoint>;
  maxBytes: number;
}

function addressesOf(endpoints: Endpoint[]): Address[] {
  const addresses = new Map<string, Address>();
  for (const endpoint of endpoints) {
    const { method, path, op = '', maxBytes = usualLimit } = endpoint;
    const address = addresses.get(`${method} ${path}`) ?? { method, path, endpoints: new Map(), maxBytes: 0 };
    if (address.endpoints.has(op)) throw new Error(`two answers to ${method} ${path} ${op}`);
    address.endpoints.set(op, endpoint);
    address.maxBytes = Math.max(address.maxBytes, maxBytes);
    addresses.set(`${method} ${path}`, address);
  }
  return [...addresses.values()];
}

/** No answer rests on a cookie, so the pages of any site may ask. */
const anyOrigin = {
  'access-control-allow-methods': 'GET, POST, PUT, PATCH, DELETE',
  'access-control-allow-headers': '*',
  'access-control-max-age': '86400',
};

const zip = promisify(gzip);

/** People open the pages on a phone, also in a train: a page goes out packed, and only to a browser that doesn't have it yet. */
async function spared(said: unknown, { headers: asked }: IncomingMessage): Promise<unknown> {
  if (!(said instanceof Reply) || typeof said.body !== 'string' || !said.headers['content-type']?.startsWith('text/html')) return said;
  const { status, body } = said;
  const headers = { ...said.headers, etag: `W/"${hashOf(body)}"`, vary: 'accept-encoding' };
  if (status === 200 && asked['if-none-match'] === headers.etag) return new Reply(304, headers, '');
  if (!/\bgzip\b/.test(asked['accept-encoding'] ?? '')) return new Reply(status, headers, body);
  return new Reply(status, { ...headers, 'content-encoding': 'gzip' }, await zip(body));
}

export function answerRequests(endpoints: Endpoint[], cloud: Cloud): RequestListener {
  const find = makeRouter(addressesOf(endpoints));

  async function answer(req: IncomingMessage, res: ServerResponse): Promise<unknown> {
    if (req.method === 'OPTIONS') return new Reply(204, anyOrigin, '');
    const url = new URL(`http://cloud${req.url}`);
    const found = find(req.method === 'HEAD' ? 'GET' : (req.method ?? ''), url.pathname.replace(/(?<=.)\/$/, ''));
    if (!found && req.headers.accept?.includes('text/html'))
      return plainPage(
        404,
        'There is no page at this address',
        'Look whether the link is whole, or ask the person who sent it for a fresh one.',
      );
    if (!found) return refuse(404, 'There is nothing at this address.');
    const { method, endpoints, maxBytes } = found.entry;
    const body = method === 'GET' || endpoints.get('')?.rawBody ? {} : await readObject(req, maxBytes);
    if (body instanceof Reply) return body;
    const given: Record<string, unknown> = { ...Object.fromEntries(url.searchParams), ...body, ...found.named };
    const endpoint = endpoints.get(String(given['op'])) ?? endpoints.get('');
    if (!endpoint) return refuse(400, 'This service has no such operation.');
    const limit = endpoint.maxBytes ?? usualLimit;
    if (limit < maxBytes && Buffer.byteLength(JSON.stringify(body)) > limit) return refuse(413, 'This is too large.');
    return endpoint.work(given, cloud, { req, res, url, fromLan: false });
  }

  function failed(error: unknown, { method, url = '', errored }: IncomingMessage): Reply {
    // A phone in a tunnel broke off what it was sending.
    if (error === errored) return refuse(400, 'The rest of this did not arrive.');
    if (error instanceof Refusal) return refuse(error.status, error.message, error.more);
    if (error instanceof URIError) return refuse(400, 'This address can’t be read.');
    const tooDeep = refusalOfDepth(error);
    if (tooDeep) return tooDeep;
    // Only the service is named: the rest of an address may be a secret.
    cloud.log(`[cloud] ${method} /${url.split(/[/?]/)[1]} failed: ${error instanceof Error ? error.stack : error}`);
    return refuse(500, 'The service failed. Try again later.');
  }

  return async (req, res) => {
    res.setHeader('access-control-allow-origin', '*').setHeader('x-content-type-options', 'nosniff');
    const said = await answer(req, res).catch((error: unknown) => failed(error, req));
    try {
      if (!res.headersSent) await write(res, await spared(said, req));
    } catch (error) {
      failed(error, req);
      res.destroy();
    }
  };
}
