// A page carries its pictures along, so that a partner's install fetches nothing from elsewhere.
import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import { rooms } from '#zones/hub/server/door.ts';
import { shape } from '#zones/hub/shared/media.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { sha256 } from './ledger.ts';

export const PIC_ONE_MAX: number = 1024 * 1024;
export const PIC_ALL_MAX: number = 2.5 * 1024 * 1024;
export const PIC_REF = 'zv-nz-picture:';
const PIC_RE = /https?:\/\/[^\s"'\\<>()]{1,600}?(?:\/media\/[0-9a-f]{64}|\.(?:png|jpe?g|gif|webp|svg))(?=[\s"'\\<)])/g;
const PIC_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
};
const references = new RegExp(`${PIC_REF}([0-9a-f]{64})`, 'g');
const fetchMs = 20_000;

export interface Fetched {
  type: string;
  bytes: Buffer;
}
export type FetchPicture = (url: string) => Promise<Fetched | undefined>;
/** Data addresses, by the hash of their bytes. */
export type Pictures = Record<string, string>;

interface Carried {
  payload: ZonePayload;
  embedded: number;
  left: number;
}

async function download(app: App, url: string): Promise<Fetched | undefined> {
  // Only the product's own service may stand at an address that is not public.
  const outside = URL.parse(url)?.origin !== URL.parse(address(app.loadConfig(), 'transportProxyUrl'))?.origin;
  const answer = await app.fetch('Fetch a picture of a zone that you connect', url, { outside, signal: AbortSignal.timeout(fetchMs) });
  if (!answer.ok) return void (await answer.body?.cancel());
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of answer.body ?? []) {
    pieces.push(piece);
    size += piece.length;
    if (size > PIC_ONE_MAX) break;
  }
  return { type: answer.headers.get('content-type') ?? '', bytes: Buffer.concat(pieces) };
}

/** A picture behind the gate of the rooms service is fetched with this install's pass. */
export async function _nzFetchPicture(app: App, url: string): Promise<Fetched | undefined> {
  const plain = await download(app, url).catch(() => undefined);
  if (plain) return plain;
  try {
    const { on, from, to } = shape(await app.use(rooms)._roomFnCall(app.loadConfig(), { op: 'mediaPass' }));
    return on && url.startsWith(from) ? await download(app, to + url.slice(from.length)) : undefined;
  } catch {
    return undefined;
  }
}

function dataAddress(url: string, { type, bytes }: Fetched): string {
  const named = PIC_TYPES[/\.([a-z]+)$/.exec(url)?.[1] ?? ''];
  return `data:${named ?? /^[\w.+-]+\/[\w.+-]+/.exec(type)?.[0] ?? 'image/png'};base64,${bytes.toString('base64')}`;
}

/** A picture that can't be had or does not fit keeps its address. */
export async function splitPictures(page: ZonePayload, fetchPicture: FetchPicture): Promise<Carried & { pics: Pictures }> {
  const text = JSON.stringify(page);
  const urls = new Set(text.match(PIC_RE));
  const carried = new Map<string, string>();
  const pics: Pictures = {};
  let total = 0;
  for (const url of urls) {
    const picture = await fetchPicture(url).catch(() => undefined);
    const size = picture?.bytes.length ?? 0;
    if (!picture || !size || size > PIC_ONE_MAX || total + size > PIC_ALL_MAX) continue;
    total += size;
    const hash = sha256(picture.bytes);
    pics[hash] = dataAddress(url, picture);
    carried.set(url, PIC_REF + hash);
  }
  const payload = JSON.parse(text.replace(PIC_RE, (url) => carried.get(url) ?? url)) as ZonePayload;
  return { payload, pics, embedded: carried.size, left: urls.size - carried.size };
}

export async function embedPictures(page: ZonePayload, fetchPicture: FetchPicture): Promise<Carried> {
  const { payload, pics, ...counts } = await splitPictures(page, fetchPicture);
  return { payload: withPictures(payload, (hash) => pics[hash]), ...counts };
}

export function withPictures(page: ZonePayload, pictureOf: (hash: string) => string | undefined): ZonePayload {
  return JSON.parse(JSON.stringify(page).replace(references, (whole, hash: string) => pictureOf(hash) ?? whole)) as ZonePayload;
}

export function picsIn(page: ZonePayload): string[] {
  return [...new Set(Array.from(JSON.stringify(page).matchAll(references), ([, hash]) => hash!))];
}

export function heldPicture({ store }: App, zoneId: string, hash: string): string | undefined {
  return store.get('net_zone_picture', `${zoneId}:${hash}`)?.data;
}

/** Only a data address is kept: it is put into the page's JSON text as it stands. */
export async function keepPictures({ store }: App, zoneId: string, pics: Pictures): Promise<void> {
  for (const [hash, data] of Object.entries(pics)) {
    const head = /^data:[\w.+-]+\/[\w.+-]+;base64,/.exec(data)?.[0];
    if (head && !/[^A-Za-z0-9+/=]/.test(data.slice(head.length))) await store.put('net_zone_picture', { id: `${zoneId}:${hash}`, data });
  }
}
