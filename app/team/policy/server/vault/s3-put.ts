// Puts one object into a bucket of the company's own, signed by AWS Signature Version 4. The body is declared unsigned, which
// the standard allows over https: what is sent is sealed already, and so is read once and never held in memory.
import { createHash, createHmac } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { ReadableStream } from 'node:stream/web';
import type { Outbound } from '#core/server/outbound.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Bucket } from '../../shared/vault.ts';

const mostBytes = 5 * 1024 ** 3;
const pieceBytes = 1_048_576;
const [fileIdleMs, textIdleMs] = [30 * 60_000, 20_000];
const unsigned = 'UNSIGNED-PAYLOAD';

export function okConfig(typed: Partial<Bucket>): { cfg: Bucket; error?: undefined } | { cfg?: undefined; error: string } {
  const given = (key: keyof Bucket): string => String(typed[key] ?? '').trim();
  const [bucket, region, accessKeyId, secretAccessKey] = [
    given('bucket'),
    given('region') || 'us-east-1',
    given('accessKeyId'),
    given('secretAccessKey'),
  ];
  if (!/^[a-z0-9][a-z0-9.-]{1,61}[a-z0-9]$/.test(bucket)) return { error: 'The bucket name is not a valid S3 bucket name.' };
  if (!/^[a-z0-9-]{2,30}$/.test(region)) return { error: 'The region looks wrong (for example us-east-1).' };
  // Stores of other makers name their keys in lower case too.
  if (!(given('endpoint') ? /^[A-Za-z0-9]{16,128}$/ : /^[A-Z0-9]{16,128}$/).test(accessKeyId))
    return { error: 'The access key ID looks wrong.' };
  if (secretAccessKey.length < 16) return { error: 'The secret access key looks wrong.' };
  const endpoint = given('endpoint').replace(/\/+$/, '');
  const parsed = URL.parse(endpoint);
  if (endpoint && !parsed) return { error: 'The endpoint is not an address.' };
  if (parsed && parsed.protocol !== 'https:') return { error: 'The endpoint must be https.' };
  const prefix = given('prefix')
    .replace(/^\/+|\/+$/g, '')
    .replace(/[^\w./-]/g, '-')
    .slice(0, 200);
  return {
    cfg: { bucket, region, accessKeyId, secretAccessKey, sessionToken: given('sessionToken'), endpoint: parsed?.origin ?? '', prefix },
  };
}

const encoded = (text: string): string =>
  encodeURIComponent(text).replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`);
export const encPath = (key: string): string => key.split('/').map(encoded).join('/');

/**
 * Where an object stands: in the path of a store with an address of its own, else under the bucket's host at AWS. No certificate
 * of AWS holds for the host of a bucket with a dot in its name, so that one stands in the path as well.
 */
export function target({ bucket, region, endpoint, prefix }: Bucket, given: string): { host: string; path: string; key: string } {
  const key = [prefix, given.replace(/^\/+/, '')].filter(Boolean).join('/');
  const store = endpoint ? new URL(endpoint).host : `s3.${region}.amazonaws.com`;
  if (endpoint || bucket.includes('.')) return { host: store, path: `/${encoded(bucket)}/${encPath(key)}`, key };
  return { host: `${bucket}.${store}`, path: `/${encPath(key)}`, key };
}

export interface ToSign extends Pick<Bucket, 'region' | 'accessKeyId' | 'secretAccessKey'> {
  method: string;
  host: string;
  /** Encoded already. */
  path: string;
  query?: Record<string, string>;
  service?: string;
  sessionToken?: string;
  payloadHash?: string;
  headers?: Record<string, string>;
  now: number;
}
const hash = (text: string): string => createHash('sha256').update(text).digest('hex');
const hmac = (key: string | Buffer, text: string): Buffer => createHmac('sha256', key).update(text).digest();

export function sign(asked: ToSign): { headers: Record<string, string>; signature: string; url: string } {
  const { method, host, path, region, accessKeyId, secretAccessKey, service = 's3', payloadHash = unsigned, sessionToken, now } = asked;
  const at = new Date(now).toISOString().replace(/[-:]|\.\d+/g, '');
  const day = at.slice(0, 8);
  const sent = {
    ...asked.headers,
    host,
    'x-amz-date': at,
    ...(service === 's3' && { 'x-amz-content-sha256': payloadHash }),
    ...(sessionToken && { 'x-amz-security-token': sessionToken }),
  };
  const headers = Object.fromEntries(
    Object.entries(sent)
      .map(([name, value]) => [name.toLowerCase(), value.trim().replace(/\s+/g, ' ')] as const)
      .sort(([a], [b]) => (a < b ? -1 : 1)),
  );
  const query = Object.entries(asked.query ?? {})
    .map(([name, value]) => [encoded(name), encoded(value)] as const)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map((pair) => pair.join('='))
    .join('&');
  const names = Object.keys(headers).join(';');
  const lines = Object.entries(headers).map(([name, value]) => `${name}:${value}\n`);
  const canonical = [method, path, query, lines.join(''), names, payloadHash].join('\n');
  const scope = [day, region, service, 'aws4_request'].join('/');
  const key = [day, region, service, 'aws4_request'].reduce<string | Buffer>(hmac, `AWS4${secretAccessKey}`);
  const signature = hmac(key, ['AWS4-HMAC-SHA256', at, scope, hash(canonical)].join('\n')).toString('hex');
  const authorization = `AWS4-HMAC-SHA256 Credential=${accessKeyId}/${scope}, SignedHeaders=${names}, Signature=${signature}`;
  return { headers: { ...headers, authorization }, signature, url: `https://${host}${path}${query && `?${query}`}` };
}

