// The photos of a home for the screens: all of them for its card, one small picture for lists.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { imageReply } from '#core/server/image-reply.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { isTableName, type AnyRecord, type Table } from '#core/shared/records.ts';
import type { Document } from '#book/documents/shared/document.ts';
import { anyRecords } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { Hero } from '../shared/home-records.ts';
import { homePhotos, homeThumb, isPhoto, smallPhoto, type Photo, type PhotoSource } from '../shared/photos.ts';
import { listings } from './door.ts';
import { ownPhotos, photosOf, pictureOf } from './zones/photos.ts';

/** Linked records that are looked at for photos. */
const mostSources = 6;
const anHour = 3600;
const aWeek = 7 * 24 * anHour;

const shown = ({ id, filename, mimeType, uploadedAt }: Document): Photo => ({ id, filename, mimeType, uploadedAt }) as Photo;

/** The one linked record with photos of its own: with two there would be a choice to make. */
async function sourceFor(app: App, id: string): Promise<PhotoSource | null> {
  const linked = app.use(anyRecords).find(app.store.getLinked(id).filter((one) => one !== id));
  // A record's files are linked to it, too.
  const records = [...linked].filter(([, { type }]) => type !== 'document');
  const found: PhotoSource[] = [];
  for (const [sourceId, { type, record }] of records.slice(0, mostSources)) {
    const { length: n } = await ownPhotos(app, type, sourceId, record);
    if (n) found.push({ type, id: sourceId, name: displayName(type, record) || firstText(record, 'address') || 'the linked record', n });
  }
  return found.length === 1 ? found[0]! : null;
}

function asImage(picture: string, seconds: number): Reply {
  const [, mime, b64 = ''] = /^data:(image\/(?:png|jpe?g|webp|gif));base64,(.+)$/is.exec(picture) ?? [];
  return mime ? imageReply(mime, Buffer.from(b64, 'base64'), seconds) : refuse(404, 'There is no picture.');
}

/** A picture of a home as it is shown in lists: that on its record as long as its cover is the same, else the cover made small. */
async function thumb(app: App, type: string, id: string): Promise<Reply> {
  const typed = /^[a-z][a-z\d_]*$/.test(type) && isTableName(type) ? app.store.get(type, id) : null;
  const listing = typed ? undefined : app.use(listings)._bzFindListing(id);
  const record = (typed ?? listing) as (AnyRecord & { zoneHero?: Hero }) | undefined;
  if (!record) return refuse(404, 'There is no picture.');
  const [cover] = await photosOf(app, (listing?._type ?? type) as Table, id, record);
  const kept = firstText(!cover || record.zoneHero?.key === cover.id ? Object(record.zoneHero) : {}, 'url');
  const picture = kept || (cover && (await pictureOf(app, cover.id))) || firstText(record, 'photo', 'coverPhoto');
  return /^https:\/\//i.test(picture) ? new Reply(302, { location: picture }, '') : asImage(picture, anHour);
}

const home = { type: z.string(), id: z.string() };

export const answerPhotos: Answered[] = [
  answer(homePhotos, home, async ({ type, id }, app) => {
    const record = isTableName(type) ? app.store.get(type as Table, id) : null;
    if (!record) return refuse(404, 'This record is not on file any more.');
    const own = await ownPhotos(app, type as Table, id, record);
    const borrowed = own.length ? [] : await photosOf(app, type as Table, id, record);
    return { ok: true, own: own.map(shown), borrowed: borrowed.map(shown), source: await sourceFor(app, id) };
  }),
  answer(smallPhoto, { id: z.string() }, async ({ id }, app) => {
    const photo = app.store.get('document', id);
    return asImage(photo && isPhoto(photo) ? await pictureOf(app, id) : '', aWeek);
  }),
  answer(homeThumb, home, ({ type, id }, app) => thumb(app, type, id)),
];
