// The pictures of homes and areas, made small enough to travel with a page.
import { readFile } from 'node:fs/promises';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Table } from '#core/shared/records.ts';
import type { Document } from '#book/documents/shared/document.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import type { Hero } from '../../shared/home-records.ts';
import { isOnMarket, propertyIdOf } from '../../shared/listing.ts';
import { _phOrdered, isPhoto, showsHome } from '../../shared/photos.ts';
import { listings } from '../door.ts';

/** The most characters of a data address. */
export const BZ_COVER_MAX = 140_000;
export const BZ_HERO_MAX = 420_000;

type Attempt = readonly [longestSide: number, quality: number];
const covers: readonly Attempt[] = [
  [900, 62],
  [640, 55],
  [480, 50],
];
const heroes: readonly Attempt[] = [
  [1400, 72],
  [1200, 66],
  [1000, 60],
];

const dataAddress = (type: string, bytes: Uint8Array): string => `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;

const filedOn = (photos: readonly Document[], type: string, id: string): Document[] =>
  photos.filter(({ entityType, entityId }) => entityType === type && entityId === id);

/** A record's own photos, in their order. */
export async function ownPhotos({ store }: App, type: Table, id: string, record: object | null = store.get(type, id)): Promise<Document[]> {
  const filed = await store.find('document', { entityId: id });
  return _phOrdered(record, filedOn(filed.filter(isPhoto), type, id));
}

/** Those of them that others may see. */
const shownPhotos = async (...of: Parameters<typeof ownPhotos>): Promise<Document[]> => (await ownPhotos(...of)).filter(showsHome);

/** The photos of the first of a property's listings that has any; those under which it is offered now come first. */
async function photosOfListings(app: App, propertyId: string): Promise<Document[]> {
  for (const { type } of app.use(listings).onOffer()) {
    const found = await app.store.find(type, { propertyRef: `property:${propertyId}` });
    for (const listing of found.toSorted((a, b) => Number(isOnMarket(b)) - Number(isOnMarket(a)))) {
      const photos = await shownPhotos(app, type, listing.id, listing);
      if (photos.length) return photos;
    }
  }
  return [];
}

/** A home's photos, whichever of its two records holds them; its own come before those of the other. */
export async function photosOf(app: App, type: Table, id: string, record: object | null = app.store.get(type, id)): Promise<Document[]> {
  const own = await shownPhotos(app, type, id, record);
  if (own.length || !record) return own;
  const propertyId = type === 'property' ? '' : propertyIdOf(record);
  if (propertyId) return shownPhotos(app, 'property', propertyId);
  return type === 'property' ? photosOfListings(app, id) : [];
}

/** The first attempt that fits, as a JPEG data address; empty when none does. */
async function shrunk(path: string, attempts: readonly Attempt[], most: number): Promise<string> {
  const { default: sharp } = await import('sharp');
  for (const [side, quality] of attempts) {
    const picture = sharp(path).rotate().resize(side, side, { fit: 'inside', withoutEnlargement: true });
    const jpeg = await picture.flatten({ background: '#fff' }).jpeg({ quality }).timeout({ seconds: 25 }).toBuffer();
    const url = dataAddress('image/jpeg', jpeg);
    if (url.length <= most) return url;
  }
  return '';
}

/** A photo as a small picture; empty where it can't be read. */
export async function pictureOf(app: App, documentId: string): Promise<string> {
  try {
    const photo = app.store.get('document', documentId);
    const path = photo && (await app.use(documentFiling).pathOf(documentId));
    if (!photo || !path) return '';
    const type = (photo.mimeType ?? '').toLowerCase();
    if (/^image\/(?:jpeg|png|webp)$/.test(type) && (photo.size ?? Infinity) < BZ_COVER_MAX * 0.7) {
      const url = dataAddress(type, await readFile(path));
      if (url.length <= BZ_COVER_MAX) return url;
    }
    return await shrunk(path, covers, BZ_COVER_MAX);
  } catch (error) {
    app.log(`[buyer-zone] no picture of ${documentId}: ${reasonOf(error)}`);
    return '';
  }
}

/** A small picture of a home for its card; empty where it has none that can be read. */
export async function _bpCover(app: App, type: Table, id: string, listing: object | null = null): Promise<string> {
  const [photo] = await photosOf(app, type, id, listing ?? app.store.get(type, id));
  return photo ? pictureOf(app, photo.id) : '';
}

/** A large picture for the top of a home or an area; kept on the record until another photo comes first. */
export async function _bzHeroPhoto(app: App, type: 'property' | 'area' | 'on_market' | Table, id: string): Promise<string> {
  try {
    const record = app.store.get(type, id) as { zoneHero?: Hero } | null;
    const filing = app.use(documentFiling);
    for (const photo of await photosOf(app, type, id, record)) {
      if (record?.zoneHero?.key === photo.id && record.zoneHero.url) return record.zoneHero.url;
      const path = await filing.pathOf(photo.id);
      if (!path) continue;
      const url = await shrunk(path, heroes, BZ_HERO_MAX);
      const zoneHero: Hero = { key: photo.id, url, at: new Date(app.now()).toISOString() };
      if (url) await app.store.patch(type, id, { zoneHero } as object, { actor: 'system' }).catch(() => undefined);
      return url;
    }
  } catch (error) {
    app.log(`[buyer-zone] no large picture for ${type} ${id}: ${reasonOf(error)}`);
  }
  return '';
}
