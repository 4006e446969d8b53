import { readFile } from 'node:fs/promises';
import type { App } from '#core/server/app.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { TableName } from '#core/shared/records.ts';
import { text } from '#book/records/shared/first-text.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { type Document, uploadDocument } from '#book/documents/shared/document.ts';
import type { Listing } from '#packs/homes/shared/home-records.ts';
import { _phOrderOf } from '#packs/homes/shared/photos.ts';

const SITE_PHOTOS_MAX = 12;
export const SITE_PULL_UA = 'Mozilla/5.0 (compatible; zovira listings)';
const patienceMs = 20_000;
const mostBytes = 3 * 1024 ** 2;

/** Where the photos come from; a home's pictures are taken from one place, so that none stands there twice. */
export type PhotoSource = 'mls' | 'site';

/** Its end, where a long one tells photos apart. */
const plainName = (name: string): string =>
  name
    .replaceAll(/[^A-Za-z0-9._-]/g, '')
    .slice(-90)
    .replaceAll(/^\.+|\.+$/g, '');
const lastOf = (address: string): string => plainName(address.split('/').at(-1) ?? '');
const endOfPath = (address: string, folders: number): string =>
  (URL.parse(address)?.pathname ?? '').split('/').filter(Boolean).slice(-folders).map(plainName).filter(Boolean).join('-');

/**
 * What each photo is filed as. Services may call every one `large.jpg` in a folder of its own, with a key in the query that
 * changes; sites mostly name each differently, and some tell them apart by the query alone.
 */
function namesOf(photos: readonly string[], source: PhotoSource, isKnown: (name: string) => boolean): string[] {
  if (source === 'mls') return photos.map((photo) => endOfPath(photo, 2));
  const ways = [(photo: string) => endOfPath(photo, 1), (photo: string) => endOfPath(photo, 2), (photo: string) => endOfPath(photo, 9)];
  const count = new Set(photos).size;
  const way = ways.find((name) => new Set(photos.map(name)).size === count) ?? lastOf;
  // One that came before, when fewer were there to be told apart, keeps its name.
  const claimed = new Set<string>();
  return photos.map((photo) => {
    const earlier = [way(photo), lastOf(photo), endOfPath(photo, 1)].find((name) => isKnown(name) && !claimed.has(name));
    const name = earlier ?? way(photo);
    claimed.add(name);
    return name;
  });
}

async function read(app: App, address: string, source: PhotoSource): Promise<Buffer> {
  const large = source === 'site' && !address.includes('?') ? '?d=l' : '';
  const answer = await app.fetch('picture', address + large, {
    outside: true,
    headers: { 'user-agent': SITE_PULL_UA },
    signal: AbortSignal.timeout(patienceMs),
  });
  if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
  // A site that refuses programs may answer with a page.
  if (/^text\/html/i.test(answer.headers.get('content-type') ?? '')) throw new Error('no picture');
  const bytes = await bodyUpTo(answer, mostBytes + 1);
  if (!bytes.length) throw new Error('empty');
  if (bytes.length > mostBytes) throw new Error('too large');
  return bytes;
}

const recordOf = ({ store }: App, type: TableName | 'on_market', id: string): Partial<Listing> =>
  (store.get(type, id) as Listing | null) ?? {};

/** The first photo of a listing is its cover, here as there; what the user put in order stays before the new ones. */
async function keepOrder(
  app: App,
  type: TableName | 'on_market',
  id: string,
  names: readonly string[],
  known: ReadonlyMap<string, string>,
): Promise<void> {
  const listing = recordOf(app, type, id);
  const [order, taken] = [_phOrderOf(listing), listing.photosTaken ?? []];
  const photoOrder = [...new Set([...order, ...names.flatMap((name) => known.get(name) ?? [])])];
  const photosTaken = [...new Set([...taken, ...names.filter((name) => known.has(name))])];
  if (photoOrder.length === order.length && photosTaken.length === taken.length) return;
  await app.store.patch(type, id, { photoOrder, photosTaken } as object, { actor: 'system', reason: 'photos pulled' });
}

/** Tells which of these photos a picture is, each once: a home that is listed anew under another number brings them under other names. */
function recognizer(app: App, photos: readonly Document[]): (bytes: Buffer) => Promise<string | undefined> {
  const left = new Map(photos.map(({ id, size }) => [id, size]));
  return async (bytes) => {
    for (const [id, size] of left) {
      const path = size === bytes.length && (await app.use(documentFiling).pathOf(id));
      if (!path || !bytes.equals(await readFile(path))) continue;
      left.delete(id);
      return id;
    }
    return undefined;
  };
}

/** Files the photos that a listing lacks, and gives their number. One that fails is told and passed over. */
export async function _sitePullPhotos(
  app: App,
  listing: { id: string },
  photos: readonly string[],
  say: (line: string) => void,
  entityType: TableName | 'on_market' = 'on_market',
  source: PhotoSource = 'site',
): Promise<number> {
  const filed = (await app.store.find('document', { entityId: listing.id })).filter((one) => one.entityType === entityType);
  if (filed.some((one) => one.source && one.source !== `${source} photos` && one.source.endsWith(' photos'))) return 0;
  const known = new Map(filed.map(({ id, filename }) => [text(filename), id]));
  // One that the user has deleted doesn't come again.
  const taken = new Set(recordOf(app, entityType, listing.id).photosTaken);
  const names: string[] = [];
  let added = 0;
  const wanted = photos.slice(0, SITE_PHOTOS_MAX);
  const own = namesOf(wanted, source, (name) => known.has(name) || taken.has(name));
  const recognize = recognizer(app, source === 'mls' ? filed.filter(({ filename = '' }) => !own.includes(filename)) : []);
  for (const [at, photo] of wanted.entries()) {
    const filename = own[at] || `photo-${added + 1}.jpeg`;
    names.push(filename);
    if (known.has(filename) || taken.has(filename)) continue;
    try {
      const bytes = await read(app, photo, source);
      const earlier = await recognize(bytes);
      if (earlier) {
        known.set(filename, earlier);
        continue;
      }
      const dataB64 = bytes.toString('base64');
      const sent = { entityType, entityId: listing.id, filename, mimeType: 'image/jpeg', dataB64, source: `${source} photos` };
      const answer = await app.api(uploadDocument, sent);
      if (!answer.ok) throw new Error(answer.error || 'upload failed');
      known.set(filename, answer.document.id);
      added += 1;
    } catch (error) {
      say(`  photo skipped (${reasonOf(error)})`);
    }
  }
  await keepOrder(app, entityType, listing.id, names, known);
  return added;
}