export type Put = { ok: true; status: number; etag: string; key: string } | { ok: false; status: number; error: string; key?: string };
export interface PutOptions {
  /** What sends the request. */
  fetch: Outbound;
  contentType?: string;
  /** How long nothing may move before the upload is given up. */
  timeoutMs?: number;
  now?: number;
}

/** S3 says what is wrong in the first elements of a short XML. */
async function refusalOf(response: Response): Promise<string> {
  const said = (await response.text().catch(() => '')).slice(0, 4000);
  const [code, message] = ['Code', 'Message'].map((name) => new RegExp(`<${name}>([^<]*)`).exec(said)?.[1] ?? '');
  return `S3 said ${response.status}${code && ` ${code}`}${message && `: ${message.slice(0, 200)}`}`;
}

const unreached = (reason: string, key: string): Put => ({
  ok: false,
  status: 0,
  error: `Could not reach the bucket: ${reason.slice(0, 160)}`,
  key,
});

interface Body {
  bytes: number;
  pieces: AsyncIterable<Uint8Array> | Iterable<Uint8Array>;
  /** Unless a redirect is an error, `fetch` keeps a copy of all that it sends: of a file, gigabytes in memory. */
  redirect: 'error' | 'manual';
}
async function put(cfg: Bucket, given: string, { bytes, pieces, redirect }: Body, options: Required<PutOptions>): Promise<Put> {
  const { fetch, contentType, timeoutMs, now } = options;
  const { host, path, key } = target(cfg, given);
  const { headers, url } = sign({
    ...cfg,
    method: 'PUT',
    host,
    path,
    headers: { 'content-length': String(bytes), 'content-type': contentType },
    now,
  });
  const stalled = new AbortController();
  const patience = setTimeout(() => stalled.abort(new Error('timed out')), timeoutMs);
  async function* moving(): AsyncGenerator<Uint8Array> {
    for await (const piece of pieces) {
      yield piece;
      patience.refresh();
    }
  }
  const { Agent } = await import('undici');
  // The usual one gives up a connection on which nothing moves after five minutes.
  const dispatcher = new Agent({ headersTimeout: timeoutMs, bodyTimeout: timeoutMs });
  // The host is the address's own: `fetch` sets that header by itself.
  const { host: _host, ...others } = headers;
  try {
    const body = ReadableStream.from(moving());
    const init = { method: 'PUT', headers: others, body, duplex: 'half', redirect, signal: stalled.signal, dispatcher };
    const response = await fetch('Back up to your organization’s own storage', url, init as unknown as RequestInit);
    if (!response.ok) return { ok: false, status: response.status, error: await refusalOf(response), key };
    await response.body?.cancel();
    return { ok: true, status: response.status, etag: (response.headers.get('etag') ?? '').replaceAll('"', ''), key };
  } catch (error) {
    const { cause = error } = Object(error) as Error;
    return unreached(stalled.signal.aborted ? 'timed out' : reasonOf(cause), key);
  } finally {
    clearTimeout(patience);
    void dispatcher.close();
  }
}

/** One object in one request, so at most 5 GB. */
export async function putFile(cfg: Bucket, key: string, path: string, options: PutOptions): Promise<Put> {
  const file = await stat(path).catch((error: Error) => error);
  if (file instanceof Error) return unreached(reasonOf(file), target(cfg, key).key);
  const bytes = file.size;
  if (bytes > mostBytes) return { ok: false, status: 0, error: 'This backup is over 5 GB, more than one S3 upload takes.' };
  const pieces = createReadStream(path, { highWaterMark: pieceBytes });
  const body: Body = { bytes, pieces, redirect: 'error' };
  return put(cfg, key, body, { contentType: 'application/octet-stream', timeoutMs: fileIdleMs, now: Date.now(), ...options });
}

export function putText(cfg: Bucket, key: string, text: string, options: PutOptions): Promise<Put> {
  const bytes = Buffer.from(text);
  const usual = { contentType: 'text/plain; charset=utf-8', timeoutMs: textIdleMs, now: Date.now() };
  return put(cfg, key, { bytes: bytes.length, pieces: [bytes], redirect: 'manual' }, { ...usual, ...options });
}
