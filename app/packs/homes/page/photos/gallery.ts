/** The photos of a record: which it shows and in which order, its cover, and copies from a linked record. */
import { ask, askWith } from '#core/page/ask.ts';
import { chooseFiles } from '#core/page/choose-files.ts';
import { dataAddress } from '#core/page/data-address.ts';
import { on } from '#core/page/handlers.ts';
import { _zvShrinkImage } from '#core/page/shrink-image.ts';
import { tellWhile, type ToastOptions } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import { request } from '#core/shared/route.ts';
import { counted } from '#core/shared/counted.ts';
import { documentFile, fileDocument, nameOf, removeDocument, uploadDocument } from '#book/documents/shared/document.ts';
import { saveFieldValue } from '#book/records/shared/record-routes.ts';
import { _phOrderOf, type HomePhotos, homePhotos, type Photo, type PhotoSource, thumbAddress } from '../../shared/photos.ts';

/** The most photos that one copy takes. */
export const _PH_MAX = 24;
/** What a showing day's page carries of a picture. */
const stopPicture = { width: 640, quality: 0.72, most: 56_000 };
/** A photo that is no JPEG is copied as one, as large as any screen shows it. */
const copied = { width: 2400, quality: 0.88, most: 12_000_000 };

/** The photo ids that a record's gallery shows, by its type, a colon and its id. */
export const _phGallery: { [record: string]: string[] } = {};

export const _phSrc = (documentId: string): string => request(documentFile, { id: documentId, inline: 1 }).path;
export const _phReadDataUrl = (bytes: Blob): Promise<string> => dataAddress(bytes);
export const _phFileName = (name: string): string => `${(name || 'Photo').replace(/\.\w{2,5}$/, '')}.jpg`;
export const _phToast = (kind: ToastOptions['kind'], title: string, msg?: string): void => void on.showToast({ kind, title, msg });
export async function _phRefresh(): Promise<void> {
  await on._zvCardRefresh(['home_photos']);
}

/** Throws the reason when they can't be read, for an order is never written over one that nobody read. */
async function read(type: string, id: string): Promise<HomePhotos> {
  const answer = await ask(homePhotos, { type, id });
  if (!answer.ok) throw new Error(answer.error);
  return answer;
}

/** A record's own photos, in their order. */
export async function _phDocs(type: string, id: string): Promise<Photo[]> {
  return (await read(type, id)).own;
}

/** The photos that a home shows: its own, else those of its other record. Never fails. */
export function _phCoverDocs(type: string, id: string): Promise<Photo[]> {
  return read(type, id).then(
    ({ own, borrowed }) => (own.length ? own : borrowed),
    () => [],
  );
}

/** The one linked record whose photos can be copied. Never fails. */
export function _phSourceOffer({ type, id }: { type: string; id: string }): Promise<PhotoSource | null> {
  return read(type, id).then(
    ({ source }) => source,
    () => null,
  );
}

const openRecord = (type: string, id: string): object | undefined => {
  const page = on._entityDetailState;
  return page?.type === type && page.id === id ? page.record : undefined;
};

/** Stores the order of a record's photos; throws the reason when it can't. */
export async function _phSaveOrder(type: string, id: string, ids: readonly string[]): Promise<void> {
  if (!isTableName(type)) throw new Error('Photos of this record have no order.');
  const answer = await ask(saveFieldValue, { entityType: type, entityId: id, key: 'photoOrder', value: ids });
  if (!answer.ok) throw new Error(answer.error);
  const record = openRecord(type, id);
  if (record) Object.assign(record, { photoOrder: [...ids] });
  // Lists keep a home's small picture for an hour.
  void fetch(thumbAddress(type, id), { cache: 'reload' }).catch(() => undefined);
}

/** Puts a photo first. Tells whether it is the cover now. */
export async function _phSetCover(type: string, id: string, documentId: string): Promise<boolean> {
  try {
    const others = (await _phDocs(type, id)).filter((photo) => photo.id !== documentId);
    await _phSaveOrder(type, id, [documentId, ...others.map((photo) => photo.id)]);
  } catch (error) {
    on._bzFail('The cover was not changed', error);
    return false;
  }
  await _phRefresh();
  return true;
}

/** Deletes a photo. Tells whether it is gone. */
export async function _phRemove(type: string, id: string, documentId: string): Promise<boolean> {
  if (!(await on.showConfirm('Delete this photo?', ['Its file is deleted from this computer, too.'], 'Delete'))) return false;
  const answer = await ask(removeDocument, { id: documentId });
  if (!answer.ok) {
    on._bzFail('The photo was not deleted', answer.error);
    return false;
  }
  // An id of a photo that is gone does no harm: nobody needs to hear that it stayed in the order.
  const order = _phOrderOf(openRecord(type, id));
  if (order.includes(documentId))
    await _phSaveOrder(
      type,
      id,
      order.filter((one) => one !== documentId),
    ).catch(() => undefined);
  await _phRefresh();
  return true;
}

async function bytesOf(documentId: string): Promise<string> {
  const answer = await fetch(_phSrc(documentId));
  return answer.ok ? _phReadDataUrl(await answer.blob()) : '';
}

