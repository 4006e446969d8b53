import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { newId, type BaseRecord } from '#core/shared/records.ts';
import { documentFiling, jpegOf } from '#book/documents/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { isHeic } from '#book/documents/shared/file-kind.ts';

/** A photo that was uploaded for a site; it lies in the database, so that backups hold it. */
interface WebsitePhoto extends BaseRecord {
  siteId: string;
  /** In base64. */
  data: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    website_photo: WebsitePhoto;
  }
}

const endings: { readonly [mime: string]: string } = { 'image/jpeg': 'jpg', 'image/png': 'png', 'image/webp': 'webp', 'image/gif': 'gif' };
const largest = 8 * 1024 ** 2;
/** What goes out as it is; larger photos are made to fit a screen, for a phone loads all of a page. */
const smallEnough = 400 * 1024;
const idOf = (siteId: string, name: string): string => `${siteId}.${name}`;

/** Where photos are kept in the size of a screen: a site kept up to date asks for all of them each time. Those of last month go. */
async function folderOfMonth({ dataDir, now }: App): Promise<string> {
  const [all, month] = [join(dataDir, 'cache/website'), localDay(new Date(now())).slice(0, 7)];
  const isNew = await mkdir(join(all, month), { recursive: true });
  for (const other of isNew ? await readdir(all) : []) if (other !== month) await rm(join(all, other), { recursive: true, force: true });
  return join(all, month);
}

async function forScreens(app: App, path: string): Promise<Uint8Array> {
  const { mtimeMs, size } = await stat(path);
  const name = createHash('sha256').update(`${path} ${mtimeMs} ${size}`).digest('hex');
  const folder = await folderOfMonth(app);
  const kept = join(folder, `${name}.jpg`);
  const known = await readFile(kept).catch(() => undefined);
  if (known) return known;
  const { default: sharp } = await import('sharp');
  // Browsers show a photo whose end is missing, too.
  const picture = sharp(path, { failOn: 'none' }).rotate().resize(1800, 1800, { fit: 'inside', withoutEnlargement: true });
  const photo = await picture.flatten({ background: '#fff' }).jpeg({ quality: 84 }).timeout({ seconds: 25 }).toBuffer();
  // It gets its name once it is whole.
  const growing = join(folder, newId('new-'));
  await writeFile(growing, photo);
  await rename(growing, kept);
  return photo;
}

async function jpegOfPhone(app: App, bytes: Uint8Array): Promise<Buffer | undefined> {
  const folder = await mkdtemp(join(tmpdir(), 'zovira-photo-'));
  const path = join(folder, 'photo.heic');
  try {
    await writeFile(path, bytes);
    return await jpegOf(app, path);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Gives the reference by which the site's pages name the photo; a sentence when it can't be taken. */
export async function keepPhoto(app: App, siteId: string, dataB64: string, mime: string): Promise<{ src: string } | { error: string }> {
  if (isHeic('', mime)) {
    const photo = await jpegOfPhone(app, Buffer.from(dataB64, 'base64'));
    return photo
      ? keepPhoto(app, siteId, photo.toString('base64'), 'image/jpeg')
      : { error: 'Only a Mac can read this iPhone photo. Save it as a JPEG and add it again.' };
  }
  const ending = endings[mime.toLowerCase()];
  if (!ending) return { error: 'Choose a JPEG, PNG, WebP or GIF picture.' };
  const bytes = Buffer.from(dataB64, 'base64');
  if (!bytes.length) return { error: 'This picture is empty.' };
  if (bytes.length > largest) return { error: 'This picture is larger than 8 MB. Choose a smaller one.' };
  const name = `${createHash('sha256').update(bytes).digest('hex').slice(0, 24)}.${ending}`;
  await app.store.put('website_photo', { id: idOf(siteId, name), siteId, data: bytes.toString('base64') });
  return { src: `img/${name}` };
}

export async function readPhoto({ store }: App, siteId: string, ref: string): Promise<Uint8Array | undefined> {
  const photo = store.get('website_photo', idOf(siteId, ref.replace(/^img\//i, '')));
  return photo ? Buffer.from(photo.data, 'base64') : undefined;
}

export async function dropPhotos({ store }: App, siteId: string): Promise<void> {
  for (const { id } of await store.find('website_photo', { siteId })) await store.remove('website_photo', id);
}

/** What every browser shows, also under another ending. */
const shownAsIs = /^image\/(?:jpe?g|png|webp|gif|avif)$/i;
/** These may move, or are small for what they show. */
const staysLarge = /^image\/(?:gif|avif)$/i;

/** A document's picture, when it is one and not too large. What only some browsers show becomes a JPEG. */
export async function readDoc(app: App, id: string): Promise<Uint8Array | undefined> {
  const { store, use } = app;
  const type = store.get('document', id)?.mimeType ?? '';
  if (!/^image\//i.test(type)) return undefined;
  const path = await use(documentFiling).pathOf(id);
  const size = path ? (await stat(path)).size : Infinity;
  if (!path || size > largest) return undefined;
  if (shownAsIs.test(type) && (size <= smallEnough || staysLarge.test(type))) return readFile(path);
  return isHeic(path, type) ? jpegOf(app, path) : forScreens(app, path);
}

/** The bytes of a photo by its source on a page. */
export const photoFrom = (app: App, siteId: string, source: string): Promise<Uint8Array | undefined> =>
  source.startsWith('doc:') ? readDoc(app, source.slice('doc:'.length)) : readPhoto(app, siteId, source);