/** A record's cover as a small data address, for pages that open outside the app; empty when there is none that can travel. */
export async function _phCoverDataUrl(
  type: string,
  id: string,
  shrink: (address: string) => string | Promise<string> = (address) =>
    _zvShrinkImage(address, stopPicture.width, stopPicture.quality, stopPicture.most),
): Promise<string> {
  try {
    const [cover] = await _phDocs(type, id);
    const address = cover ? await bytesOf(cover.id) : '';
    const small = address && (await shrink(address));
    if (address && !small)
      console.warn(`[showing-day] ${type} ${id} has a cover photo the stop could not carry, so the card will show its placeholder`);
    return small;
  } catch {
    return '';
  }
}

/** The records whose photos are being copied: a second press would copy those again that are there by then. */
const copying = new Set<string>();

/** Copies photos onto a record, which then belong to it: what happens to the others later doesn't reach them. */
export async function _phCopyFrom(fromType: string, fromId: string, toType: string, toId: string): Promise<void> {
  if (copying.has(toId)) return;
  copying.add(toId);
  const work = copyAll(fromType, fromId, toType, toId).finally(() => copying.delete(toId));
  await tellWhile({ kind: 'info', title: 'Copying the photos…', persistent: true }, work);
}

async function copyAll(fromType: string, fromId: string, toType: string, toId: string): Promise<void> {
  const photos = await _phDocs(fromType, fromId).then(
    (all) => all.slice(0, _PH_MAX),
    (error: unknown) => on._bzFail('The photos could not be read', error),
  );
  if (!photos) return;
  if (!photos.length) return _phToast('warning', 'Nothing to copy');
  const ids: string[] = [];
  let refused = '';
  for (const photo of photos) {
    const original = await bytesOf(photo.id).catch(() => '');
    const isJpeg = /^data:image\/jpe?g/i.test(original);
    const address = isJpeg || !original ? original : await _zvShrinkImage(original, copied.width, copied.quality, copied.most);
    const [, dataB64 = ''] = address.split(',');
    if (!dataB64) continue;
    const sent = { entityType: toType, entityId: toId, filename: _phFileName(nameOf(photo)), mimeType: 'image/jpeg', dataB64 };
    const answer = await ask(uploadDocument, sent);
    if (answer.ok) ids.push(answer.document.id);
    else refused ||= answer.error;
  }
  if (!ids.length) return on._bzFail('No photo was copied', refused || 'None of them can be read.');
  await _phSaveOrder(toType, toId, ids).catch((error: unknown) => on._bzFail('The photos are here, but not in their order', error));
  const title = ids.length === 1 ? 'Copied one photo' : `Copied ${ids.length} photos`;
  if (ids.length < photos.length) _phToast('warning', title, `${photos.length - ids.length} could not be copied. ${refused}`.trim());
  else _phToast('success', title);
  await _phRefresh();
}

/** Not every system knows the kind that iPhones write. */
const isPicture = ({ type, name }: File): boolean => type.startsWith('image/') || /\.hei[cf]$/i.test(name);

/** Why a file can't be one of the photos: cameras write pictures that no window and no buyer's page can show. */
async function whyNoPhoto(file: File): Promise<string> {
  if (!isPicture(file)) return 'it is no picture.';
  if (file.type === 'image/svg+xml') return '';
  return createImageBitmap(file).then(
    (bitmap) => (bitmap.close(), ''),
    () => 'it can’t be shown here. Save it as a JPEG, then add that.',
  );
}

/** The newest would come first of what has no place, and take the cover's. */
async function placeLast(type: string, id: string, added: readonly string[]): Promise<void> {
  const all = (await _phDocs(type, id)).map((photo) => photo.id);
  await _phSaveOrder(type, id, [...all.filter((one) => !added.includes(one)), ...added]);
}

/** Files pictures on a record, after those that it has. */
export async function addPhotos(type: string, id: string, files: readonly File[]): Promise<void> {
  if (!files.some(isPicture)) return void (files.length && _phToast('warning', 'These are no pictures'));
  const added: string[] = [];
  const failures: string[] = [];
  const status = on._procStatus();
  for (const [at, file] of files.entries()) {
    status.step(`Adding photo ${at + 1} of ${files.length}…`);
    const why = await whyNoPhoto(file);
    if (why) {
      failures.push(`${file.name}: ${why}`);
      continue;
    }
    const answer = await askWith(fileDocument, { entityType: type, entityId: id, filename: file.name, mimeType: file.type }, file);
    if (answer.ok) added.push(answer.document.id);
    else failures.push(`${file.name}: ${answer.error}`);
  }
  status.done();
  if (added.length)
    await placeLast(type, id, added).catch((error: unknown) => on._bzFail('The photos are here, but not in their order', error));
  if (failures.length) on._bzFail(`${counted(failures.length, 'photo')} not added`, failures.join('\n'));
  await _phRefresh();
}

export async function _phAdd(type: string, id: string): Promise<void> {
  await addPhotos(type, id, await chooseFiles('image/*', { multiple: true }));
}
